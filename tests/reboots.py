#!/usr/bin/env python3
"""Fifteen starts, each within an hour of the last one, end in safe mode; the next is normal. A start-up
script that restarts the unit leads there, too, but not within a minute: many compare the time without seconds."""
import sys
import time

from support.telnet import start_console
from support.unit import Unit

unit = Unit(sys.argv[1])
for start in range(17):
    unit.start()
    unit.wait_for("MAIN: * Product <")
    unit.wait_for("OS Started")
    safe = "(SAFE MODE Reboot count)" in unit.text or "RUNNING IN SAFE MODE" in unit.text
    # The first one comes long after the unit was made.
    unit.expect(safe == (start == 15), f"start {start}: safe mode is {safe}")
    unit.cut_power()

console = start_console(unit)
with open(unit.path("nvd0/startup.c"), "w") as script:
    script.write("void main() { restart(); }\n")
console.run("copy /nvd0/startup.c /appdrive/qnc/startup.c")
place = len(unit.text)
console.type("reset\r\n")
for count in range(3):
    place = unit.wait_for(f"BOOT_COUNT = {count}", 60, after=place)
    unit.expect(count == 0 or time.monotonic() - began > 7, "the script restarts the unit at once")
    began = time.monotonic()

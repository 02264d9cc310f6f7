#!/usr/bin/env python3
"""The blank disc of a new unit is burnt, and other systems read it; the next one is put in."""
import subprocess
import sys

from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

unit = Unit(sys.argv[1], SMALL_MACHINE.replace("[serial]", "cd0 = 20M\n[serial]"))
console = start_console(unit, 60)
for number in (1, 2):
    console.type("testcd 3\r\n")
    console.read_until(b"CD TEST STATUS => test completed successfully")
    listed = subprocess.run(["isoinfo", "-f", "-i", unit.path(f"disc{number}.iso")],
                            capture_output=True, check=True).stdout
    unit.expect(listed.count(b"/CDTEST00") == 3, listed)
    with open(unit.path("cd0.iso"), "w"):
        pass

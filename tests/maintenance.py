#!/usr/bin/env python3
"""An installer at the console: the recordings move to a new disk. They and the reports that wait go before
the unit does."""
import socket
import sys
import time

from support.disks import format_disk, record_on
from support.recorded import partitions
from support.telnet import PROMPT, Telnet, start_console
from support.unit import Unit

SAFE_PROMPT = b"(SAFE MODE User) > "

unit = Unit(sys.argv[1])


def restart(console, command, prompt=PROMPT):
    """The console after it."""
    before = len(unit.text)
    console.type(command + "\r\n")
    unit.wait_for("MAIN: restarting", after=before)
    unit.wait_for("system up", 40, after=before)
    console = Telnet(unit)
    console.read_until(prompt)
    return console


def recorded():
    return {(camera, when) for _, records in partitions(unit) for camera, when, _ in records}


console = start_console(unit)
unit.expect("Format DH0 succeeded" in format_disk(console, "DH0"), "fdisk of a blank disk")
record_on(console, ["/hdd0/video"])
time.sleep(3)
before = recorded()
unit.expect(len(before) > 5, "the cameras don't record")

centre = socket.socket()  # doesn't listen yet
centre.settimeout(20)
centre.bind(("127.0.0.1", 0))
console.choose(alarm_reporting=1, alarm_reporting_mode=8, alarm_host0="127.0.0.1",
               alarm_port0=centre.getsockname()[1])

console = restart(console, "engmode", SAFE_PROMPT)
unit.expect("<Safe mode User - not recording>" in unit.text, "monitors don't say that it records nothing")
console.type("copy_video mdd0 /hdd0\r\n")
answer = console.read_until(SAFE_PROMPT)
unit.expect("Finished" in answer, f"copy_video: {answer[-500:]}")
console = restart(console, "shutdown")
missing = before - recorded()
unit.expect(not missing, f"{len(missing)} of {len(before)} pictures aren't on the new disk")

# ---------------------------------------------------------------- to somebody else
console.type("default\r\n")
for question, answer in ((b"network settings?", "n"), (b"Are you sure ?", "y"),
                         (b"runtime counter?", "y"), (b"storage allocations?", "y"),
                         (b"debug port?", "y")):
    console.read_until(question)
    console.type(answer + "\r\n")
unit.expect("ready for shipping" in console.read_until(PROMPT), "default")
unit.expect("0 File(s)" in console.run("dir /mdd0/logs"), "logs are left")
cleared = time.time() * 1000
centre.listen()
restart(console, "reset")
left = {when for _, when in recorded() if when < cleared}
unit.expect(not left, f"{len(left)} pictures are left")
report = b""
with centre.accept()[0] as connection:
    while data := connection.recv(4096):
        report += data
unit.expect(report.count(b"System-Status") == 1, f"the centre of the next user hears {report!r}")

#!/usr/bin/env python3
"""Machine commands. The unit's name, given by telnet, is in its pictures two seconds later, also
after a power cut then. A browser's command is answered, then the unit restarts, and all that it
recorded is there."""
import sys
import time

from support.recorded import partitions
from support.telnet import start_console
from support.unit import Unit

unit = Unit(sys.argv[1])


def has_name(name):
    return f"Site-Id: {name}\r\n".encode() in unit.get("display_pic.cgi?cam=1&fields=1")


def command(text):
    return unit.get("mci.cgi?result=1&cmd=" + text.replace("\\", "%5C"))


def recorded():
    return {(camera, when) for _, records in partitions(unit) for camera, when, _ in records}


console = start_console(unit, 60)
console.type("$M\\SYSTEM\\Depot 7\r\n")
console.read_until(b"P\\OK")
set_at = time.monotonic()
unit.expect_soon(lambda: has_name("Depot-7"), "pictures have another name")
unit.expect(time.monotonic() - set_at < 2, "the name takes too long")
time.sleep(max(0, set_at + 2 - time.monotonic()))
unit.cut_power()

start_console(unit, 60)
unit.expect(has_name("Depot-7"), "the name is lost")
unit.expect_soon(recorded, "nothing is recorded")
before = recorded()
place = len(unit.text)
unit.expect(command("M\\SHUTDOWN\\RESET") == b"FF_RESULT:0", "no answer")
place = unit.wait_for("BOOT_COUNT = 0", 20, after=place)  # it was no failure
unit.wait_for("system up", 60, after=place)
unit.expect_soon(lambda: before <= recorded(), "recorded pictures are missing")

unit.expect(command("M\\SHUTDOWN\\SYSTEM") == b"FF_RESULT:0", "no answer")
unit.process.wait(20)
unit.process = None

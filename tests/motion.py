#!/usr/bin/env python3
"""What moves before a camera stands in its pictures' texts, and "activity.cgi" lists when it did, also
while others watch. A zone makes an event of it, and closes a relay until everything is still again."""
import subprocess
import sys

from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit
from support.viewers import Viewer

unit = Unit(sys.argv[1], SMALL_MACHINE + "[cameras]\ncamera1 = scene\ncamera2 = picture wall.png\n")
subprocess.run(["ffmpeg", "-v", "error", "-f", "lavfi", "-i", "testsrc=s=720x576", "-frames:v", "1",
                unit.path("wall.png")], check=True)
choose = start_console(unit).choose
viewers = [Viewer(unit, f"cam={camera}") for camera in (1, 1, 2)]


def active_cameras():
    lines = unit.get("activity.cgi?format=csv&listlength=1000&time=1&dwell=1").decode().splitlines()
    return {line.split(",")[1].strip() for line in lines if "Act_ON" in line}


unit.expect_soon(lambda: "1" in active_cameras(), "nothing moves before camera 1", 30)
unit.expect("2" not in active_cameras(), "a wall moves")


def relays():
    with open(unit.path("relays")) as file:
        return file.read().strip()


choose(**{"vmd_relay[0]": "1,2", "vmd_mode[0]": "273,273", "vmd_enable[0]": 3})
unit.expect_soon(lambda: relays() == "1", lambda: f"relays {relays()!r} in place of 1", 30)
choose(**{"vmd_enable[0]": 0})
unit.expect_soon(lambda: relays() == "", "the relay stays closed", 30)
events = unit.get("events.cgi?format=csv&listlength=10").decode()
unit.expect(events.count("VMD Zone") == 1, f"events: {events}")

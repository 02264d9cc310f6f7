#!/usr/bin/env python3
"""A USB stick that was given to video is recorded on. It keeps its name and its recordings in another
socket, beside another stick, through a power cut, and when it is away for a while."""
import os
import sys

from support.disks import format_disk
from support.telnet import Telnet, start_console
from support.unit import SMALL_MACHINE, Unit

unit = Unit(sys.argv[1], SMALL_MACHINE.replace("64M", "256M") + "[cameras]\ncamera1 = scene\n")


def plug_in(name, size):
    with open(unit.path(name), "wb") as file:
        file.truncate(size)


def move(name, socket):
    os.rename(unit.path(name), unit.path(socket))


def recordings(drive):
    """When the oldest and the newest on the drive were made; 0 when there are none."""
    for line in unit.get("vrealms.cgi").decode().splitlines():
        fields = line.split(", ")
        if fields[1] == drive:
            return int(fields[6]), int(fields[7])
    return 0, 0


def allocation(console, drive):
    lines = console.run("drive_alloc").splitlines()
    return next((line for line in lines if line.startswith(drive)), "")


plug_in("usb0.img", 400 << 20)
console = start_console(unit, 30)
unit.expect_soon(lambda: "FDISK" in console.run("drive_alloc video udd0"), "a blank stick was taken")
unit.expect("no such drive" in console.run("drive_alloc video rdd0"), "recordings go into memory")
unit.expect("succeeded" in format_disk(console, "DU0"), "the stick can't be formatted")
console.run("drive_alloc video udd0")
console.run("drive_alloc free mdd0")
unit.expect_soon(lambda: recordings("/udd0")[1] > 0, "nothing is recorded on the stick")
first, _ = recordings("/udd0")
unit.expect_soon(lambda: recordings("/udd0")[1] > first + 2, "recording on the stick has stopped")

unit.cut_power()
move("usb0.img", "usb2.img")
plug_in("usb0.img", 64 << 20)
console = start_console(unit, 30)
unit.expect_soon(lambda: recordings("/udd0")[1] > first + 3, "it isn't recorded on after a power cut")
unit.expect(recordings("/udd0")[0] == first, "its recordings are gone")
format_disk(console, "DU0")
unit.expect("yes" in allocation(console, "/udd1"), "the second stick has no name of its own")

# Away while other drives are allocated, and while the unit starts.
move("usb2.img", "pocket")
unit.expect_soon(lambda: "no " in allocation(console, "/udd0"), "a stick that is away is forgotten")
console.run("drive_alloc video mdd0")
unit.cut_power()
console = start_console(unit, 30)
move("pocket", "usb3.img")
unit.expect_soon(lambda: recordings("/udd0")[0] == first, "recordings are gone with a stick's holiday")

# Pulled out while it is recorded on.
console.run("drive_alloc free mdd0")
last = recordings("/udd0")[1]
unit.expect_soon(lambda: recordings("/udd0")[1] > last, "it isn't recorded on again")
move("usb3.img", "usb1.img")
unit.expect_soon(lambda: recordings("/udd0")[1] > last + 3, "it isn't recorded on after a change of sockets")
unit.expect(recordings("/udd0")[0] == first, "a change of sockets cost recordings")

# Taken back without a restart in between.
console.run("drive_alloc video mdd0")
console.run("drive_alloc free udd0")
last = recordings("/mdd0")[1]
unit.expect_soon(lambda: recordings("/mdd0")[1] > last, "nothing is recorded on a drive that was taken back")
unit.expect(recordings("/mdd0")[0] > 0 and recordings("/udd0")[1] == 0, "a drive that was given away keeps video")

# In safe mode nothing is recorded, and taking one drive from video doesn't forget the others.
restart = len(unit.text)
console.type("engmode\r\n")
unit.wait_for("system up", 30, restart)
console = Telnet(unit)
console.type("drive_alloc free mdd0\r\n")
console.read_until(b"in safe mode: it isn't known")

#!/usr/bin/env python3
"""A disk of 8 TB in a new unit: recording begins with the first of its volumes, a power cut while the
others are prepared costs nothing, and every partition file is found again. With FILES=0 there are as
many as fit, 838,090, which take 2.5 GB of this computer's disk."""
import os
import sys
import time

from support.disks import format_disk, record_on
from support.recorded import partitions as recorded
from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

FILES = int(os.environ.get("FILES", "3000"))  # of each volume
VOLUMES = ["hdd0", "hdd0b", "hdd0c", "hdd0d", "hdd0e"]

unit = Unit(sys.argv[1], SMALL_MACHINE + "[cameras]\ncamera1 = scene\n" +
            "[drives]\nhdd0 = 8192G\n")
console = start_console(unit)
unit.expect("Format DH0 succeeded" in format_disk(console, "DH0"), "fdisk")
record_on(console, [f"/{name}/video" for name in VOLUMES], f"max_blocks={FILES}\r\n")
unit.end()


def records():
    return {(camera, when) for _, rows in recorded(unit) for camera, when, _ in rows}


start_console(unit)
unit.expect_soon(records, "no picture is stored", 60)
print(f"the first picture is there {time.monotonic() - unit.started:.1f} s after the start")
known = records()
time.sleep(1)
unit.cut_power()

console = start_console(unit)
unit.wait_for("usable video realms")
unit.expect(known <= records(), "records are lost")
unit.expect_soon(lambda: console.number("vid_realms") == len(VOLUMES), "volumes aren't used", 120)
found = console.number("vid_partitions")
print(f"{found} partition files {time.monotonic() - unit.started:.1f} s after the next start")
unit.end()

console = start_console(unit)
unit.wait_for("usable video realms")
unit.expect(console.number("vid_partitions") == found >= FILES * len(VOLUMES),
            "partition files are missing")

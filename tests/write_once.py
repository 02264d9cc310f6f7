#!/usr/bin/env python3
"""A store that is filled once isn't overwritten when its unit is exchanged: the new one gets the card, and knows
nothing else. Who archives its recordings releases it."""
import os
import shutil
import sys
import time

from support.disks import record_on
from support.recorded import partitions
from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

CAMERAS = "".join(f"camera{number} = scene\n" for number in range(1, 5))

unit = Unit(sys.argv[1], SMALL_MACHINE + "[cameras]\n" + CAMERAS)


def recorded():
    return {(camera, when) for _, records in partitions(unit) for camera, when, _ in records}


console = start_console(unit)
record_on(console, ["/mdd0/once"], "file_size=131072\r\nmax_blocks=2\r\ndisk_offset=0\r\n")
console.choose(wo_mode=3)
unit.end()
console = start_console(unit)
unit.wait_for("Recording paused", 60)
full = recorded()
unit.expect(full, "nothing is recorded")
unit.end()

for entry in os.scandir(unit.home):
    if entry.is_dir():
        shutil.rmtree(entry)
    elif entry.name not in ("machine.ini", "sd0.img"):
        os.remove(entry)
console = start_console(unit)
unit.wait_for("Recording paused")
time.sleep(1)
lost = full - recorded()
unit.expect(not lost, f"{len(lost)} of {len(full)} pictures are overwritten")
console.choose(wo_reset=1)
unit.expect_soon(lambda: full - recorded(), "nothing is recorded after its release")

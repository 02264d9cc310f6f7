#!/usr/bin/env python3
"""What recording loses while motion is detected and pictures are analysed."""
import os
import sys
import time

sys.path.insert(0, os.path.join(os.path.dirname(__file__), ".."))
from support.bench import at_least
from support.recorded import pictures_a_second
from support.telnet import start_console
from support.unit import Unit

CAMERAS = range(1, 5)
SECONDS = 20

unit = Unit(sys.argv[1])
console = start_console(unit)


def watch(wanted):
    settings = {f"vmd_enable[{part}]": 0xf if wanted and part == 0 else 0 for part in range(2)}
    for camera in CAMERAS:
        settings |= {f"vmd_mode[{camera - 1}]": 0x11 if wanted else 0}
        region = {"capability": 3 if wanted else 0, "mode": 2, "tl_x": 176, "tl_y": 128,
                  "br_x": 176, "br_y": 252, "object_scale": 1, "max_object_size": 20000,
                  "tripwire_proximity": 30}
        settings |= {f"va_{name}_{camera:02}[0]": value for name, value in region.items()}
    console.choose(**settings)


def recorded():
    """Pictures a second, from now on."""
    time.sleep(5)
    begin = time.time() * 1000
    time.sleep(SECONDS + 3)  # the last ones have to get to the drive
    return pictures_a_second(unit, begin, begin + SECONDS * 1000)


rates = {True: 0, False: 0}
for wanted in (False, True, True, False):
    watch(wanted)
    rates[wanted] += recorded()
print(f"{rates[False] / 2:.2f} pictures a second without, {rates[True] / 2:.2f} with")
at_least("recorded_with_analytics", rates[True] / rates[False], 0.99)

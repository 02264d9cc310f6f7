#!/usr/bin/env python3
"""Units that run for years: recording goes on where a counter or a clock of 32 bits wraps, each camera
under its own number, and every time of day is right."""
import os
import subprocess
import sys
import time

from support.recorded import partitions
from support.unit import SMALL_MACHINE, Unit

COLOURS = [(200, 30, 30), (30, 180, 30), (40, 40, 200), (200, 200, 200)]  # what each camera sees
MACHINE = SMALL_MACHINE + "[cameras]\n" + "".join(
    f"camera{n} = picture {n}.png\n" for n in range(1, len(COLOURS) + 1))

# Milliseconds after a start, or seconds since 1970.
POINTS = {"2^31 ms": ("uptime", 2**31), "2^32 ms": ("uptime", 2**32), "2^32 fields": ("uptime", 2**32 * 20),
          "19 January 2038": ("date", 2**31)}


def start_before(what, seconds):
    """A unit that has run or is set so that the point comes in so many seconds."""
    kind, point = POINTS[what]
    variable = ({"KARTO_UPTIME_MS": str(point - seconds * 1000)} if kind == "uptime" else
                {"KARTO_WALL_AHEAD_S": str(point - seconds - int(time.time()))})
    unit = Unit(sys.argv[1], MACHINE, variable)
    for number, colour in enumerate(COLOURS, 1):
        subprocess.run(["ffmpeg", "-v", "error", "-f", "lavfi", "-i",
                        f"color=0x{bytes(colour).hex()}:s=720x576", "-frames:v", "1",
                        unit.path(f"{number}.png")], check=True)
    unit.start()
    return unit


def colour_at(unit, camera, seconds):
    picture = unit.get(f"replay_pic.cgi?id={camera}&cam={camera}&control=play&fields=1&time={seconds}")
    shown = subprocess.run(["ffmpeg", "-v", "error", "-i", "-", "-vf", "crop=iw/2:ih/2,scale=1:1",
                            "-pix_fmt", "rgb24", "-f", "rawvideo", "-"], input=picture, capture_output=True)
    return tuple(shown.stdout)


def pass_by(what):
    for seconds in (10, 30, 90):  # a busy computer takes its time to start a unit
        unit = start_before(what, seconds)
        unit.wait_for("first_entry", seconds=60)
        if time.monotonic() < unit.started + seconds - 2:
            break
        unit.cut_power()
    time.sleep(max(unit.started + seconds + 4 - time.monotonic(), 0))
    ahead = int(unit.environment.get("KARTO_WALL_AHEAD_S", 0))
    point = ahead + time.time() - (time.monotonic() - unit.started - seconds)
    for camera, colour in enumerate(COLOURS, 1):
        times = sorted(when / 1000 for _, records in partitions(unit)
                       for whose, when, _ in records if whose == camera - 1)
        gap = max(b - a for a, b in zip(times, times[1:]))
        unit.expect(gap < 3 and times[0] < point - 1 and point + 2 < times[-1] < point + 30,
                    f"{what}: camera {camera} was recorded at {[round(t - point, 2) for t in times]}")
        seen = colour_at(unit, camera, int(point) + 2)
        unit.expect(len(seen) == 3 and all(abs(a - b) < 24 for a, b in zip(seen, colour)),
                    f"{what}: camera {camera} sees {colour}, its recording shows {seen}")


if len(sys.argv) > 2:
    pass_by(sys.argv[2])
    sys.exit()
units = [subprocess.Popen([sys.executable, __file__, sys.argv[1], what]) for what in POINTS]
sys.exit(any([each.wait() for each in units]))

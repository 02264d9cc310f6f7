#!/usr/bin/env python3
"""What the cameras recorded is replayed: played, paused, fast both ways and from another time on,
with each picture in its place, none twice and none missing. Players show every kind of video."""
import shutil
import struct
import subprocess
import sys
import time

from support.recorded import partitions
from support.unit import Unit

PLAYED = [("mpjpeg", ""), ("mpjpeg", ""), ("m4v", "format=asf"), ("h264", "format=asf")]

unit = Unit(sys.argv[1])


def recorded():
    """Camera and time, in milliseconds, of every record, by time."""
    found = [(camera + 1, when) for _, records in partitions(unit) for camera, when, _ in records]
    return sorted(found, key=lambda each: each[1])


def replay(**options):
    """The same of the pictures that a viewer gets."""
    options = {"id": 1, "format": "jpeg", "txmode": "binary", "seq": "3", **options}
    query = "&".join(f"{key}={value}" for key, value in options.items())
    stream = unit.get("replay_pic.cgi?" + query)
    found = []
    while stream:
        kind, _, length = struct.unpack_from(">BBI", stream)
        if kind != 9:  # information about the stream
            camera, = struct.unpack_from(">i", stream, 6 + 8)
            seconds, milliseconds = struct.unpack_from(">II", stream, 6 + 44)
            found.append((camera, seconds * 1000 + milliseconds % 1000))
        stream = stream[6 + length:]
    return found


def expect_run(what, got, every, begin, count):
    """`count` pictures, backwards when it is negative, from that place among all on."""
    expected = every[begin:begin + count] if count > 0 else every[begin + count + 1:begin + 1][::-1]
    unit.expect(got == expected, f"{what}: {got} instead of {expected}")


unit.start()
unit.wait_for("system up")
settings = "&".join([f"global_normal_unset_ms[{camera}]=100" for camera in range(4)] +
                    [f"global_normal_unset_comp[{camera}]={kind}"
                     for camera, kind in enumerate((0, 0, 1, 4))])
unit.get("x.frm?" + settings)
time.sleep(1)
begin = int(time.time()) + 1
every = []
while sum(when >= (begin + 2) * 1000 for _, when in every) < 20:  # 2 seconds and some are played below
    unit.expect(time.time() < begin + 30, "the cameras hardly record")
    time.sleep(0.5)
    every = [each for each in recorded() if each[0] <= 2]

played = replay(control="play", time=begin, duration=2)
at = every.index(played[0])
unit.expect(abs(played[0][1] - begin * 1000) < 500, f"{played[0]} is not at {begin}")
expect_run("play", played, every, at, len(played))
after = every[at + len(played)][1] // 1000
unit.expect(after >= played[0][1] // 1000 + 2, f"2 seconds from {played[0]} end before {after}")
at += len(played) - 1
expect_run("pause", replay(control="stop"), every, at, 1)
expect_run("fast forward", replay(control="ffwd", fields=15), every, at + 1, 15)
at += 15
expect_run("a step", replay(control="ffwd", fields=1), every, at + 1, 1)
expect_run("fast back", replay(control="rwnd", ffmult=8, fields=20), every, at, -20)
jumped = replay(control="stop", time=begin + 2)
at = every.index(jumped[0])
unit.expect(abs(jumped[0][1] - begin * 1000 - 2000) < 500, f"{jumped[0]} is not at {begin + 2}")
expect_run("play after a jump", replay(control="play", fields=10), every, at + 1, 10)

# Up to the present, and on with what is being recorded.
latest = replay(control="play", time=int(time.time()) - 1, duration=3)
every = [each for each in recorded() if each[0] <= 2]
expect_run("the present", latest, every, every.index(latest[0]), len(latest))

# A viewer whose clock is ahead gets his second, too.
begun = time.monotonic()
replay(control="play", time=int(time.time()) + 30, duration=1)
unit.expect(time.monotonic() < begun + 15, "a replay waits for the viewer's time")

if shutil.which("ffprobe") is None:
    print("no ffprobe: players aren't tried")
    sys.exit()
stored = recorded()
for camera, (kind, how) in enumerate(PLAYED, 1):
    stream = unit.get(f"replay_pic.cgi?id=2&seq={1 << camera - 1:x}&control=ffwd&pframes=on"
                      f"&time={begin}&duration=3&{how}")
    shown = subprocess.run(["ffprobe", "-v", "warning", "-f", kind, "-count_frames", "-show_entries",
                            "stream=width,height,nb_read_frames", "-of", "csv=p=0", "-"],
                           input=stream, capture_output=True)
    width, height, pictures = map(int, shown.stdout.split(b","))
    least = sum(whose == camera and 0 <= when - begin * 1000 < 2000 for whose, when in stored)
    unit.expect((width, height) == (704, 512) and pictures >= least > 0 and not shown.stderr,
                f"{kind}: {pictures} of {least} pictures of {width} x {height}, {shown.stderr}")

#!/usr/bin/env python3
"""How long a browser waits for the first replayed picture, against a live one."""
import os
import statistics
import sys
import time

sys.path.insert(0, os.path.join(os.path.dirname(__file__), ".."))
from support.bench import at_most
from support.unit import Unit

unit = Unit(sys.argv[1])
unit.start()
unit.wait_for("system up")
time.sleep(10)


def first_picture(path):
    """Seconds until a whole picture is there."""
    begin = time.monotonic()
    picture = unit.get(path)
    unit.expect(b"\xff\xd9" in picture, f"{path} gives no picture")
    return time.monotonic() - begin


recorded = int(time.time()) - 4
live = statistics.median(first_picture("display_pic.cgi?fields=1") for _ in range(20))
replayed = statistics.median(
    first_picture(f"replay_pic.cgi?seq=1&id={number}&time={recorded}") for number in range(1, 21))
print(f"the first picture takes {live * 1000:.1f} ms live, {replayed * 1000:.1f} ms replayed")
at_most("replay_against_live", replayed / live, 3)

#!/usr/bin/env python3
"""A private area is on no picture of the monitor, not even on the first after a change of layout: the
camera sees a blue wall with a green picture on it, which is covered."""
import base64
import subprocess
import sys
import threading
import time

from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

unit = Unit(sys.argv[1], SMALL_MACHINE +
            "[cameras]\ncamera1 = picture wall.png\ncamera2 = picture wall.png\n")
subprocess.run(["ffmpeg", "-v", "error", "-f", "lavfi", "-i", "color=blue:s=720x576", "-vf",
                "drawbox=iw*3/8:ih*3/8:iw/4:ih/4:lime:fill", "-frames:v", "1",
                unit.path("wall.png")], check=True)
choose = start_console(unit).choose

pictures = 0
showing = {"green": 0, "blue": 0}


def watch():
    """Looks at all that the monitor shows. Neither its letters are green or blue, nor is the sign of a
    camera that fails, as on a busy computer."""
    global pictures
    width, height = 180, 144
    monitor = subprocess.Popen(
        ["ffmpeg", "-v", "error", "-i", f"http://127.0.0.1:{90 + unit.offset}/", "-vf",
         f"scale={width}:{height}:flags=neighbor", "-pix_fmt", "rgb24", "-f", "rawvideo", "-"],
        stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
    while len(picture := monitor.stdout.read(width * height * 3)) == width * height * 3:
        pixels = list(zip(picture[0::3], picture[1::3], picture[2::3]))
        showing["green"] += any(green > 150 and red < 90 and blue < 90 for red, green, blue in pixels)
        showing["blue"] += any(blue > 150 and green < 90 and red < 90 for red, green, blue in pixels)
        pictures += 1


def wait_for(colour):
    before = showing[colour]
    unit.expect_soon(lambda: showing[colour] != before, f"the monitor shows nothing {colour}")


def wait_until_gone(colour):
    """What is on its way from the unit may still show it, on a busy computer for seconds."""
    end = time.monotonic() + 15
    seen, since = showing[colour], pictures
    while pictures < since + 25:
        if showing[colour] != seen:
            seen, since = showing[colour], pictures
        unit.expect(time.monotonic() < end, f"the monitor goes on showing what is {colour}")
        time.sleep(0.02)


threading.Thread(target=watch, daemon=True).start()
wait_for("green")  # nothing is private yet
choose(**{f"privacy_zone_{corner}[0]": f"{value},{value}"
          for corner, value in [("tlx", 333), ("tly", 333), ("brx", 667), ("bry", 667)]})
wait_until_gone("green")
showing["green"] = 0
choose(**{f"connections[{segment}]": f"127.0.0.1/{source}" for segment, source in
          enumerate(["imgtext.cgi?cam=1", "display_pic.cgi?cam=2", "imgtext.cgi?cam=2",
                     "display_pic.cgi?format=mp4&cam=2"])})
for layout in (1, 0, 3, 1, 8, 0, 4, 2):
    choose(layouts=layout)
    wait_for("blue")
    time.sleep(0.4)
unit.expect(showing["green"] == 0, f"{showing['green']} of {pictures} pictures show what is private")

# A mask of 16 by 16 pixels covers the same place, also from the first picture after a start on.
mask = base64.b64encode(bytes(10) + bytes([0x07, 0xe0] * 6) + bytes(10)).decode()
for camera in (1, 2):
    answer = unit.get(f"priv_mask.cgi?cam={camera}&width=16&height=16&data={mask}")
    unit.expect(answer.startswith(b"OK"), answer)
time.sleep(1)  # for the pictures that are on their way
choose(**{f"privacy_zone_{corner}[0]": "0,0" for corner in ("tlx", "tly", "brx", "bry")})
choose(layouts=1)
wait_for("blue")
time.sleep(0.4)
unit.cut_power()
unit.start()
unit.connect(90).close()  # it listens
threading.Thread(target=watch, daemon=True).start()
wait_for("blue")
unit.expect(showing["green"] == 0, f"{showing['green']} of {pictures} pictures show what a mask covers")

#!/usr/bin/env python3
"""A network camera that sends video of 2160 lines is a camera like the others: on the monitor, in browsers, and in
its recordings, which hold what it sent."""
import re
import subprocess
import sys
import time

from support import networks, rtspcam
from support.monitor import Picture
from support.unit import SMALL_MACHINE, Unit

COLOUR = (192, 32, 32)

networks.enter(needed=False)
unit = Unit(sys.argv[1], SMALL_MACHINE.replace("64M", "256M", 1) + "[cameras]\ncamera1 = scene\nnetwork = 1\n")
unit.start()
unit.wait_for("system up", 60)
run = subprocess.run
rtspcam.subprocess.run = lambda command, **how: run(
    [each.replace("640x480", "3840x2160") for each in command], **how)
camera = rtspcam.Camera(0xC02020)
unit.get(f"x.frm?cam_mode[4]=5&rtsp_uri_override[4]=rtsp://127.0.0.1:{camera.port}/live&c_title[4]=Yard")


def is_right(pixel):
    return len(pixel) == 3 and all(abs(a - b) < 24 for a, b in zip(pixel, COLOUR))


def colours(pictures):
    """Of the middle of each JPEG picture."""
    pixels = run(["ffmpeg", "-v", "error", "-f", "mjpeg", "-i", "-", "-vf", "crop=16:16,scale=1:1", "-f", "rawvideo",
                  "-pix_fmt", "rgb24", "-"], input=pictures, capture_output=True).stdout
    return [tuple(pixels[at:at + 3]) for at in range(0, len(pixels), 3)]


def browse(path):
    """The JPEG pictures that a browser gets."""
    with unit.connect(80) as web:
        web.sendall(f"GET /{path} HTTP/1.0\r\nUser-Agent: Mozilla/5.0\r\n\r\n".encode())
        answer = b""
        while data := web.recv(65536):
            answer += data
    return b"".join(re.findall(rb"image/jpeg\r\n.*?(\xff\xd8\xff.*?\xff\xd9)", answer, re.DOTALL))


def on_monitor():
    picture = Picture(unit)
    return picture.pixel(picture.width // 2, picture.height * 3 // 4)


def show(what):
    unit.get(f'x.frm?connections[0]="localhost/{what}"&layouts[0]=0')
    unit.expect_soon(lambda: is_right(on_monitor()), lambda: f"{what}: the monitor shows {on_monitor()}", 30)


unit.expect_soon(lambda: any(map(is_right, colours(browse("display_pic.cgi?cam=5&fields=2")))),
                 lambda: "no browser shows the camera", 30)
show("imgtext.cgi?cam=5")
begin = int(time.time())
time.sleep(4)
played = colours(browse(f"replay_pic.cgi?id=1&cam=5&control=play&time={begin}&duration=2"))
unit.expect(len(played) > 10 and all(map(is_right, played)), f"a browser replays {played}")
recorded = unit.get(f"replay_pic.cgi?id=2&cam=5&control=play&time={begin}&duration=2")
unit.expect(recorded.count(b"image/zrh264") > 10 and camera.pictures[3][0][:200] in recorded,
            "the recording isn't what the camera sent")
show(f"replay_pic.cgi?cam=5&control=play&time={begin}")

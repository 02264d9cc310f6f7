#!/usr/bin/env python3
"""Live pictures as browsers, players and other viewers get them."""
import os
import socket
import subprocess
import sys

from support.browser import Browser
from support import networks
from support.unit import SMALL_MACHINE, Unit
from support.viewers import Viewer

networks.enter(needed=False)  # browsers ask their makers

# The second camera is plugged in by putting its picture there.
unit = Unit(sys.argv[1], SMALL_MACHINE + """[board]
cameras = 2
[cameras]
camera1 = scene
camera2 = picture gate.jpg
""")
unit.start()
unit.wait_for("system up")


def curl(query, *options):
    """The status, and what came."""
    answer = subprocess.run(
        ["curl", "--silent", "--insecure", "--max-time", "20", "--write-out", "%{http_code}", *options,
         unit.url("display_pic.cgi?" + query)], capture_output=True).stdout
    return answer[-3:].decode(), answer[:-3]


def expect_picture(query):
    status, picture = curl(query)
    unit.expect(status == "200" and picture[:2] == b"\xff\xd8" and picture[-2:] == b"\xff\xd9",
                f"{query} gives {status} and {picture[:80]}")
    return picture


# ---------------------------------------------------------------- players and refusals

gate = expect_picture("cam=1&fields=1")
players = [(query, codec, subprocess.Popen(
    ["ffprobe", "-v", "error", "-f", reader, "-count_frames", "-show_entries",
     "stream=codec_name,width,height,nb_read_frames", "-of", "csv=p=0",
     unit.url(f"display_pic.cgi?{query}&duration=3")], stdout=subprocess.PIPE, text=True))
    for query, reader, codec in [("cam=1", "mpjpeg", "mjpeg"), ("cam=1&format=mp4", "h264", "h264"),
                                 ("cam=1&format=mp4&txmode=mime", "h264", "h264")]]
by_rtsp = subprocess.Popen(
    ["ffprobe", "-v", "error", "-count_frames", "-read_intervals", "%+2", "-select_streams", "v",
     "-show_entries", "stream=codec_name,nb_read_frames", "-of", "csv=p=0",
     f"rtsp://127.0.0.1:{unit.offset + 554}/VideoInput/1/"], stdout=subprocess.PIPE, text=True)
for query, codec, player in players:
    found = player.communicate()[0].strip()
    unit.expect(found.startswith(f"{codec},352,2") and int(found.split(",")[-1]) >= 5,
                f"ffprobe finds {found!r} for {query}")
found = by_rtsp.communicate()[0].strip()
unit.expect(found.startswith("h264,") and int(found.split(",")[1]) >= 5, f"ffprobe finds {found!r} by RTSP")
for query, status in [("cam=9", "404"), ("cam=1&dindex=x", "404"), ("cam=1&slaveip=10.0.0.1", "404")]:
    unit.expect(curl(query)[0] == status, f"{query} isn't refused with {status}")

# ---------------------------------------------------------------- a camera without signal

lost = expect_picture("cam=2&fields=1")
watching = Viewer(unit, "cam=2")  # a camera that nobody needs is looked at once a minute
with open(unit.path("gate.jpg"), "wb") as file:
    file.write(gate)
unit.wait_for("reported camera 2: restored, detected twice")
watching.close()
unit.expect(len(expect_picture("cam=2&fields=1")) != len(lost), "the camera doesn't come back")
watching = Viewer(unit, "cam=2&repcamfail=1")
before = len(unit.text)
os.remove(unit.path("gate.jpg"))
unit.wait_for("Camera fail on camera 2", after=before)
watching.close()

# ---------------------------------------------------------------- viewers who don't write or read

quiet = Viewer(unit, "cam=1")
quiet.socket.shutdown(socket.SHUT_WR)  # as "nc -N" does
unit.expect(quiet.rate(5) > 1, "who has closed his side gets no pictures")
quiet.close()


def tasks():
    return len(os.listdir(f"/proc/{unit.process.pid}/task"))


unit.get("x.frm?web_push_timeout=3")
watching = Viewer(unit, "cam=1")
usual = watching.rate(5)
before = tasks()
lazy = [Viewer(unit, "cam=1") for _ in range(50)]
for gone in [Viewer(unit, "cam=1") for _ in range(50)]:
    gone.close()
rate = watching.rate(5)
# Other tests run beside this one.
unit.expect(rate > usual / 2, f"a viewer gets {rate} pictures a second instead of {usual}")
unit.expect_soon(lambda: tasks() <= before + 5, "viewers who don't read are still served", 30)

# ---------------------------------------------------------------- a browser

if Browser.program is None:
    print("chromium isn't installed: the first page wasn't looked at")
    sys.exit()


def expect_live(page):
    """The page shows pictures, and goes on doing so."""
    for _ in range(2):
        before = page.value("String(latest?.getTime())")
        unit.expect_soon(lambda: page.value("String(latest?.getTime())") not in (before, None)
                         and page.value("image.naturalWidth > 0 && !notice.textContent"),
                         "the first page shows no live pictures", 30)


for scheme in "http", "https":
    page = Browser(unit.url("", scheme))
    expect_live(page)
page.value("document.links[1].click()")
unit.expect_soon(lambda: page.value("location.search") == "?cam=2", "the link leads elsewhere")
expect_live(page)
unit.cut_power()
unit.expect_soon(lambda: "No pictures since" in page.value("notice.textContent"),
                 "the last picture looks live though the unit is gone")
unit.start()
expect_live(page)

#!/usr/bin/env python3
"""Live pictures as browsers, players and other viewers get them."""
import os
import shutil
import subprocess
import sys
import tempfile

from support.unit import SMALL_MACHINE, Unit
from support.viewers import Viewer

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
for query, codec, player in players:
    found = player.communicate()[0].strip()
    unit.expect(found.startswith(f"{codec},352,2") and int(found.split(",")[-1]) >= 5,
                f"ffprobe finds {found!r} for {query}")
for query, status in [("cam=9", "404"), ("cam=1&dindex=x", "404"), ("cam=1&audio=on", "503"),
                      ("cam=1&svars=on", "503"), ("cam=1&slaveip=10.0.0.1", "404")]:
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

# ---------------------------------------------------------------- viewers who don't read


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


def screenshot(scheme):
    folder = tempfile.mkdtemp()
    path = os.path.join(folder, "page.png")
    options = ["--headless", "--disable-gpu", "--no-first-run", "--disable-background-networking",
               "--disable-component-update", "--disable-sync", "--ignore-certificate-errors",
               "--no-sandbox",  # containers don't allow it, and the page is ours
               f"--user-data-dir={folder}/user", "--timeout=3000", f"--screenshot={path}"]
    for _ in range(3):  # the browser itself may fail to start on a busy machine
        told = subprocess.run([browser, *options, unit.url("", scheme)], capture_output=True,
                              timeout=60)
        if os.path.exists(path):
            break
    else:
        unit.fail(f"{browser} takes no picture over {scheme}: {told.stderr[-500:]}")
    with open(path, "rb") as file:
        picture = file.read()
    shutil.rmtree(folder, ignore_errors=True)
    return picture


browser = shutil.which("chromium")
if browser is None:
    print("chromium isn't installed: the first page wasn't looked at")
    sys.exit()
for scheme in "http", "https":
    unit.expect(screenshot(scheme) != screenshot(scheme), f"nothing moves over {scheme}")

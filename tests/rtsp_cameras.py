#!/usr/bin/env python3
"""Cameras that speak RTSP stand beside the others, by UDP and TCP, also behind a login, which nobody sees. One that
dies is told as failed and comes back by itself, and one that means no good harms nobody."""
import os
import subprocess
import sys

from support import networks
from support.rtspcam import Camera
from support.unit import Unit
from support.viewers import Viewer

networks.enter(needed=False)
# The address sanitizer keeps what was freed, and its memory is measured below.
os.environ["ASAN_OPTIONS"] = os.environ.get("ASAN_OPTIONS", "") + ":quarantine_size_mb=16"
unit = Unit(sys.argv[1])
unit.start()
unit.wait_for("system up", 60)


def colour(camera):
    """Of the middle of its live picture."""
    picture = unit.get(f"display_pic.cgi?cam={camera}&fields=1")
    pixel = subprocess.run(["ffmpeg", "-v", "error", "-i", "-", "-vf", "crop=16:16,scale=1:1", "-frames:v", "1",
                            "-f", "rawvideo", "-pix_fmt", "rgb24", "-"], input=picture, capture_output=True).stdout
    return tuple(pixel)


def expect(camera, wanted, what, seconds=30):
    def is_there():
        seen = colour(camera)
        return len(seen) == 3 and all(abs(a - b) < 24 for a, b in zip(seen, wanted.to_bytes(3, "big")))
    unit.expect_soon(is_there, lambda: f"{what}: {colour(camera)} in place of {wanted:06x}", seconds)


def failed():
    return unit.get("variable.cgi?variable=cam_fail").decode().strip()


gate, yard = Camera(0xC02020, login=True), Camera(0x20C020)
unit.get(f"x.frm?cam_mode[1]=5&rtsp_uri_override[1]=rtsp://viewer:s%252Fcret@127.0.0.1:{gate.port}/live")
unit.get(f"x.frm?cam_mode[2]=3&ip_cam_type[2]=RTSP&ip_cam_url[2]=127.0.0.1&ip_cam_port[2]={yard.port}"
         "&rtsp_transport[2]=1")
expect(2, 0xC02020, "by UDP, behind a login")
expect(3, 0x20C020, "by TCP, with the address of its type")
shown = unit.get("variable.cgi?variable=rtsp_uri_override[1]") + unit.get("variable.cgi?variable=rtsp_uri_login[1]")
unit.expect(b"127.0.0.1" in shown and b"cret" not in shown, f"the settings show {shown}")

# One that begins anew, as with another codec, says so, and is asked again at once.
gate.leave()
unit.expect_soon(lambda: gate.plays, "a camera that has said goodbye is waited for", 12)
expect(2, 0xC02020, "the camera that has begun anew")

# ---------------------------------------------------------------- a camera that dies

gate.pull()
unit.expect_soon(lambda: failed() == "cam_fail=2", lambda: f"the dead camera isn't told: {failed()}", 40)
expect(3, 0x20C020, "the other one")
gate.plug()
unit.expect_soon(lambda: failed() == "cam_fail=", lambda: f"the camera doesn't come back: {failed()}", 40)
expect(2, 0xC02020, "the camera that was dead")

# ---------------------------------------------------------------- cameras that mean no good


def memory():
    with open(f"/proc/{unit.process.pid}/statm") as sizes:
        return int(sizes.read().split()[1]) * 4096


watching = Viewer(unit, "cam=1")
watching.rate(2)
usual, before = watching.rate(3), memory()
for gate.how, yard.how in ("headers", "rubbish"), ("strangers", "huge"), ("huge", "strangers"), ("silent", "headers"):
    for server in gate, yard:
        server.pull()
        server.plug()
    rate = watching.rate(6)  # they are asked again after 5
    unit.expect(rate > usual / 2, f"{gate.how}: a viewer gets {rate} pictures a second instead of {usual}")
unit.expect(memory() < before + (100 << 20), f"the unit has grown from {before} to {memory()} bytes")
for server in gate, yard:
    server.how = "honest"
    server.pull()
    server.plug()
expect(2, 0xC02020, "the camera after all that", 60)
expect(3, 0x20C020, "the other one after all that", 60)
unit.expect("RTP SSRC wrong" in unit.text, "nobody hears of packets from strangers")
unit.expect("cret" not in unit.text, "the log shows the password")
unit.expect(unit.text.count("MAIN: -- system up") == 1, "the unit has restarted")

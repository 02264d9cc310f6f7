#!/usr/bin/env python3
"""Cameras with a web server stand beside the others, however they send their pictures. One that dies is told
as failed and comes back by itself, and one that means no good harms nobody."""
import os
import socket
import subprocess
import sys
import time

from support import networks
from support.telnet import start_console
from support.unit import Unit
from support.viewers import Viewer
from support.webcam import Camera, TunnelCamera

TYPES = """[Garage]
image_url=<ip>/video.mjpg?fps=<fps>
user=viewer
pass=secret
[Cellar]
karto=wren_ip
user=viewer
pass=secret
"""
networks.enter(needed=False)
unit = Unit(sys.argv[1])
console = start_console(unit)
with open(unit.path("nvd0/types.ini"), "w") as file:
    file.write(TYPES)
console.run("copy /nvd0/types.ini /mdd0/etc/IP_CAMS.INI")
unit.cut_power()
console = start_console(unit)


def colour(camera):
    """Of the middle of its live picture."""
    picture = unit.get(f"display_pic.cgi?cam={camera}&fields=1")
    pixel = subprocess.run(["ffmpeg", "-v", "error", "-i", "-", "-vf", "crop=16:16,scale=1:1", "-f", "rawvideo",
                            "-pix_fmt", "rgb24", "-"], input=picture, capture_output=True).stdout
    return tuple(pixel)


def expect(camera, wanted, what, seconds=30):
    def is_there():
        seen = colour(camera)
        return len(seen) == 3 and all(abs(a - b) < 24 for a, b in zip(seen, wanted.to_bytes(3, "big")))
    unit.expect_soon(is_there, lambda: f"{what}: {colour(camera)} in place of {wanted:06x}", seconds)


def connect(camera, server, kind="Garage"):
    n = camera - 1
    unit.get(f"x.frm?cam_mode[{n}]=3&ip_cam_type[{n}]={kind}&ip_cam_url[{n}]=127.0.0.1&ip_cam_port[{n}]={server.port}")


gate = Camera(0xC02020, "lengths", "Digest")
yard = Camera(0x20C020, "bare", "Basic")
door = Camera(0x2020C0, "single")
for number, server in (2, gate), (3, yard), (4, door):
    connect(number, server)
expect(2, 0xC02020, "parts with lengths, behind a Digest login")
expect(3, 0x20C020, "parts without, behind a Basic login")
expect(4, 0x2020C0, "one picture an answer")
cellar = TunnelCamera(0xC0C020, login="Basic")
connect(4, cellar, "Cellar")
expect(4, 0xC0C020, "fragments in a tunnel")

with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as telemetry:
    telemetry.bind(("127.0.0.1", 0))
    telemetry.settimeout(10)
    with open(unit.path("nvd0/keys.txt"), "w") as file:
        file.write("".join(f"2,{telemetry.getsockname()[1]},{key}\n" for key in ("left, 5", "stop")))
    console.run("copy /nvd0/keys.txt /tool/spipe/udptlm")
    (first, sender), (second, other) = telemetry.recvfrom(99), telemetry.recvfrom(99)
    unit.expect((first, second, sender) == (b"left, 5", b"stop", other), f"it hears {first} and {second}")


def failed():
    return unit.get("variable.cgi?variable=cam_fail").decode().strip()


# ---------------------------------------------------------------- alarms while somebody watches

# A new connection would take many cameras a second or two, of which an alarm's recording would have nothing. What the
# camera isn't told costs none.
never = "&".join(f"global_normal_unset_ms[{n}]=0" for n in range(4))
unit.get(f"x.frm?{never}&alm_enable=1&alarm_mode[0]=5&zone_cams_lo[0]=2&ipc_normal_unset_rec_res[1]=1"
         "&ipc_normal_unset_rec_type[1]=1")
guard = Viewer(unit, "cam=2&res=lo")
guard.rate(2)  # wishes are followed once a second
asked = gate.asked
with open(unit.path("contacts"), "w") as contacts:
    contacts.write("1\n")
unit.expect_soon(lambda: b"=2" in unit.get("variable.cgi?variable=record_active"), "no alarm is recorded")
guard.rate(2)
guard.close()
unit.expect(gate.asked == asked, "the alarm has cost a new connection")
os.remove(unit.path("contacts"))
unit.get("x.frm?" + never.replace("=0", "=450"))

# ---------------------------------------------------------------- a camera that dies

gate.pull()
unit.expect_soon(lambda: failed() == "cam_fail=2", lambda: f"the dead camera isn't told: {failed()}", 40)
expect(3, 0x20C020, "the others")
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
for moods in ("silent", "endless"), ("headers", "huge"):
    for server, server.how in zip((gate, yard), moods):
        server.pull()
        server.plug()
    time.sleep(3)
    rate = watching.rate(3)
    unit.expect(rate > usual / 2, f"{moods}: a viewer gets {rate} pictures a second instead of {usual}")
unit.expect(memory() < before + (100 << 20), f"the unit has grown from {before} to {memory()} bytes")
gate.how = "lengths"
gate.pull()
gate.plug()
expect(2, 0xC02020, "the camera after all that", 60)
expect(4, 0xC0C020, "the other one after all that")
unit.expect(unit.text.count("MAIN: -- system up") == 1, "the unit has restarted")

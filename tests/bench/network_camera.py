#!/usr/bin/env python3
"""The processor time of recording a network camera of 1080 lines, against a program that only copies its pictures."""
import os
import resource
import subprocess
import sys
import time

sys.path.insert(0, os.path.join(os.path.dirname(__file__), ".."))
from support import networks, rtspcam
from support.bench import at_most, processor_share
from support.unit import SMALL_MACHINE, Unit

SECONDS = 20

networks.enter(needed=False)
run = subprocess.run


def film(command, **how):
    """A moving picture of 1080 lines, of a usual quality, in place of the single colour."""
    command = [each.replace("color=0xc02020:s=640x480", "testsrc2=s=1920x1080") for each in command]
    command[command.index("-qp") + 1] = "30"
    return run(command, **how)


rtspcam.subprocess.run = film
camera = rtspcam.Camera(0xC02020)
rtspcam.subprocess.run = run
unit = Unit(sys.argv[1], SMALL_MACHINE.replace("64M", "512M", 1) + "[cameras]\ncamera1 = scene\nnetwork = 1\n")
unit.start()
unit.wait_for("system up", 60)
time.sleep(5)
idle = processor_share(unit, SECONDS)
unit.get(f"x.frm?cam_mode[4]=5&rtsp_uri_override[4]=rtsp://127.0.0.1:{camera.port}/live")
time.sleep(10)
recording = processor_share(unit, SECONDS) - idle


def copy(seconds):
    before = resource.getrusage(resource.RUSAGE_CHILDREN)
    run(["ffmpeg", "-v", "error", "-rtsp_transport", "udp", "-i", f"rtsp://127.0.0.1:{camera.port}/live", "-t",
         str(seconds), "-c", "copy", "-f", "matroska", "-y", unit.path("copy.mkv")], check=True)
    after = resource.getrusage(resource.RUSAGE_CHILDREN)
    return after.ru_utime + after.ru_stime - before.ru_utime - before.ru_stime


begin = copy(1)  # which costs more than the pictures
copying = (copy(SECONDS + 1) - begin) / SECONDS
print(f"of a core: idle {idle:.3f}, more while recording {recording:.4f}, copying {copying:.4f}, "
      f"{sum(len(part) for picture in camera.pictures for part in picture) / len(camera.pictures):.0f} bytes a picture")
at_most("recording_network_camera", recording / copying, 1.5)

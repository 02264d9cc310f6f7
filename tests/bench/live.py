#!/usr/bin/env python3
"""What many viewers of one camera cost, and how late their pictures come."""
import multiprocessing
import os
import re
import select
import struct
import sys
import time

sys.path.insert(0, os.path.join(os.path.dirname(__file__), ".."))
from support.bench import at_most, processor_share
from support.unit import SMALL_MACHINE, Unit
from support.viewers import Viewer

unit = Unit(sys.argv[1], SMALL_MACHINE + "[board]\ncameras = 1\n[cameras]\ncamera1 = scene\n")
unit.start()
unit.wait_for("system up")
unit.get("x.frm?daemon_max_server_threads=1200")


class Audience(multiprocessing.Process):
    """Viewers who take what comes."""

    def __init__(self, count):
        super().__init__(daemon=True)
        self.count = count
        self.start()

    def run(self):
        viewers = [Viewer(unit, "cam=1") for _ in range(self.count)]
        sockets = {viewer.socket.fileno(): viewer.socket for viewer in viewers}
        poll = select.poll()
        for number in sockets:
            poll.register(number, select.POLLIN)
        room = bytearray(1 << 20)
        while True:
            for number, _ in poll.poll():
                sockets[number].recv_into(room)


def leave(audiences):
    for each in audiences:
        each.kill()
        each.join()
    time.sleep(2)


# ---------------------------------------------------------------- processor time


def share_with(viewers):
    audience = Audience(viewers)
    time.sleep(3)
    share = processor_share(unit, 10)
    leave([audience])
    return share


at_most("live_200_viewers_against_one", share_with(200) / share_with(1), 5)

# ---------------------------------------------------------------- delay


def clock_offset():
    """Between this machine's clock and the unit's, in seconds: from the times in its log."""
    offsets = []
    for _ in range(20):
        with unit.news:
            begin = len(unit.text)
            unit.news.wait(2)
            now = time.monotonic()
            ticks = re.findall(r"^(\d{7}): ", unit.text[begin:], re.MULTILINE)
        if ticks:
            offsets.append(now - int(ticks[-1]) / 100)
        unit.get("display_pic.cgi?cam=99")
    return min(offsets)


def delays(seconds):
    """From the moment when a picture was grabbed to that when a viewer has it."""
    viewer = Viewer(unit, "cam=1&format=jpeg&txmode=binary")
    stream = viewer.socket.makefile("rb")
    while stream.readline() != b"\r\n":
        pass
    found = []
    end = time.monotonic() + seconds
    while time.monotonic() < end:
        kind, _, length = struct.unpack(">BBI", stream.read(6))
        data = stream.read(length)
        if kind == 0:
            taken = struct.unpack(">I", data[48:52])[0] / 1000
            found.append(time.monotonic() - offset - taken)
    viewer.close()
    return found


offset = clock_offset()
crowd = [Audience(250) for _ in range(4)]
time.sleep(5)
late = delays(20)
half = len(late) // 2
at_most("live_1000_viewers_delay_s", max(late), 0.5)
at_most("live_1000_viewers_growth", sum(late[half:]) / half / (sum(late[:half]) / half), 1.5)
leave(crowd)

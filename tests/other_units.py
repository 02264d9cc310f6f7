#!/usr/bin/env python3
"""A monitor shows the cameras of another unit in every format, says when it has gone, and takes no harm
from sources that send rubbish."""
import random
import socket
import struct
import sys
import threading
import time
import urllib.parse

from support.monitor import NEWS, expect_quarters
from support.unit import Unit

CAMERAS = [(21, 52, 134), (122, 24, 26), (22, 92, 32), (98, 34, 112)]  # their test scenes' ground
SEED = int(sys.argv[2]) if len(sys.argv) > 2 else random.randrange(1 << 32)
ROUNDS = int(sys.argv[3]) if len(sys.argv) > 3 else 10

source = Unit(sys.argv[1])
unit = Unit(sys.argv[1])
for each in source, unit:
    each.start()
for each in source, unit:
    each.wait_for("system up", 60)


def connect(*urls):
    values = {"layouts": 1} | {f"connections[{n}]": url for n, url in enumerate(urls)}
    unit.get("x.frm?" + "&".join(urllib.parse.quote(f"{name}={value}", "=")
                                 for name, value in values.items()))


def expect(colours, what, seconds=30):
    expect_quarters(unit, colours, what, seconds)


def show_source(what):
    host = f"127.0.0.1:{80 + source.offset}"
    connect(f"slaveip={host},cam=1", f"{host}/display_pic.cgi?format=mp4&cam=2",
            f"{host}/display_pic.cgi?format=mp4&txmode=mime&cam=3",
            f"{host}/display_pic.cgi?format=jpeg&txmode=binary&cam=4")
    expect(CAMERAS, what)


source.get("x.frm?mpeg_tx_prof_med_comp[2]=1")  # MPEG-4, the others H.264
show_source("the other unit's cameras")
begin = int(time.time())

source.cut_power()
expect([NEWS] * 4, "the other unit has gone")
source.start()
expect(CAMERAS, "the other unit is back", 60)

connect(f"127.0.0.1/replay_pic.cgi?control=play&time={begin}&cam=2",
        f"127.0.0.1/replay_pic.cgi?control=stop&time={begin}&cam=1")
expect([CAMERAS[1], CAMERAS[0], *CAMERAS[2:]], "recordings of the unit itself")

# ---------------------------------------------------------------- rubbish

rubbish = random.Random(SEED)
print("seed", SEED)


def stream(query):
    end = time.monotonic() + 1
    with source.connect(80) as web:
        web.sendall(f"GET /display_pic.cgi?{query} HTTP/1.0\r\n\r\n".encode())
        answer = b""
        while time.monotonic() < end and (data := web.recv(65536)):
            answer += data
    return answer


streams = [stream(f"cam=1&{how}") for how in (
    "", "format=jpeg&txmode=binary", "format=mp4", "format=mp4&txmode=mime", "format=mp4&txmode=binary")]
blocks = b"HTTP/1.0 200 Document follows\r\nContent-type: video/zrkbinary\r\n\r\n"


def record(pixels=(65535, 65535), **wrong):
    """A picture with its header in network order, some of whose numbers are wrong."""
    words = {"version": 0xDECADE11, "type": 1, "camera": 1, "format": 1, "comment": 40, "size": 600,
             "capacity": 0, "tag": 0, "quality": 0, "detectors": 0, "flags": 0} | wrong
    head = struct.pack(">11I", *(each & 0xFFFFFFFF for each in words.values()))
    comment = b"PrivZone:nan,1e99,-5,%n%s\r\nSite-Id: %s%n\r\n"[:40].ljust(40)
    width = struct.pack(">4H", 65535, 65535, *pixels)
    body = head.ljust(118, b"\xff") + width
    body = body.ljust(168, b"\xff") + comment + rubbish.randbytes(600)
    return struct.pack(">BBI", 0, 0, len(body)) + body


def attack():
    kind = rubbish.randrange(6)
    if kind == 0:
        return blocks + record(**{rubbish.choice([*"type camera format comment size quality flags".split()]):
                                  rubbish.choice([0, -1, 9, 255, 1 << 31, 0x7FFFFFFF])})
    if kind == 1:
        return blocks + b"".join(record(format=each, pixels=(704, 256)) for each in range(14))
    if kind == 2:
        return blocks + struct.pack(">BBI", rubbish.randrange(256), 0, rubbish.randrange(1 << 32)) * 99
    good = bytearray(rubbish.choice(streams))
    for _ in range(rubbish.choice([0, 1, 30, 1000])):
        good[rubbish.randrange(30, len(good))] = rubbish.randrange(256)
    return bytes(good[:rubbish.randrange(len(good))])


def serve(listener):
    while True:
        peer = listener.accept()[0]
        peer.settimeout(5)
        threading.Thread(target=answer, args=(peer, attack(), rubbish.random()), daemon=True).start()


def answer(peer, text, mood):
    global served
    try:
        peer.recv(4096)
        while mood < 0.1 and text:  # drop by drop
            peer.sendall(text[:1])
            text = text[1:]
            time.sleep(0.001)
        peer.sendall(text)
        served += 1
        if mood > 0.9:
            peer.recv(1)  # and then nothing more
    except OSError:
        pass
    peer.close()


served = 0
peer = socket.create_server(("127.0.0.1", 0))
threading.Thread(target=serve, args=(peer,), daemon=True).start()
for n in range(ROUNDS):
    host = f"127.0.0.1:{peer.getsockname()[1]}"
    connect(*(f"{host}/display_pic.cgi?n={n}-{segment}&cam=1" for segment in range(4)))
    time.sleep(0.5)
unit.expect(served > ROUNDS, f"only {served} of the rubbish was fetched")
show_source("the other unit's cameras after the rubbish")
unit.expect(unit.text.count("MAIN: -- system up") == 1, "the unit has restarted")

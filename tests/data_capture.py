#!/usr/bin/env python3
"""Equipment at the gate delivers lines over TCP: its words stand in recorded pictures. Peers that
mean no good leave nothing behind."""
import os
import socket
import sys
import time

from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

SECTIONS = """# readers of the car park
[Gate]
port=9200
input_format=text
total_field_size=80
filter_text=CARD
path1=/tool/pipe/gate
picevent=1
channel=1

[Desk]
port=9201
input_format=xml
total_field_size=200
path1=/tool/pipe/asked
reply_path=/tool/spipe/answers
persistent=1
"""

unit = Unit(sys.argv[1], SMALL_MACHINE.replace("64M", "256M") + "[cameras]\ncamera1 = scene\n")
console = start_console(unit)
with open(unit.path("nvd0/gate.ini"), "w") as file:
    file.write(SECTIONS)
console.run("copy /nvd0/gate.ini /mdd0/etc/daemons.ini")
unit.cut_power()
console = start_console(unit)

# ---------------------------------------------------------------- a card at the gate
time.sleep(1)  # the camera records
with unit.connect(9200) as gate:
    gate.sendall(b"08:15 CARD 4711 admitted\r\n")
begin = int(time.time()) - 2


def replayed():
    return unit.get(f"replay_pic.cgi?id=1&seq=1&control=play&time={begin}&duration=4&format=jfif")


unit.expect_soon(lambda: b"4711" in replayed(), "no picture names the card")

# ---------------------------------------------------------------- peers that mean no good
for number in range(400):
    peer = socket.create_connection(("127.0.0.1", unit.offset + 9200 + number % 2))
    peer.sendall((b"half", b"x" * 100_000, b"", os.urandom(5000))[number // 2 % 4])
    if number % 3 == 0:
        peer.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, b"\1\0\0\0\0\0\0\0")
    peer.close()


def leftovers():
    return [line for line in console.run("threads").splitlines()
            if "srv920" in line or "xmlreply" in line]


unit.expect_soon(lambda: not leftovers(), lambda: f"they are still served: {leftovers()[:5]}")
with unit.connect(9201) as desk:
    desk.sendall(b"<ask/>")
    unit.expect_soon(lambda: "<ask/>" in console.run("list /tool/pipe/asked"), "the desk isn't heard")

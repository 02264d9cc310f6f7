#!/usr/bin/env python3
"""The unit and a switch tell each other who they are, also after the cable was pulled."""
import errno
import socket
import sys
import time

from support import networks
from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

LLDP = 0x88CC
GROUP = bytes.fromhex("0180c200000e")

networks.enter()
networks.plug("lan0")
networks.run("ip link set lan0-far up")
switch = socket.socket(socket.AF_PACKET, socket.SOCK_RAW, socket.htons(LLDP))
switch.bind(("lan0-far", LLDP))
switch.settimeout(5)


def piece(kind, value):
    return bytes([kind << 1, len(value)]) + value


def hear():
    try:
        return switch.recv(2000)
    except OSError as why:  # the cable was pulled meanwhile
        if why.errno != errno.ENETDOWN:
            raise
        return switch.recv(2000)


def neighbours():
    return console.run("lldp")


unit = Unit(sys.argv[1], SMALL_MACHINE + "[network]\neth0 = own lan0\n")
console = start_console(unit)
console.choose(lldp_mode=3, lldp_fast_start=2)
frame = switch.recv(2000)
unit.expect(frame[:6] == GROUP and piece(4, b"eth0") in frame and b"Karto" in frame, f"it says {frame}")
switch.recv(2000)
hello = GROUP + frame[6:14] + piece(1, b"\7rack") + piece(2, b"\x07port 9") + piece(3, b"\0\x78")
switch.send(hello + piece(5, b"top\x1b[2Jmost") + b"\0\0")
unit.expect_soon(lambda: "top.[2Jmost" in neighbours(), neighbours)

for _ in range(2):
    networks.run("ip link set lan0-far down")
    unit.expect_soon(lambda: "has 0 LLDP" in neighbours(), neighbours)
    networks.run("ip link set lan0-far up")
    unit.expect(b"eth0" in hear(), "silence after the cable was pulled")
unit.expect(neighbours().count("Interface") == 1, "the port is listed twice")
console.choose(lldp_mode=2)
begin = time.monotonic()
unit.expect(piece(3, b"\0\0") in switch.recv(2000), "it doesn't take its leave")
unit.expect(time.monotonic() - begin < 3, "lldp_mode takes effect late")

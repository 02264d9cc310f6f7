#!/usr/bin/env python3
"""How long a partition takes to come by FTP, against a process that reads the card and sends it."""
import ftplib
import os
import socket
import sys
import time

sys.path.insert(0, os.path.join(os.path.dirname(__file__), ".."))
from support.bench import at_most
from support.card import write_files
from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

SIZE = 256 << 20
PIECE = bytearray(1 << 20)

unit = Unit(sys.argv[1], SMALL_MACHINE.replace("64M", "512M").replace("[board]", "[board]\ncameras = 1"))
start_console(unit, 30).cut()
unit.cut_power()
write_files(unit, {"etc/USERS.INI": "[FTP]\nann = secret\n"})
start_console(unit, 30)

client = ftplib.FTP()
client.connect("127.0.0.1", 21 + unit.offset, 10)
client.login("ann", "secret")
upload = client.transfercmd("STOR /mdd0/a.par")
for _ in range(SIZE // len(PIECE)):
    upload.sendall(PIECE)
upload.close()
client.voidresp()


def seconds(line):
    begin = time.monotonic()
    size = 0
    while count := line.recv_into(PIECE):
        size += count
    line.close()
    unit.expect(size == SIZE, f"{size} bytes came")
    return time.monotonic() - begin


def by_ftp():
    took = seconds(client.transfercmd("RETR /mdd0/a.par"))
    client.voidresp()
    return took


def plainly():
    with socket.create_server(("127.0.0.1", 0)) as listener:
        line = socket.create_connection(listener.getsockname())
        if os.fork() == 0:
            peer = listener.accept()[0]
            with open(unit.path("sd0.img"), "rb", 0) as card:
                piece = memoryview(bytearray(1 << 17))
                for _ in range(SIZE // len(piece)):
                    peer.sendall(piece[:card.readinto(piece)])
            os._exit(0)
    took = seconds(line)
    os.wait()
    return took


times = [(by_ftp(), plainly()) for _ in range(7)]
fetched, plain = (min(each) for each in zip(*times))
print(f"{SIZE >> 20} MB come in {fetched * 1000:.0f} ms by FTP, in {plain * 1000:.0f} ms plainly")
at_most("ftp_fetch_against_plain", fetched / plain, 1.2)

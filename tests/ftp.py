#!/usr/bin/python3
"""Files come and go by FTP and TFTP: whole or not at all, with any name, and only where the user may.
(Debian's own Python has the server for the console's FTP client.)"""
import ftplib
import io
import logging
import os
import re
import socket
import struct
import sys
import threading
import time

from pyftpdlib.authorizers import DummyAuthorizer
from pyftpdlib.handlers import FTPHandler
from pyftpdlib.servers import FTPServer

from support.card import write_files
from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

FILE = os.urandom(300_000)
USERS = "[FTP]\npath = mdd0/open -r\npath = mdd0/inbox -w\npath = mdd0/own -rw\nguest = secret\n[Admin FTP]\nboss = back\\slash\n"

unit = Unit(sys.argv[1], SMALL_MACHINE.replace("64M", "128M") + "[cameras]\ncamera1 = scene\n")
start_console(unit, 30).cut()
unit.cut_power()
write_files(unit, {"etc/USERS.INI": USERS, "open/a b.txt": "seen", "hidden/c.txt": "unseen", "inbox/d.txt": "unseen", "own/e.txt": "",
                   "slave-bin/slave.elf": "x" * 1024, "slave-bin/notes.txt": "no"})
console = start_console(unit, 30)


def login(user, password, passive=True):
    client = ftplib.FTP()
    client.connect("127.0.0.1", 21 + unit.offset, 10)
    client.login(user, password)
    client.set_pasv(passive)
    return client


def refused(call, *arguments):
    try:
        call(*arguments)
    except ftplib.error_perm:
        return True
    return False


def fetch(client, name):
    text = io.BytesIO()
    client.retrbinary("RETR " + name, text.write)
    return text.getvalue()


# ---------------------------------------------------------------- the unit's server
unit.expect(refused(login, "boss", "back/slash"), "another password logs in")
with unit.connect(21) as guesser:
    guesser.sendall(b"USER boss\r\nPASS a\r\n" * 3)
    unit.expect(guesser.makefile().read().count("530 ") == 3, "passwords can be tried for ever")
for passive in [True, False]:
    boss = login("boss", "back\\slash", passive)
    boss.cwd("/mdd0")
    boss.storbinary("STOR two words.bin", io.BytesIO(FILE))
    unit.expect(fetch(boss, "two words.bin") == FILE, f"{passive=}: other bytes came back")
    unit.expect(boss.size("two words.bin") == len(FILE), "SIZE")
    boss.rename("two words.bin", "/mdd0/open/it's here.bin")
    unit.expect("it's here.bin" in boss.nlst("open"), "a renamed file is lost")
    boss.delete("open/it's here.bin")

    # A script that arrives under another name, as from many clients.
    boss.storbinary("STOR gate.part", io.BytesIO(f'main() {{ printf("{passive=}"); return 0; }}\n'.encode()))
    boss.rename("gate.part", "gate.c")
    unit.expect(f"{passive=}" in console.run("qnc /mdd0/gate"), "an older script runs")
    boss.delete("gate.c")
boss.mkd("new folder")
lines = []
boss.retrlines("LIST", lines.append)
unit.expect(any(re.match(r"d-+ +1 root +root +0 \w{3} \d\d  \d{4} new folder$", line)
                for line in lines), lines)
unit.expect(refused(boss.cwd, "/tool"), "devices are served as files")
visitor = login("boss", "back\\slash")
home = visitor.pwd()
unit.expect("/MDD0" in visitor.nlst("/"), f"the drives are {visitor.nlst('/')}")
visitor.cwd("/mdd0/open")
visitor.cwd("/")
unit.expect(visitor.pwd() == home, f"{visitor.pwd()} is home, which was {home}")
visitor.quit()

# Recordings stay where the unit looks for them, and one that is written over meanwhile isn't whole.
for folder in ["/mdd0/video", "/mdd0/VIDEO/dir00000", "/SAFE_UPD/mdd0/video"]:
    unit.expect(refused(boss.sendcmd, "RNFR " + folder), f"{folder} gets another name")
last = "mdd0/video/DIR00000/VID00002.PAR"
before = unit.get(last)
download = boss.transfercmd("RETR /" + last)
browser = unit.connect(80)
browser.sendall(f"GET /{last} HTTP/1.0\r\n\r\n".encode())
while unit.get(last)[8:12] == before[8:12]:
    console.run("skipwritefile")
    time.sleep(0.5)  # something is recorded
with download, browser, browser.makefile("rb") as page:
    unit.expect(len(page.read()) < len(before), "a mixture looks like a whole download")
    while download.recv(1 << 16):
        pass
answer = boss.getline()
unit.expect(answer.startswith("552"), f"a mixture counts as sent: {answer}")

# Half a file takes nobody's place, and nobody hears of it.
boss.storbinary("STOR keep.bin", io.BytesIO(FILE))
upload = boss.transfercmd("STOR keep.bin")
upload.sendall(b"half")
upload.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
upload.close()
answer = boss.getline()
unit.expect(answer.startswith("42"), f"a broken upload counts: {answer}")
unit.expect(fetch(boss, "keep.bin") == FILE, "half an upload replaced the file")
longest = 63 * "n"
boss.storbinary("STOR " + longest, io.BytesIO(FILE))
unit.expect(fetch(boss, longest) == FILE, "a file with a long name is another one")
boss.delete(longest)
killed = login("boss", "back\\slash")
upload = killed.transfercmd("STOR /mdd0/keep.bin")
upload.sendall(b"half")
killed.close()
upload.close()
unit.expect_soon(lambda: not any("unfinished" in name for name in boss.nlst()), "it never ends")
unit.expect(fetch(boss, "keep.bin") == FILE, "what a killed client sent replaced the file")

hasty = login("boss", "back\\slash")  # goes without waiting for the answer
upload = hasty.transfercmd("STOR /mdd0/hasty.bin")
upload.sendall(b"whole")
hasty.putcmd("QUIT")
hasty.close()
upload.close()
unit.expect_soon(lambda: "HASTY.BIN" in boss.nlst(), "a hasty client's file is lost")

# Only the client himself gets what waits at a passive port.
host, port = boss.makepasv()
stranger = socket.socket()
stranger.bind(("127.0.0.2", 0))
stranger.connect((host, port))
own = socket.create_connection((host, port))
boss.sendcmd("RETR keep.bin")
unit.expect(stranger.recv(100) == b"" and own.recv(100) == FILE[:100], "a stranger gets the file")
own.close()
boss.getline()

guest = boss
guest.login("guest", "secret")  # in place of the one before
unit.expect(guest.pwd() == "/mdd0/open" and fetch(guest, "a b.txt") == b"seen", "the guest's home")
for attempt in [("RETR ../hidden/c.txt",), ("RETR /mdd0/open/../hidden/c.txt",), ("CWD ..",),
                ("DELE a b.txt",), ("RNFR a b.txt",), ("MKD x",), ("CWD \\mdd0\\hidden",)]:
    unit.expect(refused(guest.sendcmd, *attempt), f"a guest may {attempt}")
guest.rename("/mdd0/inbox/d.txt", "/mdd0/inbox/dd.txt")
unit.expect(refused(guest.rename, "/mdd0/inbox/dd.txt", "/mdd0/own/d.txt"), "a moved file can be read")
guest.sock.sendall(b"NOOP " + b"x" * 5000 + b"\r\nPWD\r\n")
unit.expect(guest.getline().startswith("500") and guest.getline().startswith("257"), "long lines")

# ---------------------------------------------------------------- slave units
slaves = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
slaves.settimeout(10)


def ask(name, code=1):
    slaves.sendto(struct.pack(">H", code) + name + b"\0octet\0", ("127.0.0.1", 69 + unit.offset))
    return slaves.recvfrom(1000)


console.choose(enable_tftp_server=1)
unit.wait_for("TFTP: started")
time.sleep(0.2)
answer, peer = ask(b"SLAVE.ELF")
sizes = []
while answer[:2] == b"\0\3":
    sizes.append(len(answer) - 4)
    slaves.sendto(b"\0\4" + answer[2:4], peer)
    if sizes[-1] < 512:
        break
    answer, peer = slaves.recvfrom(1000)
unit.expect(sizes == [512, 512, 0], f"a slave's program came in {sizes}")
for name in [b"notes.txt", b"../etc/USERS.INI", b"..\\hidden\\c.elf", b"missing.elf"]:
    unit.expect(ask(name)[0][:2] == b"\0\5", f"{name} is served")
unit.expect(ask(b"slave.elf", 2)[0][:2] == b"\0\5", "nobody says that nothing can be stored")

# ---------------------------------------------------------------- the console's client
root = unit.path("server")
os.makedirs(root)
logging.disable()
FTPHandler.authorizer = DummyAuthorizer()
FTPHandler.authorizer.add_user("ann", "hush", root, "elradfmw")
server = FTPServer(("127.0.0.1", 0), FTPHandler)
threading.Thread(target=server.serve_forever, daemon=True).start()


def shell(command, until=b"FTP> "):
    console.type(command + "\r")
    return console.read_until(until)


shell("ftp")
shell(f"port {server.address[1]}")
shell("open 127.0.0.1 ann", b"Enter password: ")
unit.expect("Connected" in shell("hush"), "the client doesn't log in")
shell("mkdir in")
shell("cd in")
shell("put /mdd0/keep.bin sent.bin")
with open(os.path.join(root, "in", "sent.bin"), "rb") as sent:
    unit.expect(sent.read() == FILE, "other bytes were sent")
unit.expect("300000 bytes" in shell("get sent.bin /mdd0/back.bin"), "get")
unit.expect("sent.bin" in shell("dir") and "550" in shell("get none /mdd0/keep.bin"), "dir")
shell("open 127.0.0.1 ann hush")
console.type("\x1b[A\r")  # the arrow up
unit.expect("hush" not in console.read_until(b"get none /mdd0/keep.bin"), "a password comes back")
console.read_until(b"FTP> ")
shell("bye", b"Karto > ")

# An alarm sends a picture: here to the unit's own server. Its mail deletes the picture.
with open(unit.path("nvd0/zone.txt"), "w") as zone:
    zone.write("""STX: 0000002A,1
Zone-Handler: Analytics
Active: 1
Email-Address: ann@example.com
Email-Image: /mdd0/keep.bin
FTP-Address: 127.0.0.1
FTP-Username: boss
FTP-Password: back\\slash
FTP-DestFolder: /mdd0/alarms/gate
FTP-Image: /mdd0/keep.bin
ETX: 0000002A,1
""")
console.run("copy /nvd0/zone.txt /tool/spipe/zone_gen")
unit.wait_for("ALARM_FTP: /mdd0/keep.bin sent", 20)
unit.expect(fetch(login("boss", "back\\slash"), "/mdd0/alarms/gate/keep.bin") == FILE, "the alarm's file")
unit.expect("hush" not in unit.text, "the log tells a password")

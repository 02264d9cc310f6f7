#!/usr/bin/env python3
"""Somebody at the keyboard: the console on the debug line and over telnet, with and without accounts,
for many at once, and for peers that mean no good."""
import random
import re
import socket
import sys
import time

from support.disks import format_disk
from support.telnet import PROMPT, Telnet
from support.unit import Unit

unit = Unit(sys.argv[1])
unit.start()
unit.wait_for("system up")
unit.wait_for("DAEMON: Creating server daemon socket on port %d" % (23 + unit.offset))
time.sleep(0.2)


def threads():
    console = Telnet(unit)
    console.read_until(PROMPT)
    return console.run("threads").count("<Thread: srv23")


# ---------------------------------------------------------------- the terminal of `make run`
time.sleep(0.5)
for _ in range(20):  # three count, if they come slowly enough for a busy machine
    if "Welcome to the Karto" in unit.text:
        break
    unit.type("+")
    time.sleep(0.4)
place = unit.wait_for("Welcome to the Karto command line processor")
unit.type("version\r")
place = unit.wait_for("Application version", after=place)
unit.type("debug off\r")
unit.wait_for("output is off", after=place)
unit.type("quit\r")

# ---------------------------------------------------------------- files and drives
peer = Telnet(unit)
peer.read_until(PROMPT)
peer.run("logger still talking")
time.sleep(0.5)
unit.expect("still talking" not in unit.text, "the log is on again, though somebody chose none")
peer.run("debug on")
unit.expect("safevars.sfm" in peer.run("dir /mdd0/frm_data").lower(), "the form files aren't listed")
unit.expect("524288 bytes copied" in peer.run("copy /mdd0/frm_data/master.sfm /mdd0/copy.sfm"), "copy")
unit.expect("are the same" in peer.run("diff /mdd0/copy.sfm /mdd0/frm_data/master.sfm"), "diff")
peer.run("setattr /mdd0/copy.sfm hs")
unit.expect("COPY.SFM" not in peer.run("dir /mdd0"), "a hidden file is listed")
peer.run("setattr /mdd0/copy.sfm -h-s")
unit.expect("COPY.SFM" in peer.run("dir /mdd0"), "a hidden file doesn't come back")
unit.expect(re.search(r"DM0A .* DM0 +/MDD0", peer.run("devlist")) is not None, "partitions aren't listed")
peer.type("vers\xff\xf4\xff\xfd\x06ion\r\n")  # a telnet client's Ctrl-C in between
unit.expect("Application version" in peer.read_until(PROMPT), "telnet's own bytes are typed text")
unit.expect("Current time" in peer.run("\x1bM\\TIME"), "the machine command TIME")
unit.expect("Format DH0 succeeded" in format_disk(peer, "DH0"), "fdisk of a blank disk")
unit.expect(re.search(r"DH0A +1 +DH0 +/HDD0", peer.run("devlist")), "the partition in the list")
unit.expect("/HDD0" in peer.run("mount list"), "the formatted disk isn't mounted")

# ---------------------------------------------------------------- devices that never end
for device, interrupt in (("/svars", "\x03"), ("/spipe/x", "\xff\xf4\xff\xfd\x06"),
                          ("/dbg/255", "\x03"), ("/tool/nil", "\x03")):
    peer.type(f"list {device}\r\n")
    time.sleep(0.3)
    peer.type(interrupt)
    peer.read_until(PROMPT)

# ---------------------------------------------------------------- fifty at once
crowd = [Telnet(unit) for _ in range(50)]
for each in crowd:
    each.read_until(PROMPT)
begin = time.monotonic()
for each in crowd:
    each.type("help\r\n")
for each in crowd:
    unit.expect("remote_dbg" in each.read_until(b"EscM\\HELP"), "help for one of fifty")
took = time.monotonic() - begin
unit.expect(took < 5, f"help for fifty took {took:.1f} seconds")
endless = ["list /spipe/x", "copy /tool/spipe/x /tool/nil", "copy /tool/svars /spipe/y",
           f"copy /tool/telnet/127.0.0.1/ether/{23 + unit.offset} /tool/nil", "parseform /tool/spipe/x"]
for i, each in enumerate(crowd):
    each.type(endless[i % len(endless)] + "\r\n")
time.sleep(0.5)
for each in crowd:
    each.cut()
unit.expect_soon(lambda: threads() <= 3, "sessions that were cut off are still there")
unit.expect_soon(lambda: "<Thread: FILE_READ" not in peer.run("threads"), "devices are read for nobody")

# ---------------------------------------------------------------- peers that mean no good
noise = random.Random(1)
for kind in range(40):
    rude = socket.create_connection(("127.0.0.1", 23 + unit.offset))
    if kind % 4 == 0:
        rude.sendall(noise.randbytes(20000))
    elif kind % 4 == 1:
        rude.sendall(b"a" * 200000)
    elif kind % 4 == 2:
        rude.sendall(b"\xff\xfa\x18\x00" + b"x" * 300 + b"\xff")
    else:
        rude.sendall(b"\xff\xfd")
    rude.close()
for _ in range(1000):
    socket.create_connection(("127.0.0.1", 23 + unit.offset)).close()
time.sleep(1)
begin = time.monotonic()
polite = Telnet(unit)
polite.read_until(PROMPT)
unit.expect(time.monotonic() - begin < 5, "the next person waits")
unit.expect(threads() <= 4, "rude peers left sessions behind")

with open(unit.path("nvd0/nobody.sfm"), "w") as form:
    form.write("daemon_max_server_threads=0\r\n")
polite.run("parseform /nvd0/nobody.sfm")
Telnet(unit).read_until(PROMPT)  # 0 doesn't lock everybody out

# ---------------------------------------------------------------- accounts
accounts = "[Telnet]\r\nann = secret\r\n"
polite.type("app_load mdd0/etc/USERS.INI\r\n")
polite.read_until(b"cancel) ...")
polite.type(accounts + "\x04")  # the last byte is the terminal program's end mark
unit.expect("saving file /mdd0/etc/USERS.INI" in polite.read_until(PROMPT), "upload")

for key in ("x", "\r\0"):
    polite.type("app_load mdd0/etc/USERS.INI\r\n")
    polite.read_until(b"cancel) ...")
    polite.type(key)
    unit.expect("cancelled" in polite.read_until(PROMPT), f"{key!r} doesn't cancel an upload")
unit.expect("ann = secret" in polite.run("list /mdd0/etc/USERS.INI"), "cancelling an upload empties the file")

# A file of commands for the pipe that other services write into.
polite.type("app_load mdd0/commands\r\n")
polite.read_until(b"cancel) ...")
polite.type("mkdir /mdd0/by_pipe\r\n\x04")
polite.read_until(PROMPT)
polite.run("copy /mdd0/commands /tool/spipe/cmdinpipe")
time.sleep(0.3)
unit.expect("BY_PIPE" in polite.run("dir /mdd0").upper(), "a command written into the pipe")
unit.cut_power()
unit.start()
unit.wait_for("system up")
for attempt in range(50):
    try:
        peer = Telnet(unit)
        break
    except OSError:
        time.sleep(0.1)
peer.read_until(b"Username: ")
peer.type("ann\r\n")
peer.read_until(b"Password: ")
peer.type("wrong\r\n")
peer.read_until(b"Username: ")
peer.type("ann\r\n")
peer.read_until(b"Password: ")
peer.type("secret\r\n")
peer.read_until(PROMPT)
unit.expect("srv23" in peer.run("threads"), "a command after the login")
stored = peer.run("list /mdd0/etc/user.db")
unit.expect(re.search(r"Telnet\s+ann\s+[0-9a-f]{32}", stored) is not None, "the account isn't stored")
unit.expect("secret" not in stored + unit.text, "a password in the clear")
peer.type("quit\r\n")
unit.expect(peer.is_closed(), "quit doesn't end the session")

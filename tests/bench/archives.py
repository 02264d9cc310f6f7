#!/usr/bin/python3
"""How fast archives go to a server, against a line of a gigabit a second, and what recording loses
meanwhile.
(Debian's own Python has the server.)"""
import os
import re
import socket
import subprocess
import sys
import time

sys.path.insert(0, os.path.join(os.path.dirname(__file__), ".."))
from support.bench import at_least
from support.recorded import pictures_a_second
from support.telnet import start_console
from support.unit import Unit

PARTITIONS = 20
SECONDS = 20

unit = Unit(sys.argv[1])
root = unit.path("archive")
os.mkdir(root)
with socket.create_server(("127.0.0.1", 0)) as free:
    port = free.getsockname()[1]
server = subprocess.Popen([sys.executable, "-m", "pyftpdlib", "-i", "127.0.0.1", "-p", str(port), "-w",
                           "-d", root, "-u", "karto", "-P", "secret"], stderr=subprocess.DEVNULL)
try:
    console = start_console(unit)
    console.choose(ftp_server="127.0.0.1", ftp_srv_port=port, ftp_username="karto",
                   ftp_password="secret", ftp_timed=0)
    begin = int(time.time())
    for _ in range(PARTITIONS):
        time.sleep(1)
        console.run("skipwritefile")
    end = int(time.time()) - 1


    def archive():
        """Of all that was recorded until now: the bits a second from the first partition to the last."""
        before = len(unit.text)
        console.choose(ftp_directory=f"run{before}")  # where nothing lies yet
        unit.expect_soon(lambda: b":OK" in unit.get(
            f"manual_archive.cgi?request=archive&ranges={begin}-{end}-0x0-0x0"), "it is refused")
        after = unit.wait_for("ftp FINISHED!!! Success = 1", 120, before)
        sent = [(int(when), int(size)) for when, size in re.findall(
            r"(\d+): 'FTP_DL' DOWNLOAD: transferred (\d+) bytes of \S+PAR", unit.text[before:after])]
        ticks = max(sent[-1][0] - sent[0][0], 1)
        return 8 * 100 * sum(size for _, size in sent[1:]) / ticks


    at_least("archive_against_gigabit", max(archive() for _ in range(3)) / 1e9, 1)

    rates = {True: 0, False: 0}
    for archives in (False, True, True, False):
        time.sleep(3)
        since = time.time() * 1000
        while time.time() * 1000 < since + SECONDS * 1000:
            if archives:
                archive()
            else:
                time.sleep(1)
        time.sleep(3)  # the last ones have to get to the drive
        rates[archives] += pictures_a_second(unit, since, since + SECONDS * 1000)
    print(f"{rates[False] / 2:.2f} pictures a second without, {rates[True] / 2:.2f} with")
    at_least("recorded_while_archiving", rates[True] / rates[False], 0.99)
finally:
    server.kill()

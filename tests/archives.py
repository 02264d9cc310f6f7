#!/usr/bin/python3
"""What is recorded at an event reaches an FTP server, whatever happens on the way, and only then does
the event count as archived. (Debian's own Python has the server.)"""
import errno
import logging
import os
import sys
import threading
import time

from pyftpdlib.authorizers import DummyAuthorizer
from pyftpdlib.filesystems import AbstractedFS
from pyftpdlib.handlers import FTPHandler
from pyftpdlib.servers import FTPServer

from support.telnet import PROMPT, Telnet, start_console
from support.unit import Unit

AWAITS = "1"


class Trouble:
    """Comes in the middle of a partition file, once."""
    cause = None


class File:
    def __init__(self, file):
        self.file = file

    def __getattr__(self, name):
        return getattr(self.file, name)

    def write(self, data):
        if Trouble.cause and self.file.name.endswith(".PAR") and self.file.tell() > 1 << 20:
            cause, Trouble.cause = Trouble.cause, None
            cause()
        return self.file.write(data)


class Disk(AbstractedFS):
    def open(self, filename, mode):
        return File(super().open(filename, mode))


class Handler(FTPHandler):
    abstracted_fs = Disk


logging.disable()
unit = Unit(sys.argv[1])
root = unit.path("archive")
os.mkdir(root)
Handler.authorizer = DummyAuthorizer()
Handler.authorizer.add_user("karto", "secret", root, perm="elradfmwMT")


def start_server(port=0):
    started = FTPServer(("127.0.0.1", port), Handler)
    threading.Thread(target=started.serve_forever, args=(0.1,), daemon=True).start()
    return started


def disk_full():
    raise OSError(errno.ENOSPC, "full")


def waiting():
    """The events that still wait for their archive."""
    lines = unit.get("events.cgi?format=csv").decode().splitlines()
    return [line.split(", ")[2] for line in lines if line.split(", ")[-3] == AWAITS]


def archived():
    """The partition files on the server, by their names there."""
    found = {}
    for folder, _, names in os.walk(root):
        for name in names:
            if name.endswith(".PAR"):
                path = os.path.join(folder, name)
                with open(path, "rb") as file:
                    found[os.path.join(os.path.basename(folder), name)] = file.read()
    return found


def logs(kind):
    """Of events, where names are in capitals."""
    return [name for folder, _, names in os.walk(os.path.join(root, "DLOAD")) for name in names
            if os.path.basename(folder) == kind]


server = start_server()
port = server.address[1]
console = start_console(unit)
console.choose(ftp_server="127.0.0.1", ftp_srv_port=port, ftp_username="karto",
               ftp_password="secret", ftp_timed=0, ftp_addr_max_retry=0,
               # A folder that all units share, from where the way back leads to the events'.
               ftp_data_options=2, ftp_user_local_folder="/mdd0/logs", ftp_user_remote_folder="../.././logs",
               **{"alm_enable": 2, "alarm_mode[1]": 1})
for name, cause in [("Door", unit.cut_power), ("Gate", disk_full), ("Hall", server.close_all)]:
    time.sleep(1)  # something is recorded
    moment = int(time.time()) - 1
    unit.get(f"eventadd.cgi?archive=1&event_name={name}&start_time={moment}")
    Trouble.cause = cause
    console.type("archftp\r\n")
    unit.expect_soon(lambda: Trouble.cause is None, f"{name} isn't sent")
    if cause == unit.cut_power:
        unit.expect_soon(lambda: unit.process is None, "the unit is still there")
        console = start_console(unit)
    else:
        unit.wait_for("ftp FINISHED!!! Success = 0")
    unit.expect(waiting() == [name], f"{name} counts as archived, and isn't there")
    if cause == server.close_all:
        server = start_server(port)
    console.type("archftp\r\n")
    unit.expect_soon(lambda: waiting() == [], f"{name} isn't archived in the end")

logins = []
Handler.on_login = lambda handler, user: logins.append(user)
for name in ("Stairs", "Roof"):
    unit.get(f"eventadd.cgi?archive=1&event_name={name}&start_time={moment}")
    console.type("archftp\r\n")
    unit.expect_soon(lambda: waiting() == [], "an event whose pictures are there isn't archived")
    unit.expect(len(logins) == 1, f"{len(logins)} logins for a run, which servers may refuse")
    logins.clear()
    Handler.ftp_REST = lambda handler, _: handler.respond("502 It sends only whole files.")

files = archived()
unit.expect(len(files) == 3, f"on the server are {list(files)}")
for name, data in files.items():
    unit.expect(data == unit.get("mdd0/video/" + name), f"{name} has other bytes there")

# This server spells all names in its own way, as drives without long ones do.
Disk.ftpnorm = lambda disk, path: AbstractedFS.ftpnorm(disk, path).upper()
own_folder = os.path.join(root, "DLOAD/EVENTS", os.listdir(os.path.join(root, "dload/events"))[0].upper())
os.makedirs(own_folder)
with open(os.path.join(own_folder, "DOWNLOAD.INI"), "w") as wanted:
    wanted.write(f"[Listed]\nstart_time={moment}\nduration=1\n")
for name in ("First", "Second", "Third"):
    unit.get(f"eventadd.cgi?archive=1&event_name={name}&start_time={moment}")
console.type("archftp\r\n")
unit.expect_soon(lambda: waiting() == [], "three events of a second aren't archived")
unit.expect_soon(lambda: len(logs("AUTO")) == 3 and logs("USER") == ["LISTED.TXT"],
                 lambda: f"the events' logs are {logs('AUTO')} and {logs('USER')}")

# Units have files of the same name: each has its own in its own folder there.
console = Telnet(unit)
console.read_until(PROMPT)
console.run("mkdir /mdd0/reports")
console.run("copy /mdd0/logs/archive.txt /mdd0/reports/log.txt")
console.choose(ftp_data_options=10, ftp_user_local_folder="/mdd0/reports", ftp_user_remote_folder="reports")
console.run("archftp")
unit.expect_soon(lambda: os.path.exists(os.path.join(own_folder, "REPORTS/LOG.TXT")),
                 lambda: f"the unit's report isn't in its folder: {os.listdir(own_folder)}, {os.listdir(root)}", 40)
console.choose(ftp_data_options=0, ftp_password="wrong")
before = len(unit.text)
console.run("archftp")
unit.wait_for("the server refused the login", 40, after=before)
console.choose(ftp_password="secret")


# It can't reach the unit, and each try would take long.
def refuse(handler, *_):
    tries.append(handler)
    handler.respond("150 File status okay.")
    handler.respond("425 Can't open data connection.")


tries = []
Handler.ftp_PORT = lambda handler, _: handler.respond("200 Command okay.")
Handler.ftp_NLST = Handler.ftp_STOR = refuse
unit.get(f"eventadd.cgi?archive=1&event_name=Yard&start_time={moment}")
before = len(unit.text)
console.type("archftp\r\n")
unit.wait_for("ftp FINISHED!!! Success = 0", after=before)
unit.expect(len(tries) == 1 and waiting() == ["Yard"], f"{len(tries)} tries without a data connection")

with open(unit.path("contacts"), "w") as contacts:
    contacts.write("2")
unit.expect_soon(lambda: len(waiting()) == 2, "an alarm doesn't wait for its archive")


# Its pictures are protected, and what follows it isn't.
def protected():
    return [line.split(", ")[5] != "0" for line in unit.get("vparts.cgi?format=csv").decode().splitlines() if line]


begin = len(unit.text)
with open(unit.path("contacts"), "w") as contacts:
    contacts.write("")
unit.wait_for("(Zone 2) clear", after=begin)
console = Telnet(unit)
console.read_until(PROMPT)
console.choose(**{"alarm_mode[1]": 64, "alm_seq_duration[1]": 1})
for state in ("2", ""):
    begin = len(unit.text)
    with open(unit.path("contacts"), "w") as contacts:
        contacts.write(state)
    unit.wait_for("update_alarm_protection", after=begin)
unit.expect(protected()[-1], "an alarm's pictures aren't protected")
time.sleep(3)
known = len(protected())
console.run("skipwritefile")
unit.expect_soon(lambda: len(protected()) > known, "recording doesn't move on")
unit.expect(not protected()[-1], "what follows an alarm is protected, too")

#!/usr/bin/env python3
"""Who gets through which door: every function, file and port of the unit, asked for by somebody
without a login, a guest who may see camera 1, an operator with two cameras and one with all."""
import base64
import hashlib
import itertools
import os
import re
import socket
import struct
import sys

from support.card import write_files
from support.unit import SMALL_MACHINE, Unit

REALMS = """[Viewers]
auth_type = 1
connection_type = 2
object = display_pic.cgi
object = index.html
guest = secret
limited = secret
operator = secret
[Operators]
auth_type = 2
connection_type = 2
object = root
limited = secret
operator = secret
"""
CAMERAS = {"guest": {1}, "limited": {1, 3}, "operator": {1, 2, 3, 4}}
GUESTS_FUNCTIONS = {"display_pic.cgi", "display_pic.asf"}  # by the first realm

# In some of these the function is called and in some not, but never without its login.
FUNCTION_SPELLINGS = [
    "{}", "zr_{}", "{}?", "{}%3f", "{}.", "/{}", "./{}", "x/{}", "index.html/{}", "display_pic.cgi/{}",
    "sqlite.cgi/{}", "etc/..%5c{}", "%2e%2e/{}", "mdd0/{}", "{}?x=display_pic.cgi", "{}?index.html",
]
FILES = {  # who gets them
    "index.html": {"guest", "limited", "operator"},
    "logs": {"limited", "operator"},
    "logs/startup.txt": {"limited", "operator"},
    "frm_data/doors.frm": {"limited", "operator"},
    "x.var?language": {"limited", "operator"},
    "x.frm?language": {"limited", "operator"},
    "video/DIR00000/VID00000.PAR": {"operator"},  # the pictures of all cameras
    "text/text1.dat": {"operator"},  # the tills of all cameras
    "etc/secwebuser.ini": set(),
    "etc/user.db": set(),
    "etc": set(),
    "frm_data/master.sfm": set(),
}
FILE_SPELLINGS = [
    "{}", "mdd0/{}", "/{}", "./{}", "x/../{}", "%2e%2e/{}", "x%5c..%5c{}", "MDD0:/{}", "mdd0./{}",
]
PORTS = {  # what a stranger hears on each; whoever opens another one decides that here
    21: b"220 ",
    22: b"Protocol mismatch.",
    23: b"Username: ",
    80: b"501",
    90: None,  # the monitor, for this machine only
    443: b"",
    554: b"",
    5201: b"\r\n",  # the log, as peers expect it
    5202: b"",  # changes of settings, too
    50000: b"",  # pictures for another unit, which has to ask first
    50002: b"",  # there
}


def digest(text):
    return hashlib.md5(text.encode()).hexdigest()


def login(challenge, user, path):
    """What a browser answers."""
    if "Basic " in challenge:
        return "Basic " + base64.b64encode(f"{user}:secret".encode()).decode()
    realm, nonce = (re.search(f'{name}="([^"]*)', challenge)[1] for name in ("realm", "nonce"))
    key = digest(f"{user}:{realm}:secret")
    response = digest(f"{key}:{nonce}:{digest('GET:/' + path)}")
    return f'Digest username="{user}", nonce="{nonce}", uri="/{path}", response="{response}"'


def connect(port):
    """Not from the machine itself, which counts as the unit's own screen."""
    client = socket.socket()
    client.settimeout(15)
    client.bind(("127.0.0.2", 0))
    client.connect(("127.0.0.1", unit.offset + port))
    return client


def ask(path, user, authorization="", whole=False):
    """The answer's status and its beginning."""
    with connect(80) as web:
        line = f"Authorization: {authorization}\r\n" if authorization else ""
        web.sendall(f"GET /{path} HTTP/1.0\r\n{line}\r\n".encode())
        answer = ""
        while "\r\n\r\n" not in answer and (data := web.recv(65536)):
            answer += data.decode("latin-1")
        if answer.startswith("HTTP/1.0 401") and user and not authorization:
            return ask(path, user, login(answer, user, path), whole)
        if path.startswith("useradmin.cgi"):
            answer += web.recv(65536).decode("latin-1")
        while whole and (data := web.recv(65536)):
            answer += data.decode("latin-1")
        return answer[9:12], answer


faults = []
marks = itertools.count(1000)


def expect(path, user, is_open):
    status, _ = ask(path, user)
    if (status not in ("401", "403")) != is_open:
        faults.append(f"{user or 'a stranger'} asks for /{path}: {status}")


def cameras_told(path, user):
    """Of which cameras a function heard."""
    mark = f"id={next(marks)}&seq="
    ask(f"{path}?{mark}F", user)
    begin = unit.wait_for(f"updated parameter list ?{mark}")
    end = unit.wait_for("&cam=0", after=begin)
    mask = int(unit.text[begin:end].removesuffix("&cam=0"), 16)
    return {camera for camera in range(1, 65) if mask >> (camera - 1) & 1}


unit = Unit(sys.argv[1], SMALL_MACHINE)
unit.start()
unit.wait_for("system up")
unit.cut_power()
users = "[Telnet]\ninstaller = secret\n"
write_files(unit, {"etc/secwebuser.ini": REALMS, "etc/USERS.INI": users, "frm_data/doors.frm": "x"})
unit.start()
unit.wait_for("system up")

for user, cameras in CAMERAS.items():
    for realm in ["Viewers"] if user == "guest" else ["Viewers", "Operators"]:
        seen = ",".join(map(str, cameras))
        rights = f"realm={realm}&user={user}&livecamrange={seen}&replaycamrange={seen}"
        _, done = ask(f"useradmin.cgi?{rights}&format=csv", "operator")
        unit.expect(done.endswith("OK"), f"{user} gets no cameras: {done}")

functions = re.findall(r"CGI function <(.*)> shows (\w+) cameras", unit.text)
unit.expect(len(functions) > 10, f"the unit tells only of {functions}")
for name, shows in functions:
    is_guests = name in GUESTS_FUNCTIONS
    for spelling in FUNCTION_SPELLINGS:
        expect(spelling.format(name), None, False)
        if not is_guests:
            expect(spelling.format(name), "guest", False)
    for user in CAMERAS:
        if user == "guest" and not is_guests:
            continue
        expect(name, user, True)
        if shows != "no" and (told := cameras_told(name, user)) != CAMERAS[user]:
            faults.append(f"{name} shows cameras {told} to {user}")

# Masks are drawn only on cameras that one may see.
for camera in range(1, 5):
    status, _ = ask(f"priv_mask.cgi?cam={camera}&delete=1", "limited")
    if (status != "403") != (camera in CAMERAS["limited"]):
        faults.append(f"limited changes the mask of camera {camera}: {status}")

# Archives hold what was recorded: of some cameras, or whole files with all of them.
for cameras, is_open in [(0, False), (2, False), (5, True)]:
    status, _ = ask(f"manual_archive.cgi?request=archive&ranges=1-2-{cameras:#x}-0x0", "limited")
    if (status != "403") != is_open:
        faults.append(f"limited archives the cameras {cameras:#x}: {status}")

# Players have to log in like browsers, and see the same cameras.
for user in [None, *CAMERAS]:
    for camera in range(1, 5):
        page = f"rtsp://127.0.0.1/VideoInput/{camera}/"
        with connect(554) as player:
            answer = authorization = ""
            for number in (1, 2):
                player.sendall(f"DESCRIBE {page} RTSP/1.0\r\nCSeq: {number}\r\n{authorization}\r\n".encode())
                answer = player.recv(65536).decode()
                if user is None or " 401 " not in answer:
                    break
                authorization = f"Authorization: {login(answer, user, 'x')}\r\n"
        if (" 200 " in answer) != (user is not None and camera in CAMERAS[user]):
            faults.append(f"{user or 'a stranger'} asks for {page}: {answer[:40]!r}")

for name, allowed in FILES.items():
    for spelling in FILE_SPELLINGS:
        for user in [None, *CAMERAS]:
            expect(spelling.format(name), user, user in allowed)

process = f"/proc/{unit.process.pid}"
sockets = set()
for file in os.listdir(f"{process}/fd"):
    try:
        sockets.add(os.readlink(f"{process}/fd/{file}"))
    except FileNotFoundError:
        pass  # closed meanwhile; who listens stays
with open(f"{process}/net/tcp") as table:
    rows = [line.split() for line in table.readlines()[1:]]
listening = {int(row[1].split(":")[1], 16) - unit.offset for row in rows
             if row[3] == "0A" and f"socket:[{row[9]}]" in sockets}
ports = {port for port in PORTS if port + unit.offset < 65536}
if listening != ports:
    faults.append(f"it listens on ports {sorted(listening)}")
for port, expected in PORTS.items():
    if expected is None or port not in ports:
        continue
    with connect(port) as stranger:
        stranger.settimeout(2 if expected else 0.5)
        stranger.sendall(b"\r\n")
        heard = b""
        try:
            while (not expected or expected not in heard) and (data := stranger.recv(65536)):
                heard += data
        except (TimeoutError, ConnectionResetError):  # it may hang up on him before it has read what he says
            pass
        if expected not in heard or (heard and not expected):
            faults.append(f"port {port} tells a stranger {heard[:300]}")

# Another unit can't log in: it has to be the one that is set, or it learns nothing of the cameras.
if 50002 in ports:
    with connect(50002) as stranger:
        stranger.sendall(struct.pack("<4I", 2, 12, 0xFAB1, 1) + b"\2KRTO!\0\0")
        heard = b""
        while data := stranger.recv(1024):
            heard += data
        if heard != bytes(512):
            faults.append(f"another unit is told {heard}")

# What tills sent belongs to the pictures of their cameras.
for camera in range(4):
    ask(f"tills.frm?ti_input_port_type[{camera}]=2&ti_input_port[{camera}]={9101 + camera}"
        f"&ti_alarm_trigger[{camera}]=2&ti_actions[{camera}]=1", "operator")
for camera in range(1, 5):
    with unit.connect(9100 + camera) as till:
        till.sendall(f"TILL {camera}\n".encode())
for page in ("display_text.cgi", "events.cgi"):
    unit.expect_soon(lambda: all(f"TILL {camera}" in ask(page, "operator", whole=True)[1] for camera in range(1, 5)),
                     f"{page} lacks tills")
for user in ("limited", "operator"):
    for page in ("display_text.cgi", "events.cgi"):
        told = {int(camera) for camera in re.findall(r"TILL (\d)", ask(page, user, whole=True)[1])}
        if told != CAMERAS[user]:
            faults.append(f"{user} gets the tills of cameras {told} by {page}")

unit.expect(not faults, "\n  " + "\n  ".join(faults))

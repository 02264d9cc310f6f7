#!/usr/bin/env python3
"""Players of RTSP: who may watch which camera, pauses, and what careless or hostile ones do."""
import hashlib
import re
import socket
import subprocess
import sys
import time

from support.card import write_files
from support.unit import SMALL_MACHINE, Unit

unit = Unit(sys.argv[1], SMALL_MACHINE + """[board]
cameras = 2
[cameras]
camera1 = scene
camera2 = scene
""")


def md5(text):
    return hashlib.md5(text.encode()).hexdigest()


class Player:
    """Asks by TCP and receives by UDP."""

    def __init__(self, password=None):
        self.password, self.challenge, self.session = password, None, ""
        self.line = unit.connect(554)
        self.port = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
        self.port.bind(("127.0.0.1", 0))
        self.port.settimeout(0.2)

    def answer(self):
        text = b""
        while b"\r\n\r\n" not in text:
            part = self.line.recv(4096)
            unit.expect(part, f"the unit hangs up after {text}")
            text += part
        head, _, body = text.partition(b"\r\n\r\n")
        length = re.search(rb"Content-length: (\d+)", head)
        while length and len(body) < int(length[1]):
            body += self.line.recv(4096)
        return head.decode()

    def ask(self, method, camera=1, fields="", body=""):
        url = f"rtsp://unit/VideoInput/{camera}/"
        if self.challenge:
            secret = md5(f"guest:Viewers:{self.password}")
            response = md5(f"{secret}:{self.challenge}:{md5(f'{method}:{url}')}")
            fields += (f'Authorization: Digest username="guest", realm="Viewers", nonce="{self.challenge}", '
                       f'uri="{url}", response="{response}"\r\n')
        if self.session:
            fields += f"Session: {self.session}\r\n"
        self.line.sendall(f"{method} {url} RTSP/1.0\r\nCSeq: 7\r\n{fields}\r\n{body}".encode())
        head = self.answer()
        nonce = re.search('nonce="(.*?)"', head)
        if " 401 " in head and self.password and not self.challenge and nonce:
            self.challenge = nonce[1]
            return self.ask(method, camera, fields, body)
        return head

    def expect(self, status, method, *rest, **more):
        head = self.ask(method, *rest, **more)
        unit.expect(head.startswith(f"RTSP/1.0 {status} "), f"{method} {rest} gives {head}, not {status}")
        return head

    def set_up(self):
        port = self.port.getsockname()[1]
        head = self.expect(200, "SETUP", fields="Transport: RTP/AVP/TCP;interleaved=0-1,"
                                                f"RTP/AVP;unicast;client_port={port}-{port + 1}\r\n")
        self.session = re.search("Session: (.*)", head)[1].strip()

    def receives(self):
        """Whether anything comes after what has come already."""
        self.port.setblocking(False)
        try:
            while self.port.recv(2000):
                pass
        except BlockingIOError:
            self.port.settimeout(1)
        try:
            return len(self.port.recv(2000)) > 12
        except TimeoutError:
            return False


unit.start()
unit.wait_for("system up")

# ---------------------------------------------------------------- everybody may watch

player = Player()
player.set_up()
player.expect(200, "PLAY")
unit.expect_soon(player.receives, "nothing comes after PLAY")
for pause in 0, 0.01, 0.3:
    player.expect(200, "PAUSE")
    time.sleep(pause)
    player.expect(200, "PLAY")
unit.expect(player.receives(), "nothing comes after a pause")
player.expect(200, "PAUSE")
unit.expect_soon(lambda: not player.receives(), "a pause stops nothing")
player.expect(200, "GET_PARAMETER", fields="Content-Length: 10\r\n", body="position\r\n")
player.expect(200, "PLAY")

# Somebody who asks for sessions in a loop takes none from those who watch, nor the places of others.
careless = Player()
for _ in range(300):
    careless.session = ""
    careless.set_up()
careless.expect(200, "PLAY")
unit.expect_soon(careless.receives, "a late player gets nothing")
unit.expect(player.receives(), "a flood of sessions ends one that plays")
careless.expect(200, "TEARDOWN")
careless.expect(454, "PLAY")
careless.expect(404, "RECORD")
careless.expect(404, "DESCRIBE", 3)
player.expect(200, "TEARDOWN")

# ---------------------------------------------------------------- only who has an account

unit.cut_power()
write_files(unit, {"etc/secwebuser.ini": """[Viewers]
auth_type = 2
connection_type = 2
object = display_pic.cgi
guest = secret
"""})
unit.start()
unit.wait_for("system up")


def administer(change):
    unit.get(f"useradmin.cgi?realm=Viewers&user=guest&{change}")


administer("livecamrange=1")
Player().expect(401, "DESCRIBE")
Player("wrong").expect(401, "SETUP")
player = Player("secret")
player.expect(404, "DESCRIBE", 2)
player.set_up()
player.expect(200, "PLAY")
unit.expect_soon(player.receives, "nothing comes after a login")
found = subprocess.run(
    ["ffprobe", "-v", "error", "-show_entries", "stream=codec_name", "-of", "csv=p=0",
     f"rtsp://guest:secret@127.0.0.1:{unit.offset + 554}/VideoInput/1/"], capture_output=True, text=True)
unit.expect(found.stdout.strip() == "h264", f"ffprobe can't log in: {found}")
administer("livecamrange=2")
unit.expect_soon(lambda: not player.receives(), "he watches on without the right to")

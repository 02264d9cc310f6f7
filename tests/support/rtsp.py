"""A player of RTSP, which logs in as the user "guest" of the realm "Viewers"."""
import hashlib
import re
import socket
import time


def md5(text):
    return hashlib.md5(text.encode()).hexdigest()


class Player:
    """Asks by TCP and receives by UDP."""

    def __init__(self, unit, password=None):
        self.unit, self.password = unit, password
        self.challenge, self.session = None, ""
        self.last_word = 0
        self.line = unit.connect(554)
        self.port = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
        self.port.bind(("127.0.0.1", 0))
        self.port.settimeout(0.2)

    def answer(self):
        text = b""
        while b"\r\n\r\n" not in text:
            part = self.line.recv(4096)
            self.unit.expect(part, f"the unit hangs up after {text}")
            text += part
        head, _, body = text.partition(b"\r\n\r\n")
        length = re.search(rb"Content-length: (\d+)", head)
        while length and len(body) < int(length[1]):
            body += self.line.recv(4096)
        return head.decode()

    def ask(self, method, camera=1, fields="", body=""):
        self.last_word = time.monotonic()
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
        self.unit.expect(head.startswith(f"RTSP/1.0 {status} "), f"{method} {rest} gives {head}, not {status}")
        return head

    def set_up(self):
        port = self.port.getsockname()[1]
        head = self.expect(200, "SETUP", fields="Transport: RTP/AVP/TCP;interleaved=0-1,"
                                                f"RTP/AVP;unicast;client_port={port}-{port + 1}\r\n")
        self.session = re.search("Session: (.*)", head)[1].strip()

    def receives(self):
        """Whether anything comes after what has come already. Now and then it tells that it is there."""
        if time.monotonic() - self.last_word > 20:
            self.ask("OPTIONS")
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

"""Cameras with a web server, as they are sold: what comes at "video.mjpg" follows `how`."""
import base64
import hashlib
import itertools
import re
import subprocess
import threading
import time

from support.netcam import NetworkCamera


def picture(colour, size="352x288"):
    return subprocess.run(
        ["ffmpeg", "-v", "error", "-f", "lavfi", "-i", f"color=0x{colour:06x}:s={size}", "-frames:v", "1",
         "-f", "mjpeg", "-"], capture_output=True, check=True).stdout


class Camera(NetworkCamera):
    """How: "lengths" or "bare" parts, "single" pictures; "silent", "endless", "headers" or "huge" for those
    that never give one. Where `login` is "Basic" or "Digest", only viewer:secret gets any."""

    def __init__(self, colour, how="lengths", login=None):
        self.picture, self.how, self.login = picture(colour), how, login
        self.plug()

    def plug(self):
        self.asked = 0
        super().plug()

    def talk(self, peer):
        request = peer.recv(4096).decode()
        self.asked += 1
        if self.is_welcome(request):
            for block in getattr(self, self.how)():
                peer.sendall(block)
        else:
            challenge = f'{self.login} realm="camera", nonce="7", qop="auth"'
            peer.sendall(f"HTTP/1.0 401 Unauthorized\r\nWWW-Authenticate: {challenge}\r\n\r\n".encode())

    def is_welcome(self, request):
        if self.login == "Basic":
            return "Basic " + base64.b64encode(b"viewer:secret").decode() in request
        if self.login != "Digest":
            return True
        said = dict(re.findall(r'(\w+)="?([^",\r]+)', request))

        def digest(text):
            return hashlib.md5(text.encode()).hexdigest()
        proof = ":".join([digest("viewer:camera:secret"), "7", said.get("nc", ""), said.get("cnonce", ""), "auth",
                          digest("GET:" + said.get("uri", ""))])
        return said.get("response") == digest(proof)

    def parts(self, header):
        yield b"HTTP/1.0 200 OK\r\nContent-Type: multipart/x-mixed-replace; boundary=--part\r\n\r\n"
        while True:
            yield b"--part\r\nContent-Type: image/jpeg\r\n" + header + b"\r\n" + self.picture + b"\r\n"
            time.sleep(0.04)

    def lengths(self):
        return self.parts(b"Content-Length: %d\r\n" % len(self.picture))

    def bare(self):
        return self.parts(b"")

    def single(self):
        yield b"HTTP/1.0 200 OK\r\nContent-Type: image/jpeg\r\n\r\n" + self.picture

    def silent(self):
        time.sleep(1000)
        yield b""

    def endless(self):
        yield b"HTTP/1.0 200 OK\r\nContent-Type: multipart/x-mixed-replace; boundary=part\r\n\r\n--part\r\n\r\n"
        yield from itertools.repeat(b"x" * 65536)

    def headers(self):
        yield b"HTTP/1.0 200 OK\r\n"
        yield from itertools.repeat(b"X-Filler: y\r\n" * 5000)

    def huge(self):
        yield (b"HTTP/1.0 200 OK\r\nContent-Type: multipart/x-mixed-replace; boundary=part\r\n\r\n"
               b"--part\r\nContent-Length: 99999999999999\r\n\r\n")
        yield from itertools.repeat(b"\xff\xd8" * 32768)


class TunnelCamera(Camera):
    """One that hears commands behind a POST, answers them behind a GET, and sends its pictures in fragments
    behind another. Only one unit may be connected."""

    def talk(self, peer):
        request = peer.recv(4096).decode()
        if not self.is_welcome(request):
            peer.sendall(b"HTTP/1.0 401 Unauthorized\r\n\r\n")
        elif request.startswith("GET /cgi-bin/control.cgi"):
            self.control = peer
            peer.sendall(b"HTTP/1.0 200 OK\r\n\r\nSID : 17\r\n")
            return "goes on"
        elif request.startswith("POST /cgi-bin/control.cgi"):
            self.hear_commands(peer)
        elif "SID=17 " in request:
            self.started = threading.Event()
            peer.sendall(b"HTTP/1.0 200 OK\r\n\r\nMEDIA_CH_ACK VCM/1.0\r\nSession: 5\r\n\r\n")
            self.started.wait(10)
            self.send_fragments(peer)
        return None

    def hear_commands(self, peer):
        self.control.sendall(b"OPEN VCM/1.0\r\n")
        while command := peer.recv(4096):
            if command.startswith(b"SETUP "):
                self.control.sendall(b"SETUP_SYN_ACK VCM/1.0\r\n")
            elif command.startswith(b"START_STREAM ") and b"Session: 5\r\n" in command:
                self.control.sendall(b"START_STREAM_ACK VCM/1.0\r\n")
                self.started.set()

    def send_fragments(self, peer):
        while True:
            text = b"CAMERA'S OWN" + self.picture
            for piece in text[:700], text[700:]:
                peer.sendall(len(piece).to_bytes(2, "big") + piece)
            time.sleep(0.1)

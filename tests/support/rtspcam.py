"""A camera that speaks RTSP, in one colour. Its parameter sets stand in its description alone."""
import base64
import hashlib
import itertools
import os
import re
import socket
import struct
import subprocess
import threading
import time

from support.netcam import NetworkCamera


def coded(colour):
    """The units of H.264 pictures, a list each."""
    stream = subprocess.run(
        ["ffmpeg", "-v", "error", "-f", "lavfi", "-i", f"color=0x{colour:06x}:s=640x480:r=25", "-frames:v", "10",
         "-c:v", "libx264", "-preset", "ultrafast", "-tune", "zerolatency", "-x264-params", "slices=2", "-qp", "10",
         "-f", "h264", "-"], capture_output=True, check=True).stdout
    units = [unit for unit in re.split(b"\0?\0\0\1", stream) if unit]
    pictures = []
    for unit in units:
        if unit[0] & 0x1F in (1, 5):
            if unit[1] & 0x80:  # the first slice
                pictures.append([])
            pictures[-1].append(unit)
    return [unit for unit in units if unit[0] & 0x1F in (7, 8)][:2], pictures


class Camera(NetworkCamera):
    """How: "honest", or "silent", "headers", "huge", "rubbish" and "strangers" for those that never give a picture.
    With a `login` only viewer:s/cret gets any."""

    def __init__(self, colour, how="honest", login=None):
        self.parameters, self.pictures = coded(colour)
        self.how, self.login = how, login
        self.plays = False  # until it is to `leave`, which it does with a word
        self.plug()

    def talk(self, peer):
        text, way = b"", None
        while part := peer.recv(4096):
            text += part
            while b"\r\n\r\n" in text:
                request, _, text = text.partition(b"\r\n\r\n")
                way = self.answer(peer, request.decode(), way)

    def answer(self, peer, request, way):
        method = request.split()[0]
        head, body = f"RTSP/1.0 200 OK\r\nCSeq: {re.search('CSeq: *([0-9]+)', request)[1]}\r\n", ""
        if self.how == "silent":
            time.sleep(1000)
        if self.how == "headers":
            for _ in itertools.repeat(None):
                peer.sendall((head + "X-Filler: y\r\n" * 5000).encode())
        if not self.is_welcome(request):
            head = head.replace("200 OK", "401 Unauthorized") + 'WWW-Authenticate: Digest realm="c", nonce="7"\r\n'
        elif method == "DESCRIBE":
            sets = ",".join(base64.b64encode(unit).decode() for unit in self.parameters)
            body = ("v=0\r\ns=x\r\nm=video 0 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\n"
                    f"a=fmtp:96 packetization-mode=1;sprop-parameter-sets={sets}\r\na=control:track1\r\n")
            if self.how == "huge":
                body = "a=x\r\n" * 5_000_000
            head += f"Content-Type: application/sdp\r\nContent-Length: {len(body)}\r\n"
        elif method == "SETUP":
            way = re.search("Transport: *(.*)\r", request + "\r")[1]
            head += f"Session: 1;timeout=10\r\nTransport: {way}\r\n"
        peer.sendall((head + "\r\n" + body).encode())
        if method == "PLAY":
            ports = re.search("client_port=([0-9]+)", way)
            threading.Thread(target=self.play, args=(peer, ports and int(ports[1])), daemon=True).start()
        return way

    def is_welcome(self, request):
        if not self.login or request.startswith("OPTIONS"):
            return True
        said = dict(re.findall(r'(\w+)="?([^",\r]+)', request))

        def digest(text):
            return hashlib.md5(text.encode()).hexdigest()
        proof = f"{digest('viewer:c:s/cret')}:7:{digest(request.split()[0] + ':' + said.get('uri', ''))}"
        return said.get("response") == digest(proof)

    def play(self, peer, port):
        sender = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
        sequence = 65500
        self.plays = True
        try:
            for number, picture in enumerate(itertools.cycle(self.pictures)):
                if not self.plays:
                    return sender.sendto(struct.pack(">BBHIBBHI", 0x80, 201, 1, 9, 0x81, 203, 1, 9),
                                         ("127.0.0.1", port + 1))
                for packet in self.packets(picture):
                    mark = 0x80 if packet[0] else 0
                    sequence = (sequence + 1) & 0xFFFF
                    data = struct.pack(">BBHII", 0x80, mark | 96, sequence, number * 3600 & 0xFFFFFFFF, 9) + packet[1]
                    if self.how == "rubbish":
                        data = os.urandom(200)
                    if self.how == "strangers":
                        data = data[:8] + os.urandom(4) + os.urandom(len(data))
                    if port:
                        sender.sendto(data, ("127.0.0.1", port))
                    else:
                        length = 0xFFFF if self.how == "strangers" else len(data)
                        peer.sendall((b"" if self.how == "rubbish" else struct.pack(">cBH", b"$", 0, length)) + data)
                if peer.fileno() < 0:
                    return
                time.sleep(0.04)
        except OSError:
            pass

    def leave(self):
        self.plays = False

    @staticmethod
    def packets(picture):
        """Whether it is the last one, and what it holds."""
        for unit in picture:
            is_last = unit is picture[-1]
            if len(unit) < 1000:
                yield is_last, unit
                continue
            parts = [unit[at:at + 1000] for at in range(1, len(unit), 1000)]
            for n, part in enumerate(parts):
                flags = (0x80 if n == 0 else 0) | (0x40 if n == len(parts) - 1 else 0)
                yield is_last and n == len(parts) - 1, bytes([unit[0] & 0xE0 | 28, flags | unit[0] & 0x1F]) + part

"""Who is in the site's network: a depot for files, a centre for reports, a mail server and a clock. All but the clock
have one address, to which the way can be cut."""
import logging
import os
import random
import re
import socket
import struct
import threading
import time

from pyftpdlib.authorizers import DummyAuthorizer
from pyftpdlib.handlers import FTPHandler
from pyftpdlib.servers import FTPServer

ADDRESS = "127.0.0.5"
FTP, CENTRE, MAIL = 2121, 9890, 2525
SINCE_1900 = 2208988800


class Peers:
    def __init__(self, folder, time_port):
        self.reports = []  # (name of the zone, the unit's time)
        self.mails = []
        self.clock_ahead = 0
        logging.disable()
        os.mkdir(folder)
        FTPHandler.authorizer = DummyAuthorizer()
        FTPHandler.authorizer.add_user("karto", "secret", folder, perm="elradfmwMT")
        start(FTPServer((ADDRESS, FTP), FTPHandler).serve_forever, 0.1)
        start(listen, CENTRE, self.take_report)
        start(listen, MAIL, self.take_mail)
        start(self.tell_time, time_port)

    def take_report(self, peer):
        text = b""
        while data := peer.recv(4096):
            text += data
        self.reports += [(name.decode(), int(when)) for name, when in
                         re.findall(rb"Alarm initiated : (.*?)\r.*?Rec-Julian: (\d+)", text, re.DOTALL)]

    def take_mail(self, peer):
        lines = peer.makefile("rb")
        peer.sendall(b"220 here\r\n")
        for line in lines:
            if line[:4].upper() == b"DATA":
                peer.sendall(b"354 go\r\n")
                self.mails.append(b"".join(iter(lambda: next(lines), b".\r\n")))
            peer.sendall(b"221 bye\r\n" if line[:4].upper() == b"QUIT" else b"250 OK\r\n")

    def tell_time(self, port):
        server = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
        server.bind(("127.0.0.1", port))
        while True:
            asked, client = server.recvfrom(500)
            now = time.time() + self.clock_ahead + SINCE_1900
            stamp = struct.pack(">II", int(now), int(now % 1 * 2**32))
            server.sendto(bytes([0x24, 2, 6, 0xEC]) + bytes(8) + b"LOCL" + stamp + asked[40:48] + stamp + stamp, client)


def good_line(_):
    return True


def bad_line(_):
    time.sleep(0.005)
    return random.random() > 0.05


def start(call, *arguments):
    threading.Thread(target=call, args=arguments, daemon=True).start()


def listen(port, answer):
    def talk(peer):
        with peer:
            try:
                answer(peer)
            except (OSError, RuntimeError):
                pass  # cut off: what hasn't come whole doesn't count

    server = socket.create_server((ADDRESS, port))
    while True:
        start(talk, server.accept()[0])

#!/usr/bin/env python3
"""A GPS receiver that is driven round the block, at the present time.

    gps.py 5005         sends to this UDP port of the machine
    gps.py unit/com1    sends on a serial line
"""
import math
import socket
import sys
import threading
import time

CENTRE = 51.5033, -0.1196
SIDE = 200.0  # metres
SPEED = 10.0  # metres a second


def sentence(text):
    total = 0
    for byte in text.encode():
        total ^= byte
    return f"${text}*{total:02X}\r\n"


def place(moment):
    """Latitude, longitude and course."""
    along = moment * SPEED % (4 * SIDE)
    edge, way = int(along // SIDE), along % SIDE
    east, north = [(way, 0), (SIDE, way), (SIDE - way, SIDE), (0, SIDE - way)][edge]
    latitude = CENTRE[0] + north / 111_320
    return latitude, CENTRE[1] + east / 111_320 / math.cos(math.radians(CENTRE[0])), (90, 0, 270, 180)[edge]


def angle(value, letters, width):
    degrees, minutes = divmod(abs(value) * 60, 60)
    return f"{int(degrees):0{width}}{minutes:07.4f},{letters[value < 0]}"


def sentences(moment, talker="GP", status="A"):
    """What a receiver says each time: speed and course, then the position."""
    latitude, longitude, course = place(moment)
    now = time.gmtime(moment)
    knots, kph = SPEED * 3.6 / 1.852, SPEED * 3.6
    return sentence(f"{talker}VTG,{course:05.1f},T,,M,{knots:05.1f},N,{kph:05.1f},K,A") + sentence(
        f"{talker}RMC,{time.strftime('%H%M%S', now)}.{int(moment % 1 * 100):02},{status},"
        f"{angle(latitude, 'NS', 2)},{angle(longitude, 'EW', 3)},{knots:05.1f},{course:05.1f},"
        f"{time.strftime('%d%m%y', now)},,,A")


def line_to(target, sender="127.0.0.1"):
    """Sends to a UDP port of this machine, or on the serial line of that path."""
    if not str(target).isdigit():
        return open(target, "wb", buffering=0).write
    line = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    line.bind((sender, 0))
    line.connect(("127.0.0.1", int(target)))

    def send(data):
        try:
            line.send(data)
        except ConnectionRefusedError:
            pass  # nobody listens yet
    return send


class Receiver:
    """Sends in the background until it is switched off; its clock may be some seconds ahead."""

    def __init__(self, send, pause=1.0, ahead=0, change=lambda text: text, **options):
        self.is_on = True
        self.thread = threading.Thread(target=self.run, args=(send, pause, ahead, change, options), daemon=True)
        self.thread.start()

    def run(self, send, pause, ahead, change, options):
        while self.is_on:
            time.sleep(pause - time.time() % pause)
            send(change(sentences(time.time() + ahead, **options)).encode("latin-1"))

    def switch_off(self):
        self.is_on = False
        self.thread.join()


def main():
    def show(text):
        print(text, end="", flush=True)
        return text
    Receiver(line_to(sys.argv[1]), change=show).thread.join()


if __name__ == "__main__":
    main()

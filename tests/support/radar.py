"""A traffic radar on a serial line of a unit. By hand it measures the speeds that are typed:

    python3 tests/support/radar.py unit/com1
"""
import os
import sys
import threading

FRONT_ANTENNA = 0x04


class Radar:
    def __init__(self, place):
        self.speed = 0
        self.line = os.open(place, os.O_RDWR | os.O_NOCTTY)
        self.is_pulled = threading.Event()
        threading.Thread(target=self.serve, daemon=True).start()

    def serve(self):
        while not self.is_pulled.wait(0.2):
            os.write(self.line, bytes([2, FRONT_ANTENNA, 0, self.speed, 0, self.speed, 3]))

    def pull(self):
        self.is_pulled.set()


if __name__ == "__main__":
    radar = Radar(sys.argv[1])
    for typed in sys.stdin:
        radar.speed = int(typed)
    threading.Event().wait()

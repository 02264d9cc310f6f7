#!/usr/bin/env python3
"""What a monitor costs while nobody looks at it, against one that somebody looks at."""
import os
import sys
import threading
import time

sys.path.insert(0, os.path.join(os.path.dirname(__file__), ".."))
from support.bench import at_most, processor_share
from support.unit import Unit

SECONDS = 20

unit = Unit(sys.argv[1])
unit.start()
unit.wait_for("system up")
time.sleep(5)


def look():
    with unit.connect(90) as monitor:
        monitor.sendall(b"GET / HTTP/1.0\r\n\r\n")
        while monitor.recv(1 << 20):
            pass


unwatched = processor_share(unit, SECONDS)
threading.Thread(target=look, daemon=True).start()
watched = processor_share(unit, SECONDS)
print(f"a unit takes {unwatched:.1%} of a core, {watched:.1%} with somebody at its monitor")
at_most("monitor_unwatched_against_watched", unwatched / watched, 0.5)

#!/usr/bin/env python3
"""What a BASIC program that waits for twenty contacts costs an idle unit."""
import os
import sys
import time

sys.path.insert(0, os.path.join(os.path.dirname(__file__), ".."))
from support.bench import at_most, processor_share
from support.telnet import start_console
from support.unit import Unit

plain, waiting = Unit(sys.argv[1]), Unit(sys.argv[1])
start_console(plain)
console = start_console(waiting)
console.type("zudadu\r\n")
for n in range(1, 21):
    console.type(f"{n} EVENT 1000,{96 + n // 17},{(n - 1) % 16 + 1},0\r\n")
console.type("30 SLEEP 60: GOTO 30\r\n1000 PRINT 1\r\nRUN\r\n")
console.read_until(b"}}")
time.sleep(5)
# Two units differ by more than that from one moment to the next: so only its own task counts.
rounds = [(processor_share(waiting, 5, "ZUDADU") - processor_share(plain, 5, "ZUDADU"),
           processor_share(plain, 5)) for _ in range(3)]
at_most("idle_with_basic", 1 + sum(a for a, _ in rounds) / sum(b for _, b in rounds), 1.05)

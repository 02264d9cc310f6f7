#!/usr/bin/env python3
"""How long somebody at a telnet client waits."""
import os
import sys
import time

sys.path.insert(0, os.path.join(os.path.dirname(__file__), ".."))
from support.bench import at_most
from support.telnet import PROMPT, Telnet
from support.unit import Unit

unit = Unit(sys.argv[1])
unit.start()
unit.wait_for("system up")
unit.wait_for("DAEMON: Creating server daemon socket on port %d" % (23 + unit.offset))
time.sleep(1)


def report(name, seconds, reach):
    at_most(name, min(seconds) * 1000, reach)


def timed(work):
    begin = time.monotonic()
    work()
    return time.monotonic() - begin


report("telnet_prompt_ms", [timed(lambda: Telnet(unit).read_until(PROMPT)) for _ in range(20)], 30)

peer = Telnet(unit)
peer.read_until(PROMPT)
peer.run("mkdir /mdd0/many")
peer.type("app_load mdd0/small.txt\r\n")
peer.read_until(b"cancel) ...")
peer.type("a small file\x04")
peer.read_until(PROMPT)
for number in range(1000):
    peer.run(f"copy /mdd0/small.txt /mdd0/many/file{number:04}.txt")
unit.expect("  1000 File(s)" in peer.run("dir /mdd0/many"), "1,000 files aren't listed")
report("telnet_dir_1000_ms", [timed(lambda: peer.run("dir /mdd0/many")) for _ in range(20)], 50)

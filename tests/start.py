#!/usr/bin/env python3
"""A fresh unit comes up in time, tells its steps in order, is quiet when idle, and takes no harm from a
power cut then."""
import contextlib
import os
import sys
import time

from support.unit import Unit

unit = Unit(sys.argv[1])
unit.start()
place = 0
for text in ("MAIN: Starting up", "MAIN: No boot data, setting defaults",
             "MAIN: logger started on /tool/com2", "MAIN: * Product <Karto>, Version <",
             "OS Started (DSP speed = ", "MAIN: -- servant", "MAIN: Init watchdog",
             "MAIN: Wait for drives to mount", "MAIN: Initialise network", "System Startup at ",
             "system up"):
    place = unit.wait_for(text, after=place)
took = time.monotonic() - unit.started
unit.expect(took < 15, f"system up after {took:.1f} seconds")
unit.expect("SAFE MODE" not in unit.text, "a new unit starts in safe mode")


def processor_seconds():
    """What Linux counted, not what it sampled: the unit wakes up when the samples are taken."""
    tasks = f"/proc/{unit.process.pid}/task"
    total = 0
    for task in os.listdir(tasks):
        with contextlib.suppress(FileNotFoundError, ProcessLookupError), open(f"{tasks}/{task}/schedstat") as file:
            total += int(file.read().split()[0])  # unless it has just ended
    return total / 1e9


time.sleep(1)
before, begin = processor_seconds(), time.monotonic()
time.sleep(5)
load = (processor_seconds() - before) / (time.monotonic() - begin)
with open(f"/proc/{unit.process.pid}/status") as file:
    resident = next(int(line.split()[1]) for line in file if line.startswith("VmRSS")) / 1024
print(f"system up after {took:.1f} s, idle: {load:.1%} of a core, {resident:.0f} MB")
with open(sys.argv[1], "rb") as file:
    program = file.read()
if b"__tsan_init" not in program and b"__asan_init" not in program:  # sanitizers take much more
    # 4 % on a fast machine: it records four cameras and shows one on its monitor.
    unit.expect(load < 0.12, "idle above 12 % of a core")
    unit.expect(resident < 150, "idle above 150 MB")

unit.cut_power()
unit.start()
unit.wait_for("system up")
unit.expect("not cleanly shutdown" not in unit.text, "a power cut while it was idle harms a drive")

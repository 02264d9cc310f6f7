#!/usr/bin/env python3
"""A unit that crashes comes up again by itself, and counts it."""
import os
import signal
import sys

from support.unit import Unit

unit = Unit(sys.argv[1])
unit.start()
place = unit.wait_for("system up")
os.kill(unit.process.pid, signal.SIGSEGV)
place = unit.wait_for("Except: ", after=place)
place = unit.wait_for("BOOT_COUNT = 0", after=place)
place = unit.wait_for("boot_count incremented to  1", after=place)
unit.wait_for("system up", after=place)

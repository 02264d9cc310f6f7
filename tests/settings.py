#!/usr/bin/env python3
"""Settings survive power cuts: eight values are set together every 200 ms, the power fails at any
moment, and after the next start they are equal and at most two seconds old. CUTS says how often."""
import os
import random
import re
import sys
import time

from support.telnet import start_console
from support.unit import Unit

CUTS = int(os.environ.get("CUTS", "3"))
unit = Unit(sys.argv[1])
set_at = {}  # when each value was set
oldest = 0


def stored(console):
    values = re.search(r"alm_rec_duration\[32\].*: (.*)", console.run("svars SYSTEM")).group(1)
    eight = [int(value) for value in values.split(" ,")[:8]]
    unit.expect(len(set(eight)) == 1, f"{eight} were set together")
    return eight[0]


def set_eight(console, value):
    console.choose(**{"alm_rec_duration[0]": ",".join([str(value)] * 8),
                      "force_engmode": 0})  # or so many starts would end in safe mode


value = 0
cut_at = 0
for cut in range(CUTS + 1):
    console = start_console(unit, 60)
    found = stored(console)
    if value > found:
        age = cut_at - set_at[found + 1]
        oldest = max(oldest, age)
        unit.expect(age < 2, f"{found} is stored, {found + 1} was set {age:.1f} s before the cut")
    end = time.monotonic() + (random.uniform(0.1, 3) if cut > 0 else 3)  # the first time something is stored
    value = found
    while cut < CUTS and time.monotonic() < end:
        value += 1
        set_eight(console, value)
        set_at[value] = time.monotonic()
        time.sleep(0.2)
    cut_at = time.monotonic()
    unit.cut_power()
unit.expect(value > 0, "nothing was stored")

set_eight(start_console(unit), value + 1)
unit.end()
console = start_console(unit)
unit.expect(stored(console) == value + 1, "what was set right before Ctrl-C is lost")

# Settings that set others as well, from a form that names those, too.
console.choose(**{"baudrate[0]": "115200,115200,19200", "telm_port_protocol[2]": 17,
                  "global_normal_set_gop_ratio[0]": 4, "global_prof_gop_ratio": 50, "force_engmode": 0})
unit.end()
found = start_console(unit).run("svars")
for wanted in (r"baudrate\[9\].*: 115200 ,115200 ,19200 ,", r"global_normal_set_gop_ratio.*: 4 ,50 ,"):
    unit.expect(re.search(wanted, found), f"{wanted} isn't there any more")
print(f"{CUTS} power cuts, the oldest value was {oldest:.2f} s old")

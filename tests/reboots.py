#!/usr/bin/env python3
"""Fifteen starts, each within an hour of the last one, end in safe mode; the next is normal."""
import sys

from support.unit import Unit

unit = Unit(sys.argv[1])
for start in range(17):
    unit.start()
    unit.wait_for("MAIN: * Product <")
    unit.wait_for("OS Started")
    safe = "(SAFE MODE Reboot count)" in unit.text or "RUNNING IN SAFE MODE" in unit.text
    # The first one comes long after the unit was made.
    unit.expect(safe == (start == 15), f"start {start}: safe mode is {safe}")
    unit.cut_power()

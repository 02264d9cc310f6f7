#!/usr/bin/env python3
"""Cards are exchanged while the unit runs; it mounts what is put in, and its own card again."""
import os
import subprocess
import sys

from support.unit import Unit

unit = Unit(sys.argv[1])
unit.start()
unit.wait_for("Device DM0A mounted as /mdd0")
place = unit.wait_for("system up")

slot, own, other = (unit.path(name) for name in ("sd0.img", "own", "other"))
os.rename(slot, own)
place = unit.wait_for("removing disk drive DM0", after=place)

# A card from a PC, without partitions, and larger than the first one.
subprocess.run(["truncate", "--size=3G", other], check=True)
subprocess.run(["mkfs.vfat", "-F", "32", other], check=True, stdout=subprocess.DEVNULL)
os.rename(other, slot)
place = unit.wait_for("Disk drive DM0 mounted as /mdd0", after=place)

os.replace(own, slot)
place = unit.wait_for("removing disk drive DM0", after=place)
unit.wait_for("Disk drive DM0A mounted as /mdd0", after=place)

#!/usr/bin/env python3
"""A new unit records all its cameras. What was recorded survives power cuts, however many follow
each other, and a card that is pulled and put back is recorded on. CUTS says how often."""
import os
import random
import sys
import time

from support.recorded import partitions
from support.unit import Unit

CAMERAS = 4
CUTS = int(os.environ.get("CUTS", "3"))
IN_FILE = 512  # where the data section lies, from whose beginning offsets count

unit = Unit(sys.argv[1])


def recorded():
    """Every record by its camera and time: its bytes, up to the next one."""
    found = {}
    for name, records in partitions(unit):
        file = unit.get("mdd0/video/" + name)
        starts = sorted(place for _, _, place in records)
        ends = dict(zip(starts, starts[1:]))
        for camera, when, place in records:
            if place in ends:  # nothing tells here where the last one ends
                found[camera, when] = file[IN_FILE + place:IN_FILE + ends[place]]
    return found


def ages():
    """How long ago each camera's latest record was taken, by the computer's clock."""
    newest = dict.fromkeys(range(CAMERAS), 0)
    for _, records in partitions(unit):
        for camera, when, _ in records:
            newest[camera] = max(newest[camera], when)
    return [time.time() * 1000 - when for when in newest.values()]


unit.start()
unit.wait_for("first_entry", after=unit.wait_for("system up"), seconds=5)
known = {}
losses = []
for cut in range(CUTS):
    running = time.monotonic()
    while max(old := ages()) > (time.monotonic() - running) * 1000:
        unit.expect(time.monotonic() < running + 20, f"cameras weren't recorded for {old} ms")
        time.sleep(0.1)
    time.sleep(random.uniform(0, 1))
    known |= recorded()
    # The unit's clock is up to a second behind the computer's.
    behind = min(min(ages()) for _ in range(15))
    time.sleep(random.uniform(0, 1))
    unit.cut_power()
    cut_at = time.time() * 1000
    unit.start()
    unit.wait_for("usable video realms")
    now = recorded()
    lost = [key for key, data in known.items() if now.get(key) != data]
    unit.expect(not lost, f"power cut {cut + 1}: {len(lost)} of {len(known)} records are lost")
    newest = [max(when for whose, when in now if whose == camera and when < cut_at - behind)
              for camera in range(CAMERAS)]
    missing = [round(cut_at - behind - when) for when in newest]
    print(f"power cut {cut + 1}: {len(now)} records, missing: {missing} ms")
    losses.append(max(missing))
# One of them may fall into a moment in which a busy computer doesn't let the unit write.
losses.sort()
unit.expect(losses[len(losses) // 2] < 1000 and losses[-1] < 3000,
            f"{losses} ms of the cameras are missing")

card = unit.path("sd0.img")
before = len(unit.text)
os.rename(card, card + ".pulled")
before = unit.wait_for("removing disk drive DM0", after=before)
os.rename(card + ".pulled", card)
unit.wait_for("first_entry", after=before, seconds=20)
time.sleep(1)
now = recorded()
lost = [key for key, data in known.items() if now.get(key) != data]
unit.expect(not lost, "the card lost records when it was pulled")

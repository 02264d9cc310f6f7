#!/usr/bin/env python3
"""Events outlive a power cut in the middle of many; while the card is away whoever files one is told."""
import os
import re
import sys
import threading

from support.unit import Unit

unit = Unit(sys.argv[1])
filed = []


def file_event(name):
    if f"[{name}]".encode() not in unit.get(f"eventadd.cgi?event_name={name}&start_time=0"):
        return False
    filed.append(name)
    return True


def names():
    """In the order in which the unit keeps them."""
    return re.findall(r"(?m)^\d+, \d+, ([^,]*),", unit.get("events.cgi?format=csv&listlength=99999").decode())


def file_many(person):
    try:
        for number in range(100_000):
            file_event(f"{person}-{number}")
    except (OSError, SystemExit):
        pass  # the power has gone


unit.start()
place = unit.wait_for("system up")
unit.expect(file_event("first"), "an event isn't filed")
os.rename(unit.path("sd0.img"), unit.path("card"))
place = unit.wait_for("removing disk drive DM0", after=place)
unit.expect(not file_event("lost"), "an event is filed on a card that was pulled out")
os.rename(unit.path("card"), unit.path("sd0.img"))
unit.wait_for("mounted as /mdd0", after=place)
unit.expect_soon(lambda: file_event("second"), "nothing is filed on the card that came back")

people = [threading.Thread(target=file_many, args=(name,), daemon=True) for name in "abcd"]
for each in people:
    each.start()
unit.expect_soon(lambda: len(filed) > 1500, "events are filed slowly", 60)
unit.cut_power()
expected = list(filed)

unit.start()
unit.wait_for("system up")
unit.expect_soon(lambda: names().count("System Startup") == 2, "a start isn't filed")
found = names()
again = [name for name in set(found) if found.count(name) > 1]
unit.expect(again == ["System Startup"], f"these are there twice: {again}")
missing = set(expected) - set(found)
unit.expect(not missing, f"{len(missing)} events are missing, as {sorted(missing)[:5]}")
for person in "abcd":
    own = [int(name[2:]) for name in found if name.startswith(f"{person}-")]
    unit.expect(own == sorted(own), f"{person}'s events aren't in their order")

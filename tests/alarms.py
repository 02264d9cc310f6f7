#!/usr/bin/env python3
"""A closed contact: within a second its camera records its event, with pictures from before it, and
the relay is on. It opens, and all goes back. Who set the system finds it set after a power cut."""
import struct
import sys
import time

from support.recorded import partitions
from support.telnet import start_console
from support.unit import Unit

CAMERAS = 4
IN_FILE = 512  # where the data section lies
NORMAL, EVENT, BEFORE_EVENT = range(3)  # why a picture was recorded

unit = Unit(sys.argv[1])


def close_contacts(contacts):
    with open(unit.path("contacts"), "w") as file:
        file.write(contacts + "\n")


def relays():
    with open(unit.path("relays")) as file:
        return file.read().strip()


def pictures(since):
    """Camera, reason and time of each picture that was recorded since then."""
    for name, records in partitions(unit):
        records = [(camera, when, place) for camera, when, place in records if when >= since * 1000]
        file = unit.get("mdd0/video/" + name) if records else b""
        for camera, when, place in records:
            flags, = struct.unpack_from("<I", file, IN_FILE + place + 40)
            yield camera + 1, flags >> 5 & 7, when / 1000


def cameras(reason, since):
    return {camera for camera, why, _ in pictures(since) if why == reason}


console = start_console(unit)
# The sixth zone would also heed a contact of a panel, where there was one.
console.choose(**{"alm_enable": 0x100003F, "alarm_mode[0]": "261,261,261,261,32768,537919488",
                  "zone_or[5]": 0x1000020, "alarm_relay[0]": "1,2,3,4", "alarm_exit_time": 0})
unit.expect_soon(lambda: cameras(NORMAL, 0) == set(range(1, CAMERAS + 1)), "nothing is recorded")
time.sleep(3)

for contacts, expected in [("2", {2}), ("1-4", {1, 2, 3, 4})]:
    closed_at = time.time()
    close_contacts(contacts)
    unit.expect_soon(lambda: relays() == contacts, lambda: f"relays: {relays()}", 1)
    unit.expect_soon(lambda: cameras(EVENT, closed_at - 1) >= expected, "no event is recorded")
    first = min(when for _, why, when in pictures(closed_at - 1) if why == EVENT)
    unit.expect(first < closed_at + 1, "the event was recorded late")
    unit.expect_soon(lambda: cameras(BEFORE_EVENT, closed_at - 4) == expected,
                     lambda: f"from before: {cameras(BEFORE_EVENT, closed_at - 4)}")
    events = unit.get("events.cgi").decode()
    for camera in expected:
        unit.expect(f'({camera}, "Zone {camera}", ' in events, f"no event of camera {camera}")
    close_contacts("")
    unit.expect_soon(lambda: relays() == "", lambda: f"relays: {relays()}", 3)
    time.sleep(2)
    unit.expect(not cameras(EVENT, time.time() - 1), "the event doesn't end")
    time.sleep(3)

close_contacts("5")
unit.expect_soon(lambda: console.number("system_set") == 1, "the system isn't set")
unit.cut_power()
console = start_console(unit)
unit.expect_soon(lambda: console.number("system_set") != 7, "it doesn't know its state")
unit.expect(console.number("system_set") == 1, "it isn't set any more")
close_contacts("")
unit.expect_soon(lambda: console.number("system_set") == 0, "the system can't be unset")

# While the system is unset a push button ends recording, and the next time it starts the unit: also for somebody
# who holds it.
close_contacts("6")
unit.expect_soon(lambda: console.number("system_up_state") == 0, "the button doesn't stop it")
close_contacts("")
time.sleep(2)
stopped = len(unit.text)
close_contacts("6")
started = unit.wait_for("system up", 20, stopped)
unit.wait_for("Process Zone 6", after=started)
time.sleep(1)
unit.expect("marking system down" not in unit.text[started:], "it stopped again")

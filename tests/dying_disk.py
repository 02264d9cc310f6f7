#!/usr/bin/env python3
"""A disk dies while it is recorded on: each of its commands takes 30 seconds and fails. Recording goes on on
the other one, an alarm has its event, and the next start is an ordinary one. Where disks only wake up late,
recording goes on from the last one, also when the clock has lost its time."""
import os
import struct
import sys
import threading
import time

from support.disks import format_disk, let_disks_die, record_on
from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

FIRST_ENTRY = "first_entry, realm="

unit = Unit(sys.argv[1], SMALL_MACHINE + "[cameras]\ncamera1 = scene\n[drives]\nhdd0 = 256M\nhdd1 = 256M\n")
console = start_console(unit)
for disk in ("DH0", "DH1"):
    unit.expect("succeeded" in format_disk(console, disk), "fdisk")
record_on(console, ["/hdd0/video", "/hdd1/video"])
unit.end()
let_disks_die(unit)

console = start_console(unit)
console.choose(**{"alm_enable": 1, "alarm_mode[0]": 261, "alarm_exit_time": 0})
recorded = unit.wait_for(FIRST_ENTRY)
disk = unit.text[recorded]
time.sleep(1)
with open(unit.path(f"hdd{disk}.img.slow"), "w") as order:
    order.write("30 fails")
died = time.monotonic()
with open(unit.path("contacts"), "w") as contacts:
    contacts.write("1\n")
recorded = unit.wait_for(FIRST_ENTRY, after=recorded)
print(f"recorded on the other disk after {time.monotonic() - died:.1f} s")
unit.expect(unit.text[recorded] != disk, "recording goes on on the dying disk")
unit.expect('"Zone 1"' in unit.get("events.cgi").decode(), "the alarm has no event")
unit.cut_power()

start_console(unit)
restarted = time.time()


def last_recorded():
    rows = [row.split(", ") for row in unit.get("vparts.cgi?format=csv").decode().splitlines() if row]
    return max((int(end) for _, _, _, _, end, *_ in rows), default=0)


unit.expect_soon(lambda: last_recorded() > restarted, "nothing is recorded after the next start")
print(f"recorded {time.monotonic() - unit.started:.1f} s after the next start")

last = last_recorded()
unit.cut_power()
orders = [unit.path(f"hdd{number}.img.slow") for number in (0, 1)]
for path in orders:
    with open(path, "w") as order:
        order.write("30")
with open(unit.path("battery"), "r+b") as battery:
    battery.write(struct.pack("<q", int(-time.time() * 1000)))
threading.Timer(5, lambda: [os.remove(path) for path in orders]).start()
start_console(unit)
unit.expect_soon(lambda: last_recorded() > last, "it records in 1970")

# A check of the disk, which it needs after some power cuts, would take hours.
unit.cut_power()
with open(unit.path("hdd0.img"), "r+b") as image:
    image.seek(0x1BE + 8)
    volume = 512 * int.from_bytes(image.read(4), "little")
    image.seek(volume + 0x25)
    image.write(b"\1")
with open(orders[0], "w") as order:
    order.write("1")
start_console(unit, 60)
unit.expect("running CHKDSK" in unit.text, "it isn't checked")

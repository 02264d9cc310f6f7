#!/usr/bin/env python3
"""A start-up record whose newest copy was damaged or cut short: the other one serves, and the
damaged one is written anew."""
import struct
import sys

from support.telnet import start_console
from support.unit import Unit

IMAGE = 8204
BOOT, SITE, APPDRIVE, USAGE_OF_COM2, MARKER = 2056, 4, 441, 493, 536


def image(version, site):
    data = bytearray(IMAGE)
    struct.pack_into("<I", data, 0, version)
    data[8:11] = b"ZRK"
    for place, text in ((SITE, site), (APPDRIVE, b"mdd0"), (USAGE_OF_COM2, b"DEBUG"),
                        (MARKER, b"OK")):
        data[BOOT + place:BOOT + place + len(text)] = text
    struct.pack_into("<I", data, IMAGE - 4, sum(data[:IMAGE - 4]))
    return bytes(data)


def write(unit, partition, data):
    with open(unit.path("flash-" + partition), "r+b") as file:
        file.write(data)


def read(unit, partition):
    with open(unit.path("flash-" + partition), "rb") as file:
        return file.read(IMAGE)


def report_of(unit, site):
    """What EEREPORT says of a start on which the unit must have that name."""
    report = start_console(unit).run("eereport")
    unit.wait_for("EEPROM: site name " + site + "\r\n")
    unit.cut_power()
    unit.expect("Initialisation report" in report, "no report")
    return report


unit = Unit(sys.argv[1])
report_of(unit, "")
old, new = image(7, b"old site"), image(8, b"new site")
for name, damaged in (("cut short", new[:3000] + old[3000:]), ("damaged", new[:100] + b"\x55" + new[101:])):
    write(unit, "calibration", old)
    write(unit, "calibration2", damaged)
    unit.expect("EEPROM: calibration2 is damaged" in report_of(unit, "old site"), f"{name}: the report doesn't name it")
    found = read(unit, "calibration2")  # settings of the start before may have gone into it since
    unit.expect(sum(found[:-4]) == struct.unpack("<I", found[-4:])[0] and b"old site" in found, f"{name}: not repaired")
    unit.expect("is damaged" not in report_of(unit, "old site"), f"{name}: still named")

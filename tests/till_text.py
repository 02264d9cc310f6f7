#!/usr/bin/env python3
"""Tills on a serial line and on the network: their lines are found beside their pictures, also after
a power cut."""
import os
import sys
import time

from support.unit import Unit

settings = """port_type[0]=8
ti_input_port_type=1,2
ti_input_port=0,9100
ti_keywords[0]=REFUND
ti_alarm_trigger[1]=1
zone_base[0]=2
zone_or[0]=2
alarm_mode[0]=1
alarm_title[0]=Money back
"""

unit = Unit(sys.argv[1])


def open_console():
    """It shares the terminal with the log."""
    before = len(unit.text)
    for _ in range(3):
        unit.type("+")
        time.sleep(0.4)
    unit.wait_for("Karto > ", after=before)


def command(line):
    before = len(unit.text)
    unit.type(line + "\r")
    begin = unit.wait_for(line + "\r\n", after=before)
    end = unit.wait_for("Karto > ", after=begin)
    return unit.text[begin:end].removesuffix("Karto > ")


def expect_lines(query, expected):
    """They may take a moment."""
    shown = []

    def are_there():
        shown[:] = unit.get("display_text.cgi?" + query).decode().splitlines()
        return shown == expected

    unit.expect_soon(are_there, lambda: f"{query} finds {shown}, not {expected}")


unit.start()
unit.wait_for("system up")
with open(unit.path("nvd0/tills.sfm"), "w") as form:
    form.write(settings)
open_console()
command("parseform /nvd0/tills.sfm")
time.sleep(2)  # until it is stored
unit.cut_power()

unit.start()
unit.wait_for("'RSSERVER' SER_SET: set port 0")
open_console()
line = os.open(unit.path("com1"), os.O_WRONLY | os.O_NOCTTY)
os.write(line, b"\x1b@\x1b!\x30CORNER SHOP\n\x1b!\x00TEA\x1b$\x40\x011.20\r\n\x1dV\x42\x03")
with unit.connect(9100) as till:
    till.sendall(b"COFFEE\t2.00\r\n" + os.urandom(20000) + b"\nno end")
expect_lines("textmask=1", ["CORNER SHOP", "TEA 1.20"])
expect_lines("text=coffee", ["COFFEE 2.00"])
unit.expect(b",exists, 2, " in unit.get("display_text.cgi?text=coffee&textmode=event"),
            "the picture of a line isn't found")
unit.expect(b"2, COFFEE 2.00, " in unit.get("events.cgi?text=coffee&format=csv"),
            "a line isn't among the events")

time.sleep(1)  # until the lines are stored
unit.cut_power()
unit.start()
with unit.connect(9100) as till:  # it kept this until the unit was back
    till.sendall(b"REFUND 80.00\r\n")
unit.wait_for("system up")
expect_lines("textmask=1", ["CORNER SHOP", "TEA 1.20"])
unit.expect_soon(lambda: b"Money back" in unit.get("events.cgi?format=csv"),
                 "a refund that was made before the start raises no alarm")

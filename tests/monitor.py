#!/usr/bin/env python3
"""A new unit's monitor shows the first camera under its network settings, and patterns on demand."""
import sys

from support.monitor import Picture
from support.telnet import start_console
from support.unit import Unit

unit = Unit(sys.argv[1])
console = start_console(unit)


def wait_for(is_there, what):
    unit.expect_soon(lambda: is_there(Picture(unit)), what)


def has_settings(picture):
    """White letters on black: the first line is there without a network, too."""
    line = {picture.pixel(x, y) for x in range(72, 624) for y in range(128, 144)}
    return line == {(0, 0, 0), (255, 255, 255)}


wait_for(has_settings, "the monitor doesn't show the network settings")
silent = [unit.connect(90) for _ in range(40)]  # they keep nobody from looking
before = Picture(unit)
wait_for(lambda picture: picture.lines != before.lines, "the picture stands still")

unit.expect("Colour Bars ON" in console.run("colourbars 1"), "COLOURBARS doesn't answer")
wait_for(lambda picture: [[level > 127 for level in picture.pixel(x, 300)] for x in (8, 95, 97, 446, 450)] ==
         [[True, True, True], [True, True, True], [True, True, False], [True, False, True], [True, False, False]],
         "there are no colour bars")
unit.expect("720 x 576" in console.run("savedisplay /nvd0/bars.tga"), "the screen can't be saved")
with open(unit.path("nvd0/bars.tga"), "rb") as saved:
    saved.seek(18 + (300 * 720 + 50) * 4)
    unit.expect(min(saved.read(3)) > 250, "the saved screen has no colour bars")
console.run("colourbars 0")
wait_for(has_settings, "the network settings don't come back")

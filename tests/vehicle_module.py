#!/usr/bin/env python3
"""A vehicle's USB module gets new firmware at the console: into its boot loader, programmed from a file
on the card, and back. A file that was cut off leaves it as it was."""
import sys

from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit
from support.usb import Module, Server

PROGRAM = bytes(range(256)) * 20


def hex_file(data):
    lines = ""
    for at in range(0, len(data), 16):
        record = bytes([16, at >> 8, at & 0xFF, 0]) + data[at:at + 16]
        lines += f":{record.hex()}{-sum(record) % 256:02x}\n"
    return lines + ":00000001ff\n"


usb = Server()
module = usb.plug("1-2", Module())
unit = Unit(sys.argv[1], SMALL_MACHINE + f"[usb]\nport1 = {usb.address('1-2')}\n")
console = start_console(unit)


def bring(text):
    with open(unit.path("nvd0/program.hex"), "w") as file:
        file.write(text)
    console.run("copy /nvd0/program.hex /mdd0/usbJ1708.hex")


unit.expect_soon(lambda: "Serial no : MOD0" in console.run("j1708_prg boot"), "the module isn't found")
unit.expect_soon(lambda: "dfuIDLE" in console.run("atboot status"), "its boot loader isn't found")
before = bytes(module.flash)
bring(hex_file(PROGRAM)[:-40])
unit.expect("cut off" in console.run("atboot flash"), "half a program was taken")
unit.expect(module.flash == before, "the module was erased for half a program")
bring(hex_file(PROGRAM))
unit.expect("Device flashed" in console.run("atboot flash"), "the module can't be programmed")
unit.expect(module.flash == PROGRAM.ljust(0xE000, b"\xff"), "the module holds another program")
console.run("atboot start")
unit.expect_soon(lambda: "MOD0" in console.run("j1708_prg look"), "the module doesn't come back")

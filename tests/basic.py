#!/usr/bin/env python3
"""A site's BASIC program: typed, stored, back after a power cut, and served by contacts."""
import sys
import time

from support.telnet import start_console
from support.unit import Unit

unit = Unit(sys.argv[1])


def set_contacts(closed):
    with open(unit.path("bus96"), "w") as contacts:
        contacts.write(closed + "\n")


def relays():
    with open(unit.path("bus160")) as file:
        return file.read().strip()


def prompt():
    """A console with BASIC's prompt."""
    console = start_console(unit)
    console.type("zudadu\r\n")
    console.read_until(b">>")
    return console


def answer(console, line, end=b">>"):
    """What a typed command prints."""
    console.type(line + "\r\n")
    console.read_until(line.encode() + b"\r\n")
    return console.read_until(end)


# ---------------------------------------------------------------- typed
console = prompt()
set_contacts("1-16")
unit.expect_soon(lambda: "0" in answer(console, "PRINT SENSE(96,2)"), "the contact isn't closed")
for line in ('10 PRINT "hello"', "20 EVENT 100,96,2", "30 SLEEP 1: GOTO 30",
             "100 N=N+1: DRIVE 160,3,1"):
    console.type(line + "\r\n")
console.type('SAVE "SYSTEM"\r\nRUN\r\n')
console.read_until(b"hello")
console.read_until(b"}}")
set_contacts("1,3-16")
unit.expect_soon(lambda: relays() == "3", "the contact doesn't switch the relay")
time.sleep(1)
unit.expect(" 1\r\n" in answer(console, "PRINT N", b"}}"), "the event started its line again")

# ---------------------------------------------------------------- after a power cut
unit.cut_power()
set_contacts("1-16")
console = start_console(unit)
unit.expect_soon(lambda: "Line no : 30" in console.run("procs"), "the program isn't back")
unit.expect("HELLO" not in console.run("vars"), "it's another one")

# ---------------------------------------------------------------- an old file, as a PC wrote it
with open(unit.path("nvd0/OLD.BAS"), "wb") as file:
    file.write(b'10 print "old"\r\n\r\n20 a$="' + b"x" * 200 + b'": rem ' + b"y" * 780 +
               b"\r\n30 print len(a$)\r\n\x1a")
console.type("zudadu\r\n")
console.read_until(b"}}")
console.type('END\r\nRUN "/nvd0/old.bas"\r\n')
console.read_until(b"old\r\n 200\r\n")

# ---------------------------------------------------------------- the night's restart
# The program may compare the minute only: the next one comes ten seconds after the start.
place = len(unit.text)
console.type('END\r\nNEW\r\n10 SYSBOOT\r\nSAVE "SYSTEM"\r\nRUN\r\n')
place = unit.wait_for("MAIN: * Product <", after=place)
began = time.monotonic()
unit.wait_for("MAIN: * Product <", 60, after=place)
unit.expect(time.monotonic() - began > 7, "the program restarts the unit at once")

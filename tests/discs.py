#!/usr/bin/env python3
"""The blank disc of a new unit is burnt, and other systems read it; the next one is put in."""
import subprocess
import sys
import time

from support.telnet import PROMPT, start_console
from support.unit import SMALL_MACHINE, Unit

unit = Unit(sys.argv[1], SMALL_MACHINE.replace("64M", "128M\ncd0 = 20M") + "[cameras]\ncamera1 = scene\n")
console = start_console(unit, 60)
for number in (1, 2):
    console.type("testcd 3\r\n")
    console.read_until(b"CD TEST STATUS => test completed successfully")
    console.read_until(PROMPT)
    listed = subprocess.run(["isoinfo", "-f", "-i", unit.path(f"disc{number}.iso")],
                            capture_output=True, check=True).stdout
    unit.expect(listed.count(b"/CDTEST00") == 3, listed)
    with open(unit.path("cd0.iso"), "w"):
        pass

# Without events it stays for the next ones.
console.choose(ftp_options=16)
console.type("archcd\r\n")
unit.wait_for("cd FINISHED!!! Success = 1")

# The time whose partitions fill the disc is archived. Nobody takes out one that is about to be burnt.
for _ in range(2):
    console.run("skipwritefile")
    time.sleep(5)
page = "manual_archive.cgi?destination=cd&request="
start, end = unit.get(page + "fill_media").decode().split(":")[2:4]
unit.expect(b":OK" in unit.get(f"{page}archive&ranges={start}-{end}-0x0-0x0"), "no archive begins")
unit.expect(b"No disc" in unit.get(page + "cdeject"), "somebody else takes the disc")
unit.expect_soon(lambda: b"MANARCH:2:" in unit.get(page + "progress"), "the archive doesn't end", 60)
progress = unit.get(page + "progress")
unit.expect(b"code 0," in progress, progress)

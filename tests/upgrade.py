#!/usr/bin/env python3
"""Upgrades of the unit's files: whole or not at all, also when the power fails, and nowhere else."""
import io
import os
import random
import subprocess
import sys
import time
import zipfile

from support.telnet import PROMPT, Telnet, start_console
from support.unit import SMALL_MACHINE, Unit


def archive(files):
    data = io.BytesIO()
    with zipfile.ZipFile(data, "w", zipfile.ZIP_DEFLATED) as zipped:
        for name, text in files.items():
            zipped.writestr(name, text)
    return data.getvalue()


def put(name, data):
    """On the flash drive, from which the console copies."""
    with open(unit.path("nvd0/" + name), "wb") as file:
        file.write(data)


unit = Unit(sys.argv[1], SMALL_MACHINE.replace("[serial]", "cd0 = 20M\n[serial]"))
console = start_console(unit, 30)
console.run("mkdir /mdd0/upgrade")

# Names that lead elsewhere stay below the target; damage is found before anything is written.
put("evil.zip", archive({"../../nvd0/out.txt": "x", "/abs/a.txt": "y", "..\\..\\b.txt": "z",
                         "Wörter?.txt": "w"}))
told = console.run("unzip /nvd0/evil.zip /mdd0/evil")
unit.expect("..Done" in told, told)
for path, text in {"nvd0/out.txt": "x", "abs/a.txt": "y", "b.txt": "z", "W__rter_.txt": "w"}.items():
    unit.expect(text in console.run(f"list /mdd0/evil/{path}"), f"{path} isn't there")
# A file that is enciphered, or coded in a way that nobody knows, as its two headers say, is named and left out.
for name, field, value in ("mixed1", 6, 1), ("mixed2", 8, 6):
    mixed = bytearray(archive({"a.txt": "one", "b.txt": "two", "c.txt": name}))
    for header, further in ((b"PK\x03\x04", 0), (b"PK\x01\x02", 2)):
        second = mixed.index(header, mixed.index(header) + 1)
        mixed[second + field + further] = value
    put(name + ".zip", mixed)
    told = console.run(f"unzip /nvd0/{name}.zip /mdd0/mixed")
    unit.expect("skipping: b.txt" in told and "errors during UNZIP" in told, told)
    unit.expect(name in console.run("list /mdd0/mixed/c.txt"), "a file that is left out ends the others")
put("more1.zip", archive({"one.txt": "first"}))
put("more2.zip", archive({"two.txt": "second"}))
unit.expect("..Done" in console.run("unzip /nvd0/more* /mdd0/more"), "a pattern isn't understood")
unit.expect("first" in console.run("list /mdd0/more/one.txt") and "second" in console.run("list /mdd0/more/two.txt"),
            "not all archives of a pattern are unpacked")
unit.expect("errors during UNZIP" in console.run("unzip /nvd0/none*"), "a pattern without archives is done")

good = archive({f"pages/{i}.txt": f"new {i} " * 3000 for i in range(60)})
broken = bytearray(good)
broken[len(good) // 2] ^= 1
for name, data in {"flipped": broken, "cut": good[:-30], "headless": good[:len(good) // 2]}.items():
    put(f"upgrade_{name}.zip", data)
    console.run(f"copy /nvd0/upgrade_{name}.zip /mdd0/upgrade/upgrade_{name}.zip")
# Without room for all of it nothing is written. One that brings others, and itself, isn't installed for ever.
brought = {"upgrade/upgrade_inner.zip": archive({"inner.txt": "brought along"}), "upgrade/upgrade_outer.zip": "itself"}
for name, data in {"good": good, "large": archive({"first.txt": "f", "zeros": bytes(100 << 20)}),
                   "outer": archive(brought)}.items():
    put(f"upgrade_{name}.zip", data)
    console.run(f"copy /nvd0/upgrade_{name}.zip /mdd0/upgrade/upgrade_{name}.zip")

# A file that can't be replaced costs no other, and isn't tried for ever.
console.run("mkdir /mdd0/held")
put("upgrade_held.zip", archive({"held": "where a folder is", "last.txt": "behind it"}))
console.run("copy /nvd0/upgrade_held.zip /mdd0/upgrade/upgrade_held.zip")

# An application for PCs takes the place of the old one.
console.choose(pc_app_drive="mdd0")
put("mdd0pcapp_upgrade.zip", archive({"Apps/Orvel2/new.txt": "new"}))
console.run("copy /nvd0/mixed1.zip /mdd0/Apps/Orvel2/old.txt")
unit.expect("1 File" in console.run("dir /mdd0/Apps/Orvel2"), "no old application")
console.run("copy /nvd0/mdd0pcapp_upgrade.zip /mdd0/upgrade/mdd0pcapp_upgrade.zip")

# The power fails at any moment of it.
unit.cut_power()
for attempt in range(3):
    unit.start()
    unit.wait_for("UPGRADE: Checking zip", 30)
    time.sleep(random.random() * 0.15)
    unit.cut_power()
unit.start()
unit.wait_for("system up", 60)
unit.expect(unit.text.count("Zipfile contains errors") >= 3, "damage counts as an upgrade")
console = Telnet(unit)
console.read_until(PROMPT)
for i in (0, 59):
    unit.expect(f"new {i} " in console.run(f"list /mdd0/pages/{i}.txt"), f"page {i} is missing")
unit.expect("brought along" in console.run("list /mdd0/inner.txt"), "an archive in an archive isn't installed")
unit.expect("behind it" in console.run("list /mdd0/last.txt"), "one file costs those behind it")
unit.expect("HELD" not in console.run("dir /mdd0/upgrade").upper(), "what can't be finished is tried for ever")
application = console.run("dir /mdd0/Apps/Orvel2")
unit.expect("NEW.TXT" in application and "OLD.TXT" not in application, f"not only the new application: {application}")
unit.expect("first.txt" not in console.run("dir /mdd0"), "half of an archive without room is there")
unit.expect("upgrade_good" not in console.run("dir /mdd0/upgrade"), "it is installed again")

# Other computers put a partition of their own in front of a stick's.
with open(unit.path("stick"), "wb") as file:
    file.truncate(128 << 20)
parts = ("label: gpt\nstart=2048, size=81920, type=C12A7328-F81F-11D2-BA4B-00A0C93EC93B\nstart=83968, size=163840, "
         "type=EBD0A0A2-B9E5-4433-87C0-68B6B72699C7\n")
subprocess.run(["sfdisk", "-q", unit.path("stick")], input=parts, text=True, check=True)
for start, size in ((2048, 81920), (83968, 163840)):
    subprocess.run(["mkfs.vfat", "--offset", str(start), unit.path("stick"), str(size // 2)], check=True,
                   capture_output=True)
subprocess.run(["mcopy", "-i", f"{unit.path('stick')}@@{83968 * 512}", unit.path("nvd0/evil.zip"), "::UPGRADE.ZIP"],
               check=True)
os.rename(unit.path("stick"), unit.path("usb0.img"))
unit.expect_soon(lambda: b"USB&filename=UPGRADE.ZIP" in unit.get("upgrade.cgi?query_only=1"), "no archive on the stick")
os.remove(unit.path("usb0.img"))

# A disc brings settings, right after somebody changed them, and a file that a script is writing.
os.mkdir(unit.path("disc"))
settings = f"frm_write_time={int(time.time())}\r\ntx_rate=456\r\n"
with open(unit.path("disc/upgrade.zip"), "wb") as file:
    file.write(archive({"pages/0.txt": "the disc's"} | {f"frm_data/{name}.sfm": settings for name in ("safevars", "master")}))
subprocess.run(["genisoimage", "-quiet", "-o", unit.path("made.iso"), unit.path("disc")], check=True)
os.rename(unit.path("made.iso"), unit.path("cd0.iso"))
unit.expect_soon(lambda: b"CD&filename=UPGRADE.ZIP" in unit.get("upgrade.cgi?query_only=1"), "no archive on the disc")
put("log.c", b"""int main(void)
{
    fopen("/mdd0/pages/0.txt", "a");
    for (;;) sleep(100);
    return 0;
}
""")
console.run("qncexec /nvd0/log.c")
console.choose(tx_rate=345)
before = len(unit.text)
answer = unit.get("upgrade.cgi?noreboot=1")
unit.expect(b"next start installs" in answer and b"Complete" not in answer, answer)
answer = unit.get("upgrade.cgi")
unit.expect(b"Completed" in answer, answer)
unit.wait_for("system up", 60, after=unit.wait_for("MAIN: restarting", after=before))
console = Telnet(unit)
console.read_until(PROMPT)
unit.expect(console.number("tx_rate") == 456, "the disc's settings were overwritten")
unit.expect("the disc's" in console.run("list /mdd0/pages/0.txt"), "half of the disc's files are there")

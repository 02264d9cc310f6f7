#!/usr/bin/env python3
"""Two units share a disk in the network. One records on it: when the cable is cut its card takes over, and
when the shelf has restarted everything is there again."""
import atexit
import re
import subprocess
import sys
import time

from support import networks
from support.disks import record_on
from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

networks.enter()
networks.run("ip link add name switch type bridge")
networks.run("ip link set switch up")
for cable in "unit0", "unit1", "shelf":
    networks.plug(cable)
    networks.run(f"ip link set {cable}{networks.FAR} master switch")
    networks.run(f"ip link set {cable}{networks.FAR} up")
networks.run("ip link set shelf up")

MACHINE = SMALL_MACHINE.replace("64M", "200M") + "[cameras]\ncamera1 = scene\n[network]\neth0 = own unit{}\n"
units = [Unit(sys.argv[1], MACHINE.format(number)) for number in range(2)]
unit = units[0]
with open(unit.path("shelf.img"), "w") as image:
    image.truncate(256 << 20)


def start_shelf():
    process = subprocess.Popen(["vblade", "1", "1", "shelf", unit.path("shelf.img")], stdout=subprocess.DEVNULL,
                               stderr=subprocess.DEVNULL)
    atexit.register(process.kill)
    return process


def converse(console, command, *answers):
    """What the command says in the end."""
    console.type(command + "\r\n")
    for answer in answers:
        console.read_until(b"? ")
        console.type(answer + "\r\n")
        console.read_until(answer.encode() + b"\r\n")
    return console.read_until(b"successfully")


def find_disk(console):
    unit.expect_soon(lambda: "AOE" in console.run("aoe devs").split("===")[-1], "nobody finds the disk")


def records():
    """The time of each picture, with its camera's drive, oldest first."""
    found = []
    for line in unit.get("vparts.cgi?format=csv&pathstyle=long").decode().splitlines():
        if line:
            _, realm, file, path = line.split(", ")[:4]
            index = unit.get(f"vindex.cgi?realm={realm}&fileno={file}&format=csv").decode()
            rows = re.findall(r"^\d+, \d+, 0x\w+, (\d+), (\d+), ", index, re.M)
            found += [(int(seconds) + int(ms) / 1000, path[1:5]) for seconds, ms in rows]
    return sorted(found)


def newest_on(drive):
    return max((when for when, where in records() if where == drive), default=0)


shelf = start_shelf()
console = start_console(unit)
find_disk(console)
converse(console, "aoe fdisk", "1", "2", "y", "c", "Please")
converse(console, "aoe claim", "1", "1", "-1", "y")
disk = re.search(r"AOE\w{19}", console.run("aoe devs"))[0]
for device, answer in {"/edd0": "success", disk + "&partnum=1": "success",
                       disk + "&partnum=2": "fail - partition not free"}.items():
    told = unit.get(f"aoe_super.cgi?action=formatpart&device={device}&confirm=Please").decode()
    unit.expect(told == f'"{answer}"\n', f"who formats {device} hears {told}")


def is_on_shelf():
    """Where a card is there, too, it may have the next partitions."""
    if newest_on("edd0") > began:
        return True
    if folders and len(folders) > 1:
        console.run("skipwritefile")
        time.sleep(2)
    return False


for folders in ["/edd0/video"], None, ["/edd0/video", "/mdd0/video"]:  # None: it goes on where it was
    if folders:
        record_on(console, folders)
        unit.end()
    unit.cut_power()
    console = start_console(unit)
    began = time.time()
    unit.expect_soon(is_on_shelf, "nothing is recorded on the shelf", 60)

before = {(when, drive) for when, drive in records() if drive == "edd0"}
networks.run("ip link set shelf down")
cut = time.time()
unit.expect_soon(lambda: newest_on("mdd0") > cut, "the card doesn't take over", 20)
print(f"the card took over after {newest_on('mdd0') - cut:.1f} s")

shelf.kill()  # and forgets who owns what
shelf.wait()
networks.run("ip link set shelf up")
shelf = start_shelf()
other = start_console(units[1])
find_disk(other)
converse(other, "aoe claim", "1", "2", "-1", "y")
unit.expect_soon(lambda: "mounted => /edd0" in console.run("aoe list"), "the drive doesn't come back", 30)
unit.expect("mounted => /edd0" in other.run("aoe list"), "the other unit lost its drive")
unit.expect_soon(lambda: newest_on("edd0") > 0, "the recordings don't come back")
lost = before - set(records())
unit.expect(not lost, f"{len(lost)} of {len(before)} pictures are lost")

#!/usr/bin/env python3
"""Cards of two units change places, while they run and while they are off: each site has its settings, masks, accounts,
drives, recordings and alarms when its card is back. A blank card gets them from the unit that runs."""
import os
import socket
import subprocess
import sys
import time

from support.card import write_files
from support.disks import format_disk
from support.telnet import PROMPT, Telnet
from support.unit import SMALL_MACHINE, Unit

MACHINE = SMALL_MACHINE.replace("64M", "128M\nhdd0 = 64M") + "[cameras]\ncamera1 = scene\n[board]\ncameras = {}\n"


class Site:
    """A unit, and what its people have set up."""

    def __init__(self, name, cameras, masked, rate):
        self.unit = Unit(sys.argv[1], MACHINE.format(cameras))
        self.name, self.cameras, self.masked, self.rate = name, cameras, masked, rate
        self.monitor, self.has_disk = cameras, True

    def await_start(self):
        self.unit.wait_for("system up", 40)
        self.console = Telnet(self.unit)
        self.console.read_until(PROMPT)

    def set_up(self):
        self.titles = [f"{self.name} {camera}" for camera in range(self.cameras)]
        self.console.choose(tx_rate=self.rate, alarm_reporting=1, alarm_host0="127.0.0.1", alarm_port0=1,
                            short_dial_retry_time=1, alm_enable=4,
                            **{"alarm_title[2]": self.name, "alarm_mode[2]": 9, "alarm_camera[9]": self.cameras,
                               "vo_selected_config[0]": self.monitor,
                               "c_title[0]": ",".join(f'"{each}"' for each in self.titles)})
        self.unit.expect(self.mask(self.masked), "no mask")
        self.unit.expect(self.add_user(self.name), "no account")
        format_disk(self.console, "DH0")
        self.console.run("drive_alloc video hdd0")
        self.unit.expect_soon(lambda: self.first_recording() > 0, "nothing is recorded")
        self.begin = self.first_recording()

    def mask(self, camera):
        return b"OK" in self.unit.get(f"priv_mask.cgi?cam={camera}&width=8&height=1&data=gQ==")

    def add_user(self, name):
        return b"OK" in self.unit.get(f"useradmin.cgi?realm=Guards&username={name}&password={'0' * 32}&format=csv")

    def alarm(self):
        for contacts in ("3", ""):
            with open(self.unit.path("contacts"), "w") as file:
                file.write(contacts + "\n")
            self.unit.expect_soon(lambda: self.name in self.reports(), "the alarm isn't kept")

    def reports(self):
        """Those that no centre has yet, also from a visit."""
        visits = [line.split()[-1] for line in self.console.run("dir /mdd0/etc/visits").splitlines()
                  if line.lower().endswith(".dat")]
        return "".join(self.console.run(f"list /mdd0/etc/{name}")
                       for name in ("reports.dat", *(f"visits/{each}" for each in visits)))

    def first_recording(self):
        for line in self.unit.get("vrealms.cgi").decode().splitlines():
            if line.split(", ")[1] == "/mdd0":
                return int(line.split(", ")[6])
        return 0

    def state(self):
        """What the unit knows, and what its card holds."""
        masks = self.console.run("dir /mdd0/bin").lower()
        users = self.unit.get("userdetails.cgi?realm=Guards").decode()
        form = self.console.run("list /mdd0/frm_data/master.sfm")
        camera = form.partition("alarm_camera[0]=")[2].split(",")[9:10]
        return {"rate": self.console.number("tx_rate"),
                "masks": [camera for camera in range(1, 5) if f"bg_mask_{camera}.pbm" in masks],
                "users": [name for name in ("north", "south") if name in users],
                "alarms": [name for name in ("north", "south") if name in self.reports()],
                "monitor": int(self.unit.get("x.frm?vo_selected_config").partition(b"=")[2].split(b",")[0]),
                "disk": "video" in self.console.run("drive_alloc").partition("/hdd0")[2].partition("\n")[0],
                "cameras": all(title in form for title in self.titles) and camera == [str(self.cameras)],
                "begin": self.begin and self.first_recording()}

    def expect_own(self, when):
        own = {"rate": self.rate, "masks": [self.masked], "users": [self.name], "alarms": [self.name], "disk": self.has_disk,
               "monitor": self.monitor, "cameras": True, "begin": self.begin}
        self.unit.expect_soon(lambda: self.state() == own, lambda: f"{when}: {self.state()} in place of {own}")


sites = north, south = Site("north", 4, 1, 1500), Site("south", 2, 2, 2500)


def start():
    for site in sites:
        site.unit.start()
    for site in sites:
        site.await_start()


def pull_cards():
    places = [len(site.unit.text) for site in sites]
    for site in sites:
        os.rename(site.unit.path("sd0.img"), site.unit.path("card"))
    if sites[0].unit.process is not None:
        for site, place in zip(sites, places):
            site.unit.wait_for("removing disk drive DM0", after=place)
    return places


def exchange_cards():
    places = pull_cards()
    for one, other in ((north, south), (south, north)):
        os.rename(one.unit.path("card"), other.unit.path("sd0.img"))
    if sites[0].unit.process is not None:
        for site, place in zip(sites, places):
            site.unit.wait_for("mounted as /mdd0", after=place)


start()
for each in sites:
    each.unit.end()
    write_files(each.unit, {"etc/users.ini": "[Guards]\r\n"})
start()
for each in sites:
    each.set_up()
    each.alarm()
    each.expect_own("at first")

# Is it the card or the slot? Life goes on meanwhile.
exchange_cards()
for each in sites:
    each.rate += 100
    each.console.choose(tx_rate=each.rate)
    each.unit.expect(not each.mask(1) and not each.add_user("guest"), "another site's card gets masks or accounts")
    each.alarm()
exchange_cards()
for each in sites:
    each.expect_own("after a visit")
    each.unit.end()

# Each does the other one's work for a while.
exchange_cards()
for _ in range(2):
    start()
    for each, other in ((north, south), (south, north)):
        each.unit.expect(each.console.number("tx_rate") == other.rate, "a card's settings don't hold after a start")
        each.console.run("writeform")
        each.unit.end()
exchange_cards()
start()
for each in sites:
    each.expect_own("after another unit worked with its card")

# A new card.
place = pull_cards()[0]
with open(north.unit.path("sd0.img"), "w") as file:
    file.truncate(128 << 20)
north.unit.wait_for("FAT mount failed for device DM0", after=place)
north.unit.expect("succeeded" in format_disk(north.console, "DM0"), "a new card can't be formatted")
north.begin = None
north.expect_own("on a new card")

# What is changed there holds with either card.
north.masked, north.monitor, north.has_disk = 3, 1, False
north.console.choose(**{"vo_selected_config[0]": north.monitor})
north.console.run("drive_alloc free hdd0")
north.unit.get("priv_mask.cgi?cam=1&delete=1")
north.unit.expect(north.mask(north.masked), "no mask")
north.expect_own("after changes on a new card")
place = len(north.unit.text)
os.rename(north.unit.path("sd0.img"), north.unit.path("new"))
north.unit.wait_for("removing disk drive DM0", after=place)
os.rename(north.unit.path("card"), north.unit.path("sd0.img"))
north.unit.wait_for("mounted as /mdd0", after=place)
north.expect_own("when the old card is back")
for card in ("old", "new"):
    north.unit.end()
    if card == "new":
        os.rename(north.unit.path("new"), north.unit.path("sd0.img"))
    north.unit.start()
    north.await_start()
    north.expect_own(f"from the {card} card")

# It dies, and the other unit, whose card is out, gets that one while it runs.
north.unit.end()
place = len(south.unit.text)
os.rename(north.unit.path("sd0.img"), south.unit.path("sd0.img"))
south.unit.wait_for("mounted as /mdd0", after=place)
south.alarm()
south.unit.end()
south.unit.start()
south.await_start()
for each in sites:
    south.unit.expect_soon(lambda: f"Response-Area: {each.name}" in south.console.run("list /mdd0/etc/reports.dat"),
                           f"the alarm of {each.name} is lost")

# A second card of one's own, from before all that was set up.
west = Site("west", 1, 1, 1500)


def start_west():
    west.unit.start()
    west.await_start()


def put_in(card, other, meanwhile=lambda: None):
    """In place of the other one, which becomes a file of its name."""
    is_on, place = west.unit.process is not None, len(west.unit.text)
    os.rename(west.unit.path("sd0.img"), west.unit.path(other))
    if is_on:
        west.unit.wait_for("removing disk drive DM0", after=place)
    meanwhile()
    os.rename(west.unit.path(card), west.unit.path("sd0.img"))
    if is_on:
        west.unit.wait_for("mounted as /mdd0", after=place)


def delete(name):
    return west.unit.get(f"useradmin.cgi?realm=Guards&user={name}&delete=1&format=csv")


def forgets_number():
    """As older versions prepared cards. A save that is due just then writes it again."""
    west.console.run("del /mdd0/frm_data/owner.txt")
    time.sleep(1)
    return not any(line.lower().endswith(" owner.txt") for line in west.console.run("dir /mdd0/frm_data").splitlines())


def covered():
    """Columns of eight that are black in a live picture."""
    columns = subprocess.run(["ffmpeg", "-v", "error", "-i", "-", "-vf", "scale=8:1:flags=area", "-pix_fmt", "gray",
                              "-f", "rawvideo", "-"], input=west.unit.get("display_pic.cgi?cam=1&fields=1"), capture_output=True).stdout
    return [column for column, light in enumerate(columns) if light < 20]


start_west()
west.unit.end()
write_files(west.unit, {"etc/users.ini": "[Guards]\r\n"})
start_west()
west.unit.end()
subprocess.run(["cp", "--sparse=always", west.unit.path("sd0.img"), west.unit.path("spare")], check=True)
start_west()
west.set_up()
west.alarm()
west.unit.end()
put_in("spare", "main")
start_west()
west.console.choose(tx_rate=900, alarm_reporting=1, alarm_host0="127.0.0.1", alarm_port0=1, alm_enable=4,
                    **{"alarm_title[2]": "spare", "alarm_mode[2]": 9})
west.unit.expect(west.mask(1), "no mask")  # as on its main card, which doesn't make that one older
west.unit.expect(b"OK" in west.unit.get("priv_mask.cgi?cam=1&width=8&height=1&data=GA=="), "no mask")
west.unit.expect(all(west.add_user(each) for each in ("guest", "night", "day", "temp", "noon")), "no account")
west.name = "spare"
west.alarm()

put_in("main", "spare", lambda: west.unit.expect(b"FAIL" in delete("temp"), "there is no card"))
west.unit.expect_soon(lambda: all(f"Response-Area: {each}" in west.reports() for each in ("west", "spare")),
                      lambda: f"only these wait: {west.reports()}")
west.unit.expect_soon(lambda: covered() == [0, 3, 4, 7], lambda: f"only {covered()} are covered")
west.unit.expect(not west.state()["disk"], "its list of disks holds at once")
west.unit.expect(west.console.number("tx_rate") == 900, "its settings hold at once")
west.unit.expect("west" in west.console.run("list /mdd0/etc/user.db"), "its accounts are gone before one is changed")
west.unit.expect(b"OK" in delete("guest"), "he stays")
put_in("main", "main", lambda: west.unit.expect(b"FAIL" in delete("noon"), "there is no card"))
west.unit.expect_soon(lambda: "noon" not in west.console.run("list /mdd0/etc/user.db"), "he will be back from this card")

# The card that the unit was started with doesn't bring him back.
put_in("spare", "main")
west.unit.end()
start_west()
west.unit.expect(b"night" in west.unit.get("userdetails.cgi?realm=Guards"), "nobody has an account")
west.unit.expect(b"guest" not in west.unit.get("userdetails.cgi?realm=Guards"), "a deleted guard is back")

put_in("main", "spare")
west.console.choose(tx_rate=901)
west.unit.expect_soon(lambda: "west 0" in west.console.run("list /mdd0/frm_data/master.old"), "its settings are gone")
west.console.run("parseform master.old")
west.unit.expect(west.console.number("tx_rate") == 1500, "they don't come back")
west.unit.expect("hdd0" in west.console.run("list /mdd0/etc/drv_allocation.dat"), "its list of disks is gone")
west.console.run("drive_alloc free hdd0")
west.unit.expect("hdd0" not in west.console.run("list /mdd0/etc/drv_allocation.dat"), "the disk will keep video again")

# Where accounts can't be stored whoever is deleted is shut out all the same.
west.unit.expect_soon(forgets_number, "the card keeps its number")
put_in("spare", "main")
put_in("main", "spare")
west.unit.expect(b"FAIL" in delete("night"), "another site's card")
west.unit.expect(b"night" not in west.unit.get("userdetails.cgi?realm=Guards"), "he is still there")
put_in("spare", "main")
west.unit.expect_soon(lambda: "night" not in west.console.run("list /mdd0/etc/user.db"), "he will be back")

# Two of its cards take turns while it runs: each gets what was changed with the other one.
west.unit.end()
put_in("main", "spare")
start_west()
put_in("spare", "main")  # which wasn't in since the start
west.unit.expect(west.add_user("late") and west.add_user("owl"), "no account")
west.unit.expect(b"OK" in west.unit.get("priv_mask.cgi?cam=1&width=8&height=1&data=GA=="), "no mask")
west.name = "turns"
west.console.choose(firewall_port_service_quota=5, firewall_save_settings=1, **{"alarm_title[2]": west.name})
west.alarm()

put_in("main", "spare")
west.unit.expect_soon(lambda: west.name in west.reports(), "the alarm isn't on the other card")
west.unit.expect(b"OK" in delete("late"), "he stays")
west.unit.expect(b"OK" in west.unit.get("priv_mask.cgi?cam=1&width=8&height=1&data=PA=="), "no mask")
west.console.choose(firewall_port_service_quota=6, firewall_save_settings=1)
centre = socket.create_server(("127.0.0.1", 0))
west.console.choose(alarm_port0=centre.getsockname()[1])
with centre, centre.accept()[0] as line:
    while line.recv(4096):
        pass
west.unit.expect_soon(lambda: west.name not in west.reports(), "the alarm waits for ever")

put_in("spare", "main")
west.unit.expect_soon(lambda: "late" not in west.console.run("list /mdd0/etc/user.db"), "he will be back from this card")
west.unit.expect_soon(lambda: west.name not in west.reports(), "a delivered alarm waits again")
west.unit.expect_soon(lambda: "quota=6" in west.console.run("list /mdd0/etc/firewall.dat"), "old rules wait for the next start")
west.unit.cut_power()
start_west()
west.unit.expect(b"owl" in west.unit.get("userdetails.cgi?realm=Guards"), "nobody has an account")
west.unit.expect_soon(lambda: covered() == [2, 3, 4, 5], lambda: f"only {covered()} are covered")

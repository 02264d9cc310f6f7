#!/usr/bin/env python3
"""A site without a way out: it phones its alarm centre, another unit, and is phoned."""
import sys

from support import networks, telephone
from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

networks.enter()
networks.plug("lan0")
office = networks.Network("10.1.0")
office.connect("lan0")
office.run("ip link set lo up")
lines = telephone.Exchange({3001: None, 3002: office})


PROFILES = """depot secret COM1 3002 10.1.0.0 255.255.255.0
wrong password COM1 3002 0.0.0.0 0.0.0.0
site secret COM1 3001 0.0.0.0 0.0.0.0
"""


def start(number, network=None):
    machine = SMALL_MACHINE.replace("[board]", "[board]\ncameras = 1").replace("[serial]", f"[serial]\ncom1 = modem {number}")
    ethernet = "none" if network else "own lan0"
    unit = Unit(sys.argv[1], machine + f"[alarms]\ncontacts = 4\n[network]\neth0 = {ethernet}\nppp = own\n", network=network)
    console = start_console(unit)
    console.choose(ether_ip_str="10.1.0.2", subnet0_str="255.255.255.0")
    with open(unit.path("nvd0/profiles"), "w") as file:
        file.write(PROFILES)
    console.run("copy /nvd0/profiles /mdd0/etc/profiles")
    unit.end()
    console = start_console(unit)
    console.choose(**{"port_type[0]": 2})
    return unit, console


def wait_until_ready(unit, after=0):
    """Where the log says that its modem takes calls."""
    return unit.wait_for("now waiting for Carrier Detect", 30, after)


def dial(unit, console, profile):
    console.socket.settimeout(60)  # a line on which a call ends at this moment takes a second try
    answer = console.run(f"dial {profile}")
    unit.expect(f"Connected to {profile}" in answer, answer)


site, at_site = start(3001)
centre, at_centre = start(3002, office)

# ---------------------------------------------------------------- a caller gets to the unit, and no further
with open("/proc/sys/net/ipv4/ip_forward", "w") as switch:
    switch.write("1")
site_ready, centre_ready = wait_until_ready(site), wait_until_ready(centre)
office.run("ip link set lan0-far down")
dial(site, at_site, "depot")
with open("/proc/sys/net/ipv4/conf/ppp0/forwarding") as switch:
    site.expect(switch.read() == "0\n", "packets of a call are passed on")
site.expect("dev ppp0" in networks.run("ip route get 10.1.0.1"), "a call doesn't lead to the network behind it")
office.run("ip link set lan0-far up")
site.expect("dev lan0" in networks.run("ip route get 10.1.0.1"), "a call hides the network that is plugged in")
lines.cut()  # nobody hangs up

# ---------------------------------------------------------------- an alarm report phones its way
at_centre.choose(builtin_alm_recv=1)
at_site.choose(**{"alarm_reporting": 1, "alarm_host0": "10.0.0.1", "alarm_port0": 2323, "alarm_profile0": "depot",
                  "alarm_title[0]": "Gate", "alarm_title[1]": "Yard", "alarm_mode[0]": "9,9", "alm_enable": 3})
site_ready, centre_ready = wait_until_ready(site, site_ready), wait_until_ready(centre, centre_ready)
with open(site.path("contacts"), "w") as contacts:
    contacts.write("1\n")
site.wait_for("attempting to open connection", 40)
with open(site.path("contacts"), "w") as contacts:
    contacts.write("1-2\n")  # as the call ends, or nearly so
for event in b"Gate, ", b"Yard, ":
    centre.expect_soon(lambda: event in centre.get("events.cgi?format=csv&text="), f"the centre has no event {event}", 40)
with open(site.path("contacts"), "w") as contacts:
    contacts.write("1\n")

# So does a mail, though here a server answers that takes none. An alarm that finds the line taken goes to the second
# centre, which the network reaches.
site_ready = wait_until_ready(site, site.text.rfind("Dialling connection"))  # it may have called twice
centre_ready = wait_until_ready(centre, centre.text.rfind("Carrier Detected"))
at_site.choose(smtp_dial_profile="depot", smtp_mail_server="10.0.0.1", smtp_mail_port=21, smtp_recipient="ann",
               alarm_profile0="wrong", alarm_host1="10.1.0.1", alarm_port1=2323, alarm_profile1="ether")
begun = len(site.text)
at_site.choose(smtp_test=123)
site.wait_for("Dialling connection depot", after=begun)
with open(site.path("contacts"), "w") as contacts:
    contacts.write("1-2\n")
site.wait_for("1 reports delivered", 5, begun)
with open(site.path("contacts"), "w") as contacts:
    contacts.write("1\n")
at_site.choose(alarm_profile0="depot")
site.expect_soon(lambda: b"530 Not logged in" in site.get("x.var?smtp_error&"), "a mail doesn't phone its way", 40)

# ---------------------------------------------------------------- whatever ends a call, the next one works
site_ready, centre_ready = wait_until_ready(site, site_ready), wait_until_ready(centre, centre_ready)
dial(centre, at_centre, "site")
begun = len(site.text)
with open(site.path("contacts"), "w") as contacts:
    contacts.write("1-2\n")
site.wait_for("1 reports delivered", 5, begun)  # by the network, while somebody calls
with open(site.path("contacts"), "w") as contacts:
    contacts.write("1\n")
at_site.choose(alarm_host1="")
lines.cut()
site_ready, centre_ready = wait_until_ready(site, site_ready), wait_until_ready(centre, centre_ready)
dial(site, at_site, "depot")
site.cut_power()
wait_until_ready(centre, centre_ready)
site.start()  # the contact is still closed
site.wait_for("1 reports delivered", 60)

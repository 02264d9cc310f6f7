#!/usr/bin/env python3
"""Two units need the same siren, and a lock that opens for alarms. Power cuts, a cut cable and a guard come
between: both work for as long as one of them needs them, and no longer."""
import struct
import sys
import time
import urllib.parse

from support import networks
from support.telnet import PROMPT, Telnet
from support.unit import SMALL_MACHINE, Unit

networks.enter()
cable = networks.Cable("unit0")
site = networks.neighbour()

ONE_CAMERA = SMALL_MACHINE + "[board]\ncameras = 2\n[cameras]\ncamera1 = scene\n"
source = Unit(sys.argv[1], ONE_CAMERA, network=site)  # whose siren it is
unit = Unit(sys.argv[1], ONE_CAMERA, network=networks.OWN)
LOCKED, OPEN = "3", "2"  # the relays that are on: lock and siren


def choose(where, **values):
    where.get("x.frm?" + "&".join(urllib.parse.quote(f"{name}={value}", "=") for name, value in values.items()))


def relays():
    with open(source.path("relays")) as file:
        return file.read().strip()


def close_contacts(where, numbers):
    with open(where.path("contacts"), "w") as file:
        file.write(numbers + "\n")


def expect(wanted, why, stays=0):
    """Soon, and then for some seconds."""
    source.expect_soon(lambda: relays() == wanted, lambda: f"{why}: relays {relays()!r}", 60)
    end = time.monotonic() + stays
    while time.monotonic() < end:
        source.expect(relays() == wanted, f"{why}: relays {relays()!r}")
        time.sleep(0.1)


def start(where):
    where.start()
    where.wait_for("system up", 60)


def wait_for_order(text, after):
    source.wait_for(f"relay_drive(relay={text})", 60, after)


for each in source, unit:
    start(each)
choose(source, **{"zone_relay_norm_closed": 4, "alarm_relay[0]": 2, "alarm_relay2[0]": 3, "alarm_mode[0]": 256,
                  "alm_enable": 1})
choose(unit, **{"ip_cam_url[1]": '"10.1.0.1"', "ip_cam_number[1]": 1, "cam_mode[1]": 4, "alm_enable": 7,
                "alarm_relay_name[0]": '"10.1.0.1","10.1.0.1"', "alarm_relay[0]": "2,2,1",
                "alarm_relay2_name[0]": '"10.1.0.1","","10.1.0.1"', "alarm_relay2[0]": "3,0,4",
                "zone_relay_mode[0]": "2,2,1", "alarm_mode[0]": "256,256,256"})
unit.wait_for("add relay device 10.1.0.1", 60)
expect(LOCKED, "at rest")

for udp in 0, 1:
    at = len(source.text)
    choose(unit, enable_udp_streams=udp)
    if udp:  # after a connection that has ended the siren would sound again
        for change in " has left", "requesting stream":
            source.wait_for(change, 60, at)
    close_contacts(unit, "1")
    expect(OPEN, "an alarm")
    choose(source, relay_open=2)
    expect("", "the guard has had enough")
    for mask in 1, 2, 3:  # which the other unit is told
        choose(unit, **{"vmd_enable[0]": 2, "vmd_chan2[1]": mask})
        time.sleep(1.5)
    expect("", "what a guard has switched off comes on again", 3)
    close_contacts(unit, "1,2")
    expect(OPEN, "another alarm")
    close_contacts(unit, "")
    expect(LOCKED, "all is over")

# Somebody there pulses this unit's siren, or silences it for a moment. An "off" for nothing changes neither.
console = Telnet(unit)
console.read_until(PROMPT)


def order(state, wanted, why, relay=2):
    at = len(source.text)
    console.run(f"relay-test {relay} {state} 10.1.0.1")
    wait_for_order(f"{relay}, state = {state}", at)
    expect(wanted, why, 0.5)


order(0, LOCKED, "an order for nothing")
for _ in range(2):
    close_contacts(source, "1")
    expect(OPEN, "its own alarm")
    for state in 1, 0:
        order(state, OPEN, "a pulse from elsewhere")
    for state, is_on in (0, ""), (1, OPEN), (0, ""):
        order(state, is_on, "an order from elsewhere")
    close_contacts(source, "")
    expect(LOCKED, "its own alarm is over")

# Somebody there opens this unit's doors, twice, and locks them again. In a fire they stay open. The second one is a
# global output.
choose(source, **{"global_relay_number[0]": 3, "global_relay_norm_closed[3]": 1, "global_relay_mask": 1})
for door, other in (3, "4"), (4, "3"):
    expect("3-4", "both doors at rest")
    for _ in range(2):
        order(0, other, "a door is opened from elsewhere", door)
    for orders in (), (0, 1):
        close_contacts(source, "1")
        expect(OPEN, "a fire")
        for state in orders:
            order(state, OPEN, "a door is used from elsewhere in a fire", door)
        close_contacts(source, "")
        expect("3-4", "the fire is over")
        order(1, "3-4", "a door is locked from elsewhere", door)
choose(source, global_relay_mask=0)
order(0, LOCKED, "a relay that is no door any more", 4)

# The siren's own unit needs it, too. That one loses its power, and the other one's alarm ends meanwhile.
close_contacts(unit, "1")
close_contacts(source, "1")
expect(OPEN, "both need it")
time.sleep(3)  # until the settings are stored
source.cut_power()
close_contacts(unit, "")
unit.wait_for("Process zone 1", after=unit.text.rindex("Process Zone 1"))
start(source)
expect(OPEN, "its own alarm after a power cut")
wait_for_order("2, state = 0", 0)
expect(OPEN, "the end of another unit's alarm ends this one's", 1)

# Both lose it, and the other one is back later, without an alarm.
close_contacts(unit, "1")
wait_for_order("2, state = 1", 0)
time.sleep(3)
for each in source, unit:
    each.cut_power()
close_contacts(unit, "")
start(source)
expect(OPEN, "its own alarm after the second power cut")
start(unit)
wait_for_order("2, state = 0", 0)
expect(OPEN, "a unit that comes back ends this one's alarm", 1)
close_contacts(source, "")
expect(LOCKED, "nobody needs it any more")

# The cable is cut during an alarm, which ends. Only the scenario itself still gets through.
close_contacts(unit, "1")
expect(OPEN, "an alarm before the cable is cut")
cable.passes = lambda packet: packet[12:14] != b"\x08\x00" or 80 in struct.unpack("!HH", packet[34:38])
source.expect_soon(lambda: b":" not in source.get("variable.cgi?variable=ip_stream_remote_mac"),
                   "a unit behind a cut cable still gets pictures", 60)
expect(OPEN, "nobody knows that the alarm is over", 1)
close_contacts(unit, "")
time.sleep(2)
cable.passes = lambda packet: True
expect(LOCKED, "the alarm is over")

# The second relay is for failures of the first, which works.
close_contacts(unit, "3")
unit.expect_soon(lambda: open(unit.path("relays")).read().strip() == "1", "the first relay doesn't work")
source.cut_power()
at = len(unit.text)
start(source)
unit.wait_for("add relay device 10.1.0.1", 60, at)
expect(LOCKED, "the second relay works, too", 2)

# The siren's unit comes only during the alarm, in which the other one loses its power.
for each in source, unit:
    each.cut_power()
close_contacts(unit, "1")
start(unit)
unit.wait_for("its relay couldn't be driven", 60)
start(source)
expect(OPEN, "the alarm began without it")
time.sleep(1)
unit.cut_power()
close_contacts(unit, "")
start(unit)
expect(LOCKED, "the siren of an alarm that a power cut has ended")

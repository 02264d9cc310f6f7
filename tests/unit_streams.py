#!/usr/bin/env python3
"""A unit shows the camera of another one: by TCP, by UDP where datagrams are lost, after that one lost its
power, and only if it is the one that may."""
import re
import socket
import struct
import subprocess
import sys
import time
import urllib.parse

from support import gps, networks
from support.rtsp import Player
from support.telnet import PROMPT, Telnet
from support.unit import SMALL_MACHINE, Unit

networks.enter()
cable = networks.Cable("unit0")
site = networks.neighbour()

ONE_CAMERA = SMALL_MACHINE + "[board]\ncameras = 2\n[cameras]\ncamera1 = scene\n"
source = Unit(sys.argv[1], ONE_CAMERA + "camera2 = scene\n", network=site)
unit = Unit(sys.argv[1], ONE_CAMERA, network=networks.OWN)
for each in source, unit:
    each.start()
for each in source, unit:
    each.wait_for("system up", 60)


def choose(where, **values):
    where.get("x.frm?" + "&".join(urllib.parse.quote(f"{name}={value}", "=") for name, value in values.items()))


def relays(where):
    with open(where.path("relays")) as file:
        return file.read().strip()


def expect_pictures(what):
    unit.expect_soon(player.receives, f"no picture comes: {what}", 60)


def expect_whole_pictures(what):
    """As the other unit coded them: a torn or missing one can't be decoded."""
    expect_pictures(what)
    shown = subprocess.run(
        ["ffmpeg", "-v", "warning", "-rtsp_transport", "udp", "-i", "rtsp://127.0.0.1/VideoInput/2/", "-t", "4",
         "-fps_mode", "passthrough", "-f", "framecrc", "-"], capture_output=True, text=True)
    faults = re.findall(r".*(?:error|conceal|corrupt|missed|Invalid).*", shown.stderr)
    pictures = shown.stdout.count("\n0, ")
    unit.expect(not faults and pictures > 40, f"{what}: {pictures} pictures, {faults[:5]}")


choose(unit, **{"ip_cam_url[1]": '"10.1.0.1"', "ip_cam_number[1]": 2, "cam_mode[1]": 4})
player = Player(unit)
port = player.port.getsockname()[1]
head = player.expect(200, "SETUP", 2, f"Transport: RTP/AVP;unicast;client_port={port}-{port + 1}\r\n")
player.session = re.search("Session: (.*)", head)[1].strip()
player.expect(200, "PLAY", 2)
expect_whole_pictures("by TCP")
shown = source.get("variable.cgi?variable=ip_stream_remote_ip")
source.expect(b"=%d,0" % (10 << 24 | 1 << 16 | 50) in shown, f"it doesn't tell who shows its camera: {shown}")

# Its pictures say where they were taken, and not where this unit is.
with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as line:
    line.connect(("10.1.0.1", 5005))
    choose(source, gps_mcast_ip_address=line.getsockname()[0], gps_mcast_port_no=5005)
    receiver = gps.Receiver(line.send)
    unit.expect_soon(lambda: b"Lat: 51:30:" in unit.get("display_pic.cgi?cam=2&fields=1"), "no position")
    unit.expect(b"Lat:" not in unit.get("display_pic.cgi?cam=1&fields=1"), "this unit has a position")
    receiver.switch_off()

# What moves there raises an alarm here.
choose(unit, **{"vmd_mode[1]": 273, "vmd_relay[1]": 1, "vmd_enable[0]": 2})
unit.expect_soon(lambda: relays(unit) == "1", "no alarm by motion", 30)
choose(unit, **{"ip_cam_number[1]": 0})  # as a new unit has it: the first one
unit.expect_soon(lambda: int(source.get("variable.cgi?variable=ip_stream_vmd_enable[0]").split(b"=")[-1]) & 1,
                 "nobody asks what moves before the other camera")
choose(unit, **{"vmd_enable[0]": 0})
unit.expect_soon(lambda: relays(unit) == "", "the alarm doesn't end", 30)
unit.expect(b"VMD" not in source.get("events.cgi?format=csv"), "the camera's own unit has an alarm")

# With the camera come its unit's relays, and the till beside it here writes into its pictures there.
console = Telnet(unit)
console.read_until(PROMPT)
console.run("relay-test 1 1 10.1.0.1")
source.expect_soon(lambda: relays(source) == "1", "the other unit's relay stays off")
choose(unit, **{"ti_input_port_type[1]": 2, "ti_input_port[1]": 9101})
with unit.connect(9101) as till:
    till.sendall(b"TEA 1.20\n")
source.expect_soon(lambda: b"TEA 1.20" in source.get("display_pic.cgi?cam=1&fields=1"),
                   "the till's text isn't in the pictures")

# ---------------------------------------------------------------- by UDP

lost = total = 0


def loses_some(packet):
    """Every twentieth datagram of the streams, whichever way it goes."""
    global lost, total
    if packet[12:14] != b"\x08\x00" or packet[23] != 17 or struct.unpack("!H", packet[36:38])[0] not in (39000, 39001):
        return True
    total += 1
    lost += total % 20 == 0
    return total % 20 != 0


cable.passes = loses_some
choose(unit, enable_udp_streams=1)
unit.expect_soon(lambda: lost > 0, "nothing comes by UDP", 30)
expect_whole_pictures("by UDP")
unit.expect(lost > 20, f"only {lost} of {total} datagrams were lost")

# ---------------------------------------------------------------- restarts, and others

choose(unit, **{"vmd_enable[0]": 2})
unit.expect_soon(lambda: relays(unit) == "1", "no alarm by motion by UDP", 30)
source.cut_power()
cut = time.monotonic()
unit.expect_soon(lambda: not player.receives(), "there are pictures of a dead unit")
unit.expect_soon(lambda: relays(unit) == "", "something moves before a dead unit's camera", 30)

# Nothing is recorded until it is found: it is looked for every few seconds, however long it is away.
calls = 0


def counts_calls(packet):
    global calls
    if packet[12:14] == b"\x08\x00" and packet[23] == 6 and struct.unpack("!H", packet[36:38])[0] == 50002:
        calls += packet[47] & 0x12 == 2  # the first packet of a connection
    return True


time.sleep(max(0, cut + 16 - time.monotonic()))
cable.passes = counts_calls
unit.expect_soon(lambda: calls >= 2, "a dead unit is hardly looked for", 10)
source.start()
expect_pictures("the other unit is back")
unit.expect_soon(lambda: relays(unit) == "1", "no alarm by motion after the restart", 30)

choose(source, ip_stream_locked_mac="02:4B:00:00:00:01")
unit.expect_soon(lambda: not player.receives(), "a unit that may not sees the camera")
source.wait_for("STREAM_REQ invalid mac", 30)
own = re.search("STREAM_REQ invalid mac ([0-9A-F:]+)", source.text)[1]
choose(source, ip_stream_locked_mac=own)
expect_pictures("the right unit may again")

# ---------------------------------------------------------------- relays there, and power cuts


def close_contacts(numbers, where=unit):
    with open(where.path("contacts"), "w") as file:
        file.write(numbers + "\n")


def expect_relays(numbers, why):
    source.expect_soon(lambda: relays(source) == numbers, why, 60)


# Relay 3 rests closed there: it opens while relay 2 is on.
choose(source, zone_relay_norm_closed=4)
expect_relays("3", "a relay that rests closed is open")
choose(unit, **{"enable_udp_streams": 0, "alarm_relay_name[0]": '"10.1.0.1"', "alarm_relay[0]": 2,
                "alarm_relay2_name[0]": '"10.1.0.1"', "alarm_relay2[0]": 3, "zone_relay_mode[0]": 2,
                "alarm_mode[0]": 256, "alm_enable": 1})
close_contacts("1")
expect_relays("2", "the contact drives no relays")

# Both need the same relay: it stays on for whoever needs it longer.
choose(source, **{"alarm_relay[0]": 2, "alarm_relay2[0]": 3, "alarm_mode[0]": 256, "alm_enable": 1})
close_contacts("1", source)
at = source.wait_for("Process Zone 1/")
close_contacts("")
at = source.wait_for("relay_drive(relay=3, state = 0)", after=at)
time.sleep(0.5)
source.expect(relays(source) == "2", "the end of an alarm elsewhere ends what this one needs")
close_contacts("1")
source.wait_for("relay_drive(relay=3, state = 1)", after=at)
close_contacts("", source)
source.wait_for(") clear", after=at)
time.sleep(0.5)
source.expect(relays(source) == "2", "the end of an alarm ends what one elsewhere needs")
time.sleep(2.5)  # until the settings are stored
source.cut_power()
source.start()
source.wait_for("system up", 60)  # with all relays at rest
expect_relays("2", "a unit that was off doesn't hear of the alarm")
close_contacts("1", source)
source.wait_for("Process Zone 1/", 60)
unit.cut_power()
close_contacts("")
source.expect_soon(lambda: b":" not in source.get("variable.cgi?variable=ip_stream_remote_mac"),
                   "a dead unit still gets pictures", 60)
at = len(source.text)
unit.start()
source.wait_for("relay_drive(relay=3, state = 0)", 60, after=at)
time.sleep(0.5)
source.expect(relays(source) == "2", "a unit that comes back ends what this one needs")
close_contacts("", source)
expect_relays("3", "what a unit without power switched on stays on")

#!/usr/bin/env python3
"""Pictures say where they were taken, whichever way a receiver is connected, and only while it knows. The
clock follows it without a picture missing, and no odd sentence puts it wrong."""
import calendar
import os
import re
import sys
import time

from support import gps
from support.recorded import partitions
from support.telnet import start_console
from support.unit import Unit

FILES = {"paths.ini": "[COM1]\npath1=/tool/spipe/GPS\n",
         "daemons.ini": "[GPS]\nport=9300\ninput_format=text\ntotal_field_size=100\npersistent=1\n"
                        "path1=/tool/spipe/GPS\n"}

unit = Unit(sys.argv[1])
console = start_console(unit)
for name, text in FILES.items():
    with open(unit.path(f"nvd0/{name}"), "w") as file:
        file.write(text)
    console.run(f"copy /nvd0/{name} /mdd0/etc/{name}")
unit.cut_power()
console = start_console(unit)
udp_port = unit.offset + 5005
console.choose(gps_mcast_ip_address="127.0.0.1", gps_mcast_port_no=udp_port)


def text_of(picture):
    return picture[:20000].decode("latin-1").replace("\r", "")


def age(camera=1, ahead=0):
    """How old the position in a live picture is, in seconds; none without one."""
    text = text_of(unit.get(f"display_pic.cgi?cam={camera}&fields=1"))
    found = re.search(r"GPSTime: (../../.. ..:..:..)\nLat: 51:30:\d\d\.\d\dN\nLong: 000:07:\d\d\.\d\dW\n", text)
    if found is None:
        unit.expect("Lat:" not in text and "Speed:" not in text, f"half a position: {text}")
        return None
    return time.time() + ahead - calendar.timegm(time.strptime(found[1], "%d/%m/%y %H:%M:%S"))


tcp = unit.connect(9300)
ways = {"a serial line": gps.line_to(unit.path("com1")), "TCP": tcp.sendall, "UDP": gps.line_to(udp_port)}
for number, (way, send) in enumerate(ways.items()):
    receiver = gps.Receiver(send, talker=("GP", "GN")[number % 2])
    unit.expect_soon(lambda: age() is not None, f"no position by {way}")
    ages = [age(camera) for camera in (1, 2, 3, 4)]
    unit.expect(max(ages) < 2.5, f"positions by {way} are {ages} seconds old")
    receiver.switch_off()
    before = time.monotonic()
    unit.expect_soon(lambda: age() is None, f"the last position by {way} stays")
    unit.expect(5 < time.monotonic() - before < 9, f"it stays for {time.monotonic() - before} seconds")

# Somebody else in the network, whose place and time don't count. Nor does he fill the log.
stranger = gps.line_to(udp_port, sender="127.0.0.2")
stranger(gps.sentences(time.time()).encode())
ways["UDP"](b"$" * 60000)
unit.wait_for("sentences from 127.0.0.2 don't count")
time.sleep(0.5)
unit.expect(age() is None, "a stranger says where the unit is")
unit.expect("to big for buffer" not in unit.text, "long datagrams fill the log")

# Ten sentences a second, with noise between them and on the other lines.
send = ways["UDP"]
receivers = [gps.Receiver(send, pause=0.1)] + [
    gps.Receiver(each, pause=0.05, change=lambda text: os.urandom(300).decode("latin-1") + text[:50] + "\n")
    for each in ways.values()]
unit.expect_soon(lambda: age() is not None, "no position among noise")
for _ in range(20):
    unit.expect((age() or 0) < 2.5, f"a position is {age()} seconds old")
receivers[0].switch_off()
unit.expect_soon(lambda: age() is None, "noise keeps the last position")
for each in receivers[1:]:
    each.switch_off()

# ---------------------------------------------------------------- the clock

AHEAD = 100
console.choose(gps_update_frequency=10)
receiver = gps.Receiver(send, ahead=AHEAD)


def clock():
    """Seconds that the unit's clock is ahead."""
    text = text_of(unit.get("display_pic.cgi?cam=1&fields=1"))
    day, moment = re.search(r"Date: (\S+)\nTime: (\S+)", text).groups()
    return time.mktime(time.strptime(f"{day} {moment}", "%d/%m/%Y %H:%M:%S")) - time.time()


unit.expect_soon(lambda: clock() > AHEAD - 2, "the clock stays behind", 15)
time.sleep(12)
unit.expect(abs(clock() - AHEAD) < 2, f"the clock is {clock()} seconds ahead")
gaps = []
for camera in range(4):
    times = [when for _, records in partitions(unit) for each, when, _ in sorted(records, key=lambda each: each[2])
             if each == camera]
    gaps += sorted(after - before for before, after in zip(times, times[1:]))[-2:]
print("longest pauses of each camera, in ms:", gaps)
jumps, others = gaps[1::2], gaps[::2]
unit.expect(max(jumps) < AHEAD * 1000 + 2000 and max(others) < 2000, f"pictures are missing: {gaps}")
begin = int(time.time() + AHEAD - 5)
unit.expect("Lat: 51:30" in text_of(unit.get(f"replay_pic.cgi?id=1&cam=1&control=play&fields=1&time={begin}")),
            "a recorded picture doesn't say where it was taken")
console.run("gps track")
unit.expect(",51:30:" in console.run("list /logdrive/logs/gps_track.csv"), "the track is empty")
receiver.switch_off()

# ---------------------------------------------------------------- a sentence from 1994

for _ in range(3):
    send(b"$GPRMC,123519,A,4807.038,N,01131.000,E,022.4,084.4,230394,003.1,W*6A\r\n")
unit.expect_soon(lambda: "48:07:02.29N" in text_of(unit.get("display_pic.cgi?cam=1&fields=1")), "no position")
unit.end()
unit.start()
unit.wait_for("system up")
unit.expect(abs(clock() - AHEAD) < 3, f"the clock is {clock()} seconds ahead after a start")

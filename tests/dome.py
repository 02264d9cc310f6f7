#!/usr/bin/env python3
"""A guard turns camera 1 with keys and the network takes over; a preset brings its picture back; and a dome
that turned during a power cut stops with the next start. It sees a wall, half red and half blue, which raises no
motion alarm when the dome stops."""
import socket
import sys
import time

from support.monitor import Picture
from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

RED, BLUE = 0, 2

unit = Unit(sys.argv[1], SMALL_MACHINE.replace("[serial]", "[serial]\ncom3 = terminal") +
            "[cameras]\ncamera1 = picture wall.ppm\ndome1 = com3\n")
with open(unit.path("wall.ppm"), "w") as wall:
    wall.write("P3 2 1 255  255 0 0  0 0 255\n")


def wait_for(colour):
    """On the left of the monitor."""
    unit.expect_soon(lambda: Picture(unit).pixel(60, 200)[colour] > 150, f"colour {colour} isn't there")


def is_turning():
    with open(unit.path("dome1")) as dome:
        return any(float(speed) for speed in dome.readline().split()[4:7])


console = start_console(unit)
console.choose(**{"port_type[2]": 3, "telm_port_protocol[2]": 17, "telm_cam_protocol[0]": 17})
wait_for(RED)
console.choose(**{"activity_mode": 1, "vmd_chan1[1]": "0,0,79,63,1,10,5,0", "vmd_mode[0]": 17, "vmd_enable[0]": 1})
time.sleep(2)  # until the zone is watched
console.type("tlmmode\r\n")
console.read_until(b"exit")
console.type("*201*705")
time.sleep(0.1)
console.type("z6")
wait_for(BLUE)
console.type("B")
time.sleep(3)  # it is watched again after one or two
events = unit.get("events.cgi?format=csv&listlength=10").decode()
unit.expect("VMD" not in events, f"events: {events}")
console.type("*905")
wait_for(RED)

keys = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
time.sleep(1)  # the guard's second
keys.sendto(b"*2014", ("127.0.0.1", 1025 + unit.offset))
wait_for(BLUE)
unit.expect(is_turning(), "the dome stands still")
unit.cut_power()
unit.start()
unit.expect_soon(lambda: not is_turning(), "nobody stops the dome")

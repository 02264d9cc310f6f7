#!/usr/bin/env python3
"""What a dome and a peripheral bus cost a unit on which nobody uses them."""
import os
import re
import sys
import time

sys.path.insert(0, os.path.join(os.path.dirname(__file__), ".."))
from support.bench import at_most, processor_share
from support.telnet import start_console
from support.unit import Unit

plain, full = Unit(sys.argv[1]), Unit(sys.argv[1])
start_console(plain)
plain.cut_power()  # its machine file is there now
with open(plain.path("machine.ini")) as file:
    machine = re.sub(r"(?m)^(dome1|bus) = .*", r"\1 = none", file.read())
with open(plain.path("machine.ini"), "w") as file:
    file.write(machine)
start_console(plain)
start_console(full).choose(
    **{"port_type[2]": 3, "telm_port_protocol[2]": 17, "telm_cam_protocol[0]": 17})
time.sleep(5)
rounds = [(processor_share(full, 5), processor_share(plain, 5)) for _ in range(5)]
at_most("idle_with_dome_and_bus", sum(a for a, _ in rounds) / sum(b for _, b in rounds), 1.1)

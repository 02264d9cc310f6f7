#!/usr/bin/env python3
"""What a DHCP server that doesn't answer costs the unit's start."""
import os
import statistics
import sys
import time

sys.path.insert(0, os.path.join(os.path.dirname(__file__), ".."))
from support import networks
from support.bench import at_most
from support.unit import SMALL_MACHINE, Unit

networks.enter()
networks.plug("lan0")
answering, silent = networks.Network("10.1.0"), networks.Network("10.2.0", serves=False)
unit = Unit(sys.argv[1], SMALL_MACHINE + "[network]\neth0 = own lan0\n")


def start():
    unit.start()
    unit.wait_for("system up")
    seconds = time.monotonic() - unit.started
    unit.end()
    return seconds


answering.connect("lan0")
start()  # which also formats the new card
times = {answering: [], silent: []}
for _ in range(5):
    for network, measured in times.items():
        network.connect("lan0")
        measured.append(start())
at_most("network_start_dhcp_silent", *(statistics.median(times[silent]) / statistics.median(times[answering]), 1.05))

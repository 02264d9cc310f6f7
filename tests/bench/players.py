#!/usr/bin/env python3
"""What a hundred players cost, against sending the same packets and nothing else."""
import os
import socket
import sys
import time

sys.path.insert(0, os.path.join(os.path.dirname(__file__), ".."))
from support.bench import at_most, processor_share
from support.rtsp import Player
from support.unit import Unit

SECONDS = 5


def packets(player):
    """The sizes of those that come in the time of a measurement."""
    player.receives()
    sizes, end = [], time.monotonic() + SECONDS
    while time.monotonic() < end:
        sizes.append(len(player.port.recv(2000)))
    return sizes


def send(sizes, players):
    """The seconds that Linux takes for it."""
    line = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    data, before = bytes(2000), os.times().system
    for player in players:
        for size in sizes:
            line.sendmsg([data[:12], data[12:size]], [], 0, player.port.getsockname())
    return os.times().system - before


unit = Unit(sys.argv[1])
unit.start()
unit.wait_for("system up")
players = [Player(unit) for _ in range(100)]
for each in players:
    each.set_up()
    each.expect(200, "PLAY")
time.sleep(2)
unit.expect(all(each.receives() for each in players), "some players get nothing")
own = plain = 0
for _ in range(4):
    own += processor_share(unit, SECONDS, "RTPUNI") * SECONDS
    plain += send(packets(players[0]), players)
at_most("rtsp_100_players_to_sendmsg", own / plain, 2)

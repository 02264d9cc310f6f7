#!/usr/bin/env python3
"""Boards beside the unit: those on the peripheral bus and the alarm panel on COM3. They are pulled and come
back, and so does the unit. Another machine follows how it fares, by UDP, and one falls silent."""
import os
import re
import socket
import sys
import threading
import time

from support.telnet import PROMPT, Telnet, start_console
from support.unit import SMALL_MACHINE, Unit

unit = Unit(sys.argv[1], SMALL_MACHINE + "[serial]\ncom3 = terminal\n")


def content(name):
    with open(unit.path(name)) as file:
        return file.read().strip()


def until(condition, what, seconds=10):
    end = time.monotonic() + seconds
    while not condition():
        if time.monotonic() > end:
            unit.fail(what)
        time.sleep(0.1)


class PanelBoard(threading.Thread):
    """Speaks on the serial line as the alarm panel does. The first input of its first bank is closed."""
    ANSWERS = {"M\\AUX_OUTPUTS": "P\\AUX_OUTPUTS\\0", "M\\ALARMS\\0": "P\\ALARMS\\0\\1"}

    def __init__(self):
        super().__init__(daemon=True)
        self.line = os.open(unit.path("com3"), os.O_RDWR | os.O_NOCTTY)
        self.heard = []
        self.start()

    def say(self, text):
        os.write(self.line, f"\x1b{text}\r\n".encode())

    def read(self):
        try:
            return os.read(self.line, 1000)
        except OSError:  # the unit has no power
            return b""

    def relays(self):
        """Those that are on, as a mask."""
        orders = [text[9:] for text in self.heard if text.startswith("M\\RELAYS\\")]
        return int(orders[-1], 16) if orders else 0

    def run(self):
        text = b""
        while data := self.read():
            text += data
            *lines, text = text.split(b"\n")
            for line in lines:
                message = line.decode().lstrip("\x1b")
                self.heard.append(message)
                if message.startswith("M"):
                    self.say(self.ANSWERS.get(message, "P\\OK"))


# ---------------------------------------------------------------- set up
watcher = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
watcher.bind(("127.0.0.1", 0))
watcher.settimeout(10)
console = start_console(unit)
panel = PanelBoard()
console.choose(**{"udp_status_enabled": 1, "udp_status_startup": 1,
                  "udp_status_ip": "127.0.0.1", "udp_status_port": watcher.getsockname()[1],
                  "udp_status_local_port": 0, "ip_wdog_device": "127.0.0.9,2",
                  "ip_wdog_mode": 2, "ip_wdog_interval": 10})

# ---------------------------------------------------------------- the bus
until(lambda: re.search(r"96 .* online.*160 .* online", console.run("485 units"), re.S), "the boards aren't found")
with open(unit.path("bus96"), "w") as contacts:
    contacts.write("2\n")
until(lambda: "inputs 0002" in console.run("485 status"), "a closed contact isn't seen")

unit.expect("Input board\\96" in console.run("\x1bM\\CBUS_CHECK\\96"), "the machine command CBUS_CHECK")
console.run("relay-test 3 1 485Bus-160")
until(lambda: content("bus160") == "3", "the relay isn't on")
os.rename(unit.path("bus160"), unit.path("pulled"))
time.sleep(1)
os.rename(unit.path("pulled"), unit.path("bus160"))
time.sleep(0.5)
until(lambda: content("bus160") == "3", "a board that comes back doesn't get its outputs")

# ---------------------------------------------------------------- the panel
# It comes during an alarm: its relays take the place of the unit's own.
console.choose(**{"alarm_relay[0]": 1, "alarm_mode[0]": 256, "alm_enable": 1})
with open(unit.path("contacts"), "w") as contacts:
    contacts.write("1\n")
until(lambda: "1" in content("relays"), "the alarm's relay isn't on")
console.choose(**{"port_type[2]": 4})
until(lambda: panel.relays() & 1, "the alarm's relay isn't on there", 20)
unit.expect("1" not in content("relays"), "the unit's own relay stays on")
with open(unit.path("contacts"), "w") as contacts:
    contacts.write("\n")
until(lambda: not panel.relays() & 1, "the alarm's relay stays on")
until(lambda: "M\\ALARMS\\2" in panel.heard, "the panel board isn't asked")
unit.expect("<Connected>" in console.run("communicator syn"), "the panel board isn't connected")
unit.expect("M\\SYN" in panel.heard, "a message by hand doesn't reach the panel")

# ---------------------------------------------------------------- a power cut
# The unit's own relays are the panel's now.
until(lambda: panel.relays() == 2, "nobody tells that a machine is silent", 20)
console.run("relay-test 1 0 wdog")
until(lambda: panel.relays() == 0, "the watchdog's relay can't be switched by hand")
unit.cut_power()
unit.start()
unit.wait_for("MAIN: -- alarms")
console = Telnet(unit)
console.read_until(PROMPT)
console.run("relay-test 5 1 485Bus-160")
until(lambda: content("bus160") == "5", "a relay of a board that hasn't answered yet isn't switched")
unit.wait_for("system up")
unit.expect("DEV_STATUS=RESTART" in watcher.recv(2000).decode(), "the start isn't reported")

# ---------------------------------------------------------------- a panel that answers late
# The contact that ends recording was closed when the unit started, as it turns out.
console = Telnet(unit)
console.read_until(PROMPT)
panel = PanelBoard()
console.choose(**{"alm_enable": 1, "alm_address": 4})
until(lambda: console.number("detector_state") == 1, "the panel's contact isn't seen")
console.choose(**{"alarm_mode[0]": 0x20000000, "zone_relay_norm_closed[0]": 1 << 8})
time.sleep(1)
unit.cut_power()
console = start_console(unit)
time.sleep(7)  # the unit has given up waiting for it
panel = PanelBoard()
until(lambda: console.number("detector_state") == 1, "the late panel's contact isn't seen", 20)
until(lambda: content("bus160") == "1", "the board's first relay, the ninth by now, doesn't rest closed", 20)
time.sleep(1)
unit.expect(console.number("system_up_state") != 0, "a late contact stops recording again")
panel.say("M\\ALARM\\0\\0")
until(lambda: console.number("zone_active") == 0, "the contact doesn't open")
panel.say("M\\ALARM\\0\\1")
until(lambda: console.number("system_up_state") == 0, "the contact doesn't stop recording any more")
unit.cut_power()

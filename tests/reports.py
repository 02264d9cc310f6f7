#!/usr/bin/env python3
"""Alarm reports: the centre gets each alarm, however often it breaks off and the unit loses power, and
another unit can be the centre."""
import socket
import struct
import sys
import time

from support.unit import Unit

unit = Unit(sys.argv[1])
centre = socket.create_server(("127.0.0.1", 0))
centre.settimeout(20)


def set_value(name, value):
    unit.get(f"reports.frm?{name}={value}")


def close_contacts(numbers):
    with open(unit.path("contacts"), "w") as file:
        file.write(numbers + "\n")


def take_report():
    connection, _ = centre.accept()
    report = b""
    with connection:
        while data := connection.recv(4096):
            report += data
    return report.decode()


unit.start()
unit.wait_for("system up")
for name, value in {"alarm_reporting": 1, "alarm_host0": "127.0.0.1", "alarm_arc_id": "Depot",
                    "alarm_port0": centre.getsockname()[1], "short_dial_retry_time": 1,
                    "alarm_title[2]": "Back%20door", "alarm_mode[2]": 9, "alm_enable": 4}.items():
    set_value(name, value)
unit.wait_for("ALARMS")
time.sleep(2.5)  # until the settings are stored
close_contacts("3")

# It had time to write everything, and nobody read it.
for _ in range(2):
    broken, _ = centre.accept()
    time.sleep(0.2)
    broken.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
    broken.close()
unit.cut_power()
close_contacts("")
unit.start()
report = take_report()
for line in ("Arc-ID: Depot", "Alarm-Log : Alarm initiated : Back door", "Activating-Detector: 3"):
    unit.expect(line + "\r\n" in report, f"no {line!r} in {report!r}")
unit.expect(report.count("Alarm-Log") == 1, f"one alarm was reported as {report!r}")

unit.wait_for("1 reports delivered")
set_value("builtin_alm_recv", 1)
unit.wait_for("alarm receiver started")
set_value("alarm_port0", 2323 + unit.offset)
close_contacts("3")
unit.expect_soon(lambda: b"Back door, " in unit.get("events.cgi?format=csv&text=") and
                 b"AlmRecv" in unit.get("events.cgi?format=csv"), "the other unit has no event")

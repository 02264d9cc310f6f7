#!/usr/bin/env python3
"""Alarm reports: the centre gets each alarm, however often it breaks off and the unit loses power, and
another unit can be the centre."""
import re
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


def take_report(where=centre):
    connection, _ = where.accept()
    report = b""
    with connection:
        while data := connection.recv(4096):
            report += data
    return report.decode()


unit.start()
unit.wait_for("system up")
for name, value in {"alarm_reporting": 1, "alarm_host0": "127.0.0.1", "alarm_reporting_mode": 8,
                    "alarm_port0": centre.getsockname()[1], "short_dial_retry_time": 1,
                    "alarm_title[2]": "Back%20door", "alarm_mode[2]": 9, "alm_enable": 4}.items():
    set_value(name, value)
unit.get("mci.cgi?cmd=M%5CARC_ID%5CSITE7")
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
unit.wait_for("]", after=unit.wait_for("report startup [System Unset at "))
start = re.search(r"report startup \[(.*?)\]", unit.text)[1]
while f"System-Status: {start}\r\n" not in report:
    report += take_report()
for line in ("Arc-ID: SITE7", "Alarm-Log : Alarm initiated : Back door", "Activating-Detector: 3"):
    unit.expect(line + "\r\n" in report, f"no {line!r} in {report!r}")
unit.expect(report.count("Alarm-Log") == 1, f"one alarm was reported as {report!r}")

unit.wait_for("reports delivered")

# A centre that always ended the connection hangs: the other one gets the alarm.
other_centre = socket.create_server(("127.0.0.1", 0))
other_centre.settimeout(20)
set_value("alarm_host1", "127.0.0.1")
set_value("alarm_port1", other_centre.getsockname()[1])
close_contacts("3")
hanging, _ = centre.accept()
unit.expect("Back door" in take_report(other_centre), "the second centre doesn't hear of the alarm")
hanging.close()
close_contacts("")
unit.wait_for("Process zone 3 (Back door) clear")

set_value("builtin_alm_recv", 1)
unit.wait_for("alarm receiver started")
set_value("alarm_port0", 2323 + unit.offset)
close_contacts("3")
unit.expect_soon(lambda: b"Back door, " in unit.get("events.cgi?format=csv&text=") and
                 b"AlmRecv" in unit.get("events.cgi?format=csv"), "the other unit has no event")

# Centres that report on what they are told stand in a circle, here of one: the alarm goes round once.
close_contacts("")
unit.wait_for("Process zone 3 (Back door) clear", after=unit.text.rindex("alarm receiver started"))
set_value("gen_alarm_mode[4]", 9)
close_contacts("3")
unit.wait_for("an alarm of this unit came back")
time.sleep(1)
unit.expect(unit.text.count("an alarm of this unit came back") == 1, "the alarm goes round for ever")
set_value("gen_alarm_mode[4]", 1)

# A site comes back with more alarms than this unit has places for: it repeats them until all have come, each once.
set_value("gen_alarm_duration[4]", 1)
report = "Site-Id: A warehouse with a very long name\r\n"
for number in range(90):
    report += f"\nAlarm-Log : Alarm initiated : Door\r\nResponse-Area: Loading bay {number}.\r\nAlarm-Time: now\r\n"


def is_taken(text):
    with unit.connect(2323) as line:
        line.sendall(text.encode())
        line.shutdown(socket.SHUT_WR)
        try:
            return line.recv(1) == b""
        except ConnectionResetError:
            return False


unit.expect(not is_taken(report), "there is room for 90 alarms")
unit.expect_soon(lambda: is_taken("Retry Info : again\r\n" + report), "the repeated report isn't taken")
time.sleep(1)
events = unit.get("events.cgi?format=csv&listlength=1000").decode()
for number in range(90):
    count = events.count(f"Loading bay {number}.")
    unit.expect(count == 1, f"{count} events of loading bay {number}: {events}")

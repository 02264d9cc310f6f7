#!/usr/bin/env python3
"""A car far from its office: a radar tells who is too fast, and text messages go both ways."""
import re
import socket
import sys

from support.radar import Radar
from support.sms import Modem
from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

machine = SMALL_MACHINE.replace("[board]", "[board]\ncameras = 1").replace("[serial]", "[serial]\ncom1 = tcp 301\ncom3 = terminal")
unit = Unit(sys.argv[1], machine + "[cameras]\ncamera1 = scene\n[alarms]\ncontacts = 4\n")
console = start_console(unit, 30)
console.choose(**{"port_type[2]": 12})
unit.end()
console = start_console(unit, 30)

# ---------------------------------------------------------------- who is too fast is one event
radar = Radar(unit.path("com3"))
console.choose(radar_speed_limit=50, wardel_officer_id="AB12")
radar.speed = 80
unit.expect_soon(lambda: b"RADAR: [S] T:080Kph" in unit.get("display_pic.cgi?cam=1&fields=1"), "no radar in the picture")
radar.speed = 120
unit.wait_for("top speed increased to 120")
radar.pull()
unit.wait_for("log overspeed")
unit.expect_soon(lambda: b"Speed 120 > 50" in unit.get("events.cgi?listlength=-5"), "no event")
unit.expect(unit.get("events.cgi?listlength=-9").count(b"Speed ") == 1, "several events")
unit.expect(b"RADAR" not in unit.get("display_pic.cgi?cam=1&fields=1"), "a speed of before")

# ---------------------------------------------------------------- what waits for the modem, and who is answered
console.choose(sms_port=1, sms_password="Secret", sms_destination="+4411", sms_enable=1,
               **{"alm_enable": 6, "alarm_mode[1]": 5, "alarm_title[1]": "Door", "alarm_mode[2]": 5, "alarm_title[2]": "Gate"})
with open(unit.path("contacts"), "w") as contacts:
    contacts.write("2\n")
unit.wait_for("message: ALARM?Door&2")
modem = Modem(301 + unit.offset)
unit.expect_soon(lambda: ("+4411", "ALARM?Door&2") in modem.sent, lambda: f"{modem.sent} {modem.commands}", 30)
modem.sent.clear()
modem.receive("POSITION?wrong&")
modem.receive("hello\r\n\r\nERROR\r\nATD0900\r\n+CMGL: 1;ATD0900,\"REC READ\",\"1\"")
modem.receive("POSITION?secret&")
modem.receive("TIMED?Bus \"7\"&1&&&&&")
unit.expect_soon(lambda: not modem.texts, "texts stay on the card", 30)
unit.expect_soon(lambda: modem.sent, "no answer")
own = re.compile(r'AT(S0=1&C1&D2|\+CPIN\?|\+CMGF(\?|=1)|\+CSCA\?|\+CMGL="ALL"|\+CMGD=\d+|\+CMGS="\+?\d+",1(45|29)|\+CSQ)?')
unit.expect(all(own.fullmatch(each) for each in modem.commands), f"the modem was told {modem.commands}")

# ---------------------------------------------------------------- a pulled modem holds up no server
modem.pull()
server = socket.create_server(("127.0.0.1", 87 + unit.offset))
server.settimeout(30)
console.choose(sms_dest_url="127.0.0.1")
with open(unit.path("contacts"), "w") as contacts:
    contacts.write("2,3\n")
told = server.accept()[0].recv(1000)
unit.expect(told == b"ALARM?Gate&3\n", f"the server hears {told}")
unit.expect(len(modem.sent) == 1 and modem.sent[0][0] == "+447700900123" and
            modem.sent[0][1].startswith("REPORT?"), f"sent: {modem.sent}")
logs = console.run("list /mdd0/logs/sms_srv.txt") + console.run("list /mdd0/logs/sms.txt") + unit.text
unit.expect("POSITION?********&" in logs and "ecret" not in logs.replace("parseform", ""), "the password is in a log")

#!/usr/bin/env python3
"""The unit tells a collector of logins, and acts on what other devices report."""
import socket
import sys
import time

from support.telnet import Telnet, start_console
from support.unit import SMALL_MACHINE, Unit

# In the middle of a month, whose name its log bears.
unit = Unit(sys.argv[1], SMALL_MACHINE, {"KARTO_WALL_AHEAD_S": str(2_000_000_000 - int(time.time()))})
console = start_console(unit, 30)
collector = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
collector.settimeout(10)
centre = socket.create_server(("127.0.0.1", 0))
centre.settimeout(20)

# Each unit has port 514 with its own offset; so has the collector, until this one wants it itself.
collector.bind(("127.0.0.1", 514 + unit.offset))
console.choose(syslog_server="127.0.0.1", syslog_enabled=255)
unit.wait_for("SYS_LOGGER: syslog messages enabled")
ftp = Telnet(unit, 21)
ftp.read_until(b"HELP \r\n")
ftp.type("USER mallory\r\nPASS a\r\n")
heard = collector.recv(2000).decode()
unit.expect(heard.startswith("<") and "FAILED LOGIN User: [mallory]" in heard and heard == heard.rstrip(),
            f"the collector hears {heard}")
collector.close()

console.choose(**{
    "builtin_syslog_collector": 1, "alm_enable": 0, "syslog_trig_zone_duration": 2,
    "syslog_pri_code[0]": 13, "syslog_trig_zone[0]": 3, "syslog_trig_event_db[0]": 1,
    "syslog_pri_code[1]": "?5", "syslog_trig_report[1]": 1, "syslog_trig_priority[5]": "AMBER",
    "syslog_trig_resp1_ip": "127.0.0.1", "syslog_trig_resp1_port": centre.getsockname()[1],
    "syslog_trig_active_unset[4]": 0})
unit.expect_soon(lambda: "514" in unit.text, "no collector")


def report(text):
    sender = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    sender.sendto(text.encode(), ("127.0.0.1", 514 + unit.offset))


unit.expect_soon(lambda: report("<191>warm up") or "warm up" in unit.text, "nothing is received")
report("<12>a warning, which doesn't count now")
report("no priority at all")
report("<13>Door <b>open\r\nforged: line\n")
told = centre.accept()[0].recv(2000).decode()
unit.expect("System-Status: <13>Door <b>open  forged: line\r\n" in told and
            "Response-Level: AMBER\r\n" in told, f"the responder hears {told}")
unit.expect("ACTION (1)" in unit.text and "Triggering zone = 3" in unit.text, "the zone")
unit.expect_soon(lambda: b"Door" in unit.get("events.cgi?listlength=-5"), "no event")
log = console.run("list /mdd0/logs/syslog_203305.log")
unit.expect("(127.0.0.1) <13>Door" in log and "warning" not in log, f"the month's log: {log}")

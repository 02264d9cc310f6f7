#!/usr/bin/python3
"""Mails arrive whole, one after the other, and tell when they don't. (Debian's own Python has the server.)"""
import email
import email.policy
import logging
import re
import socket
import ssl
import sys
import time

from aiosmtpd.controller import Controller
from aiosmtpd.smtp import AuthResult

from support.card import write_files
from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

unit = Unit(sys.argv[1], SMALL_MACHINE + "[cameras]\ncamera1 = scene\n")


class Mailbox:
    """A server that knows one login and refuses a user called Nobody."""
    def __init__(self):
        self.mails = []

    async def handle_RCPT(self, server, session, envelope, address, options):
        if address.startswith("nobody"):
            return "550 no such user"
        envelope.rcpt_tos.append(address)
        return "250 OK"

    async def handle_DATA(self, server, session, envelope):
        text = email.message_from_bytes(envelope.original_content, policy=email.policy.default)
        self.mails.append((envelope.mail_from, envelope.rcpt_tos, text))
        return "250 OK"

    def wait(self, count=1, seconds=20):
        unit.expect_soon(lambda: len(self.mails) >= count, f"no {count} mails", seconds)
        mails, self.mails = self.mails, []
        return mails


def authenticate(server, session, envelope, mechanism, data):
    return AuthResult(success=(data.login, data.password) == (b"unit", b"hush-hush"), handled=False)


console = start_console(unit, 30)
console.cut()
unit.cut_power()
write_files(unit, {"mail/header.html": "<h1>Site</h1>\n",
                   "mail/footer.html": '<p><!--#echo var="language">end\n'})

box = Mailbox()
# It offers to encipher, and can't: as old ones, whose ciphers nobody takes any more.
logging.disable()
server = Controller(box, hostname="127.0.0.1", port=unit.offset + 60, authenticator=authenticate,
                    auth_require_tls=False, tls_context=ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER))
server.start()
console = start_console(unit, 30)
console.choose(smtp_mail_server="127.0.0.1", smtp_mail_port=unit.offset + 60, smtp_username="unit",
               smtp_password="hush-hush", smtp_sender="unit@example.com", smtp_s_name="Gate (east)",
               smtp_recipient="ann@example.com;nobody@example.com;bob",
               smtp_rcpt_name="Ann;Nobody")


def error():
    return unit.get("x.var?smtp_error&").decode()


console.choose(smtp_test=123)
mails = box.wait(2)
unit.expect([to for _, to, _ in mails] == [["ann@example.com"], ["bob"]],
            "one refused recipient ends the others' mail")
sender, _, text = mails[0]
head = text.as_bytes()
unit.expect(sender == "unit@example.com" and b"\nTo: ann@example.com (Ann)\n" in head and
            b"\nFrom: unit@example.com (Gate east)\n" in head, f"the head: {head}")
body = text.get_content()
unit.expect("<h1>Site</h1>" in body and "Testing email" in body and "end" in body, body)
unit.expect_soon(lambda: "550" in error(), "a refused recipient isn't told")

# An alarm: its picture stands in the text, although a program has filled the RAM disk. Hostile names stay names.
with open(unit.path("nvd0/fill.c"), "w") as script:
    script.write("""#include <fcntl.h>
int main(void)
{
    int file;
    char block[4096];
    file = open("/rdd0/log.txt", O_RDWR | O_CREAT, 0);
    while (write(file, block, 4096) == 4096) ;
    return 0;
}
""")
console.run("qnc /nvd0/fill.c")
with open(unit.path("nvd0/zone.txt"), "w") as zone:
    zone.write("""STX: 0000002A,1
Zone-Handler: Analytics
Active: 1
Activating-Detector: <script>Gäte
Primary-Camera: 1
Email-Address: carl@example.com
Email-Subject: Who's there?
Email-Image:
ETX: 0000002A,1
""")
console.run("copy /nvd0/zone.txt /tool/spipe/zone_gen")
_, to, text = box.wait(1)[0]
page, picture = list(text.iter_parts())
unit.expect(to == ["carl@example.com"] and text["subject"] == "Who's there?", "the alarm's mail")
unit.expect(page.get_content().count("<script>") == 0 and "Gäte" in page.get_content(),
            f"a zone's name: {page.get_content()}")
unit.expect(picture.get_content()[:2] == b"\xff\xd8" and len(picture.get_content()) > 2000,
            "the alarm's picture")
name = re.search(r'SRC="cid:(.*?)"', page.get_content())[1]
unit.expect(picture["content-id"] == f"<{name}>", "the text shows another picture")
unit.expect(picture.get_filename().startswith("/mdd0/zone"), "pictures with names of their own pile up with each power cut")
console.run("del /rdd0/log.txt")
# A thumbnail stays small on its way, and in the text.
console.choose(**{"alm_enable": 0xFFFFFF, "alarm_mode[0]": 0x2000800, "alm_mail_res[0]": "TN", "alm_test": 1})
page, picture = list(box.wait(2)[0][2].iter_parts())
size = re.search(rb"\xff[\xc0\xc1].{3}(..)(..)", picture.get_content(), re.S).groups()
unit.expect("width=176>" in page.get_content() and size == (b"\0\x80", b"\0\xb0"),
            f"a thumbnail: {size} {page.get_content()}")

# A program's reports wait for a server that has stopped answering: the alarm's mail finds room, and goes first, and so do
# those of all zones at once. Each has its own picture, although the program calls them all the same, and has other uses
# for them.
with open(unit.path("nvd0/reports.c"), "w") as script:
    script.write("""int main(void)
{
    do record_pic(1, "door.jpg", "Door");
    while (send_mail("dora", "Report", "all is well", "door.jpg", 0) == 0 && file_copy("/mdd0/door.jpg", "/mdd0/last.jpg", 0) == 0);
    return 0;
}
""")
with socket.create_server(("127.0.0.1", unit.offset + 61)) as silent:
    console.choose(smtp_mail_port=unit.offset + 61)
    console.run("qnc /nvd0/reports.c")
    held = silent.accept()[0]
    unit.expect_soon(lambda: "to dora" in console.run("list /mdd0/logs/sendmail.txt"),
                     "the log doesn't tell of a server that is silent")
    console.choose(smtp_mail_port=unit.offset + 60)
    with open(unit.path("nvd0/zone.txt")) as zone:
        text = zone.read().replace("2A", "2B")
    with open(unit.path("nvd0/zone.txt"), "w") as zone:  # another one
        zone.write(text)
    console.run("copy /nvd0/zone.txt /tool/spipe/zone_gen")
    unit.expect_soon(lambda: re.search(r"mail\d+_", console.run("dir /rdd0").lower()), "the alarm's mail is refused")
    console.choose(**{"alm_enable": 0xFFFFFF, "alarm_mode[0]": ",".join(["0x2000000"] * 24)})
    with open(unit.path("contacts"), "w") as contacts:
        contacts.write("1-24\n")
    unit.wait_for("Process Zone 24")
    time.sleep(0.5)
held.close()
mails, zones = [], []
while len(mails) < 11 or len(zones) < 2 * 24:  # two people hear of 24 zones
    for mail in box.wait():
        (zones if mail[2]["subject"] == "Alarm-Report" else mails).append(mail)
unit.expect(mails[0][1] == ["carl@example.com"], f"the alarm's mail waits behind others: {mails[0][1]}")
pictures = [part.get_content() for _, _, text in mails for part in text.walk() if part.get_content_maintype() == "image"]
unit.expect(len(set(pictures)) == 11, f"{len(set(pictures))} pictures for 11 mails")

# A wrong password, then no server at all: told, and the next mail goes on.
console.choose(smtp_password="wrong")
console.choose(smtp_test=123)
unit.expect_soon(lambda: "AUTH LOGIN did not respond OK" in error(), error)
server.stop()
console.choose(smtp_test=123)
unit.expect_soon(lambda: "failed to find host" in error(), error)
log = console.run("list /mdd0/logs/sendmail.txt")
unit.expect("MAIL FROM" in log and "RCPT TO" in log, log)
secrets = ["hush-hush", "aHVzaC1odXNo", "d3Jvbmc="]
unit.expect(not any(each in log + unit.text for each in secrets), "a log tells the password")

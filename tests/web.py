#!/usr/bin/env python3
"""The web server as curl sees it: files, lists, forms, logins."""
import os
import re
import subprocess
import sys
import time

from support.card import write_files
from support.unit import Unit

FILES = {
    "maps/plan.txt": "first floor\n",
    "maps/old.log": "",
    "maps/page.shtml": '<b><!--#echo var="tx_rate"--></b>\n<!--#include file="maps/plan.txt"-->end',
    "maps/loop.shtml": '(<!--#include file="maps/loop.shtml"-->)',
    "maps/basic/a.txt": "basic",
    "maps/basic/vid00000.par": "all cameras",
    "maps/digest/a.txt": "digest",
    "etc/secwebuser.ini": """[Basic]
auth_type = 1
connection_type = 2
object = /maps/basic
ann = secret
[Digest]
auth_type = 2
connection_type = 2
object = /maps/digest
ann = secret
[Viewers]
auth_type = 1
connection_type = 2
object = display_pic.cgi
ann = secret
""",
}


def curl(path, *options):
    """The answer: its first line, its header lines and its text."""
    command = ["curl", "--silent", "--show-error", "--include", "--path-as-is", "--max-time", "20"]
    url = unit.url(path.removeprefix("/"), "https" if "--insecure" in options else "http")
    done = subprocess.run([*command, *options, url], capture_output=True)
    answers = done.stdout.decode("latin-1").split("HTTP/1.0 ")
    head, _, text = answers[-1].partition("\r\n\r\n")
    status, *headers = head.split("\r\n")
    return status, dict(line.split(": ", 1) for line in headers if ": " in line), text


def expect(path, status, text="", *options):
    answer = curl(path, *options)
    unit.expect(answer[0].startswith(status) and text in answer[2], f"{path} answers {answer}")
    return answer


unit = Unit(sys.argv[1])
unit.start()
unit.wait_for("system up")
unit.cut_power()
write_files(unit, FILES)
unit.start()
unit.wait_for("system up")

expect("/", "200", "<title>Karto", "--insecure")
expect("/", "200", "<title>Karto")
headers = expect("/maps/plan.txt", "200", "first floor")[1]
unit.expect(headers["Content-type"] == "text/plain", f"a text is sent as {headers}")
unit.expect_soon(lambda: "Last-modified" in curl("/maps/plan.txt")[1], "a file has no date")
date = curl("/maps/plan.txt")[1]["Last-modified"]
expect("/maps/plan.txt", "304", "", "--header", f"If-Modified-Since: {date}")
expect("/maps/old.log", "200", "", "--header", f"If-Modified-Since: {date}")  # it may have grown since
expect("/maps/plan.txt", "200", "", "--header", "If-Modified-Since: Sat, 01 Jan 2000 00:00:00 GMT")
expect("/maps", "200", '<A HREF="/maps/page.shtml">page.shtml</A>')
expect("/mdd0/maps", "200", '<A HREF="/mdd0/maps/page.shtml">page.shtml</A>')
expect("/", "501", "", "--head")
expect("/nothing", "404", "index.html")
expect("/replay_pic.cgi?cam=1", "404", "id=1")
for path in ("/etc/user.db", "/%65tc%5cuser.db", "/ETC./user.db", "/frm_data/master.sfm", "/mdd0", "/nvd0",
             "/nvd0/etc/my.sfm"):
    expect(path, "403")
expect("/maps/page.shtml", "200", "<b>1000</b>\nfirst floor\nend")
expect("/maps/loop.shtml", "200", "(" * 9 + ")" * 9)

expect("/x.frm", "200", "", "--data", "text=5&" * 300 + "language=de%26")  # a page with many fields
expect("/x.frm", "200", "refused: firewall_open_ip[0]", "--data", "firewall_open_ip[0]=10.1.2")
expect("/x.frm", "200", "refused: vo_layout_width", "--data", "vo_layout_width&" * 5000)  # 15 MB
expect("/x.frm?app_drive=mdd7&app_drive", "200", "refused: app_drive\r\napp_drive=mdd0")
expect("/x.frm?app_drive=rdd0", "200", "refused: app_drive")  # it is empty at the next start
expect("/x.frm?ramdisk_size=32&ramdisk_size", "200", "ramdisk_size[0]=16384,")  # 32 was never chosen
size = expect("/x.frm?ramdisk_size=4294967295&ramdisk_size&ramdisk_size=0", "200", "ramdisk_size[0]=")[2]
unit.expect("4294967295" not in size, "a RAM disk may take all memory")
expect("/x.var?language&password", "200", "language=de&\r\npassword=********")
expect("/frm_data/x.frm", "200", "text=5")

# Anybody may read the log: it holds no secrets, and nobody forges its lines.
expect("/pwdchange.cgi?oldpassword=hush&realm=a%0aforged", "200", "Invalid submission.")
unit.wait_for("Realm unknown - >a forged<")
unit.expect("hush" not in unit.text, "a password is logged")

expect("/maps/basic/a.txt", "401")
expect("/maps/BASIC%2fa.txt", "401")
expect("/maps/basic/a.txt", "200", "basic", "--user", "ann:secret")
expect("/maps/basic/a.txt", "401", "", "--user", "ann:wrong")
expect("/maps/basic/vid00000.par", "403", "", "--user", "ann:secret")  # she may see no camera
expect("/display_pic.cgi?slaveip=127.0.0.1&opchan=0", "403", "", "--user", "ann:secret")  # the guard's
expect("/maps/digest/a.txt", "200", "digest", "--digest", "--user", "ann:secret")
expect("/maps/digest/", "200", "A.TXT</A>", "--digest", "--user", "ann:secret")
expect("/maps/digest/a.txt", "200", "digest", "--digest", "--user", "ann:secret", "--data", "x=1")
expect("/maps/digest/a.txt", "401", "", "--digest", "--user", "ann:wrong")
expect("/seclog.cgi", "200", "GET Authentication fail, Foreign IP 127.0.0.1")

# A certificate that a person put there is used, or HTTPS stays off.
unit.cut_power()
write_files(unit, {"etc/server.pem": "no certificate"})
unit.start()
unit.wait_for("HTTPS: stays off")
unit.wait_for("system up")
expect("/", "200")
unit.expect(curl("/", "--insecure")[0] == "", "HTTPS is served without a certificate")

# The accounts that the documents propose work as they stand there.
unit.cut_power()
with open(os.path.join(os.path.dirname(__file__), "../docs/formats/accounts.md")) as page:
    proposed = re.search(r"```\n(\[Viewers\].*?)```", page.read(), re.DOTALL).group(1)
write_files(unit, {"etc/secwebuser.ini": proposed})
unit.start()
unit.wait_for("system up")
GUEST = "--digest", "--user", "guest:another password"
OPERATOR = "--digest", "--user", "operator:first password"
PICTURE = "/display_pic.cgi?cam=1&fields=1"
expect("/", "401")
expect("/", "200", "<title>Karto", *GUEST)
unit.expect("Number: 1" not in expect(PICTURE, "200", "", *GUEST)[2], "a guest sees cameras that nobody gave him")
expect("/useradmin.cgi", "401", "", *GUEST)
expect("/useradmin.cgi?realm=Viewers&user=guest&livecamrange=1-4", "200", "have been changed", *OPERATOR)
expect(PICTURE, "200", "Number: 1", *GUEST)

# Who has another unit's camera shown on the monitor leaves it with the right to see all cameras.
viewer = subprocess.Popen(["curl", "--silent", *GUEST, unit.url("display_pic.cgi?cam=1&slaveip=127.0.0.9&opchan=0")])
time.sleep(2)
unit.expect(viewer.poll() is None, "he can't have it shown")
expect("/useradmin.cgi?realm=Viewers&user=guest&livecamrange=1", "200", "have been changed", *OPERATOR)
unit.expect_soon(lambda: viewer.poll() is not None, "he stays at the monitor")

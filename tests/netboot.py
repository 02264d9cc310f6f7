#!/usr/bin/python3
"""A unit that boots over the network gets its settings from an FTP server and takes changes back. It
takes nothing there after a broken download. (Debian's own Python has the server.)"""
import base64
import logging
import os
import pathlib
import re
import socket
import ssl
import subprocess
import sys
import threading
import time

from pyftpdlib.authorizers import DummyAuthorizer
from pyftpdlib.filesystems import AbstractedFS
from pyftpdlib.handlers import FTPHandler
from pyftpdlib.servers import FTPServer

from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

PASSWORD = "hush-my-drive"  # which isn't the key word
unit = Unit(sys.argv[1], SMALL_MACHINE + "[board]\nnetwork_boot = 1\n")
root = unit.path("server")


def write(path, text):
    os.makedirs(os.path.dirname(path), exist_ok=True)
    with open(path, "w") as file:
        file.write(text)


def own_folder(name):
    """On the server, named by the unit itself."""
    return os.path.join(root, "units", os.listdir(os.path.join(root, "units"))[0], name)


def stored():
    """The settings on the server."""
    return [form.read_text() for form in sorted(pathlib.Path(own_folder("frm_data")).glob("*.SFM"))]


class Files(AbstractedFS):
    breaks = False  # each file after its first bytes

    def open(self, name, mode):
        file = super().open(name, mode)
        if self.breaks and "r" in mode:
            file.read = lambda *_: os.read(file.fileno(), 10) if file.tell() == 0 else 1 / 0
        elif self.breaks:
            file.write = lambda data: os.write(file.fileno(), data[:10]) and 1 / 0
        return file


def serve():
    logging.disable()
    FTPHandler.use_sendfile = False  # which would pass by Files
    FTPHandler.authorizer = DummyAuthorizer()
    FTPHandler.authorizer.add_user("ann", PASSWORD, root, "elradfmw")
    FTPHandler.abstracted_fs = Files
    server = FTPServer(("127.0.0.1", 21 + unit.offset), FTPHandler)
    threading.Thread(target=server.serve_forever, daemon=True).start()


def write_guards(password):
    write(own_folder("etc/secwebuser.ini"), "[Guards]\nauth_type = 1\nconnection_type = 2\nobject = /maps\n"
                                            f"ann = secret\nbob = {password}\n")


def value(console):
    return re.search(r"alm_rec_duration\[32\].*: (\d+)", console.run("svars SYSTEM")).group(1)


def set_value(console, number):
    console.choose(**{"alm_rec_duration[0]": number})


def identity():
    """Its certificate, its key for SSH and its number for stations."""
    state = pathlib.Path(unit.path("nvd0/etc/snmpd.conf"))
    unit.expect_soon(lambda: state.exists() and "oldEngineID" in state.read_text("latin-1"), "SNMP forgets its users")
    key = subprocess.run(["ssh-keyscan", "-p", str(unit.offset + 22), "127.0.0.1"], capture_output=True, check=True)
    engine = re.search("oldEngineID.*", state.read_text("latin-1"))[0]
    return ssl.get_server_certificate(("127.0.0.1", unit.offset + 443)), key.stdout, engine


os.makedirs(os.path.join(root, "units"))
write(unit.path("nvd0/etc/servers.ini"),
      f"[FTP]\nserver=localhost\npath=units\nusername=ann\npassword={PASSWORD}\n")
serve()

console = start_console(unit, 30)
set_value(console, 4477)
console.choose(**{"alarm_reporting": 1, "alarm_host0": "127.0.0.1", "alarm_port0": unit.offset + 70,
                  "short_dial_retry_time": 1, "alarm_mode[0]": 8, "alarm_title[0]": "Vault", "alm_enable": 1})
unit.expect_soon(lambda: stored() and all("=4477," in form and "Vault" in form for form in stored()),
                 "a change doesn't reach the server")
known = identity()
unit.get("priv_mask.cgi?cam=1&width=16&height=2&data=AAD//w==")
with open(unit.path("contacts"), "w") as contacts:
    contacts.write("1\n")
unit.wait_for("Process Zone 1/")
time.sleep(1)
unit.cut_power()
os.remove(unit.path("contacts"))

write(own_folder("etc/.. /.. /nvd0/out.txt"), "x")
write(own_folder("etc/what?.txt"), "x")
write(own_folder("etc/inner/most/a b.txt"), "deep")
write_guards("first")
console = start_console(unit, 30)
unit.expect(value(console) == "4477", "the server's settings don't hold")
unit.expect(known[1] and identity() == known, "nobody knows the unit after a restart")
os.remove(own_folder("etc/inner/most/a b.txt"))
console.run("save_netboot_dir etc/inner")
unit.expect(os.path.exists(own_folder("etc/inner/most/a b.txt")), "folders within folders aren't taken to the server")
unit.expect("bg_mask_1" in console.run("dir /appdrive/bin").lower(), "a restart shows what a mask covers")
with socket.create_server(("127.0.0.1", unit.offset + 70)) as centre:
    centre.settimeout(20)
    report = b""
    while b"Vault" not in report:  # or it fails after a while
        with centre.accept()[0] as line:
            while data := line.recv(4096):
                report += data
unit.expect(not os.path.exists(unit.path("nvd0/out.txt")), "a file left its folder")
unit.expect(PASSWORD not in unit.text, "the log tells the password")
with unit.connect(80) as web:
    web.sendall(b"GET /maps HTTP/1.0\r\n\r\n")
    unit.expect(b" 401 " in web.recv(100), "the server's access realms don't hold")

# Whoever was dismissed at the unit stays so, and who may reach it is who may after a restart.
unit.get("x.frm?firewall_open_ip[0]=127.0.0.1")
unit.get("x.frm?firewall_save_settings=1")
unit.get("x.frm?vo_selected_config[0]=3")
unit.get("useradmin.cgi?realm=Guards&user=ann&delete=1")
changed = "USER.DB", "firewall.dat", "vo_conf.dat"
unit.expect_soon(lambda: all(os.path.exists(own_folder(f"etc/{name}")) for name in changed),
                 "accounts, firewall and monitors don't reach the server")
unit.cut_power()
write_guards("second")
console = start_console(unit, 30)
unit.expect(b"OK" not in unit.get("useradmin.cgi?realm=Guards&user=ann&delete=1&format=csv"), "an account is back")
with unit.connect(80) as web:
    web.sendall(b"GET /maps HTTP/1.0\r\nAuthorization: Basic " + base64.b64encode(b"bob:second") + b"\r\n\r\n")
    unit.expect(b" 401 " not in web.recv(100), "the server's new password doesn't hold")
unit.expect(b"127.0.0.1" in unit.get("variable.cgi?variable=firewall_open_ip[0]"), "the firewall is open")
unit.expect(b"=3" in unit.get("variable.cgi?variable=vo_active_config[0]"), "a monitor's mode is forgotten")
good = stored()
Files.breaks = True
set_value(console, 66)
unit.wait_for("SYS_VARS: error saving frm_data")
unit.expect(stored() == good, "a broken upload took the server's good copy")
Files.breaks = False
console.run("$M\\FACTORY")
unit.end()
unit.expect(not any(stored()) and not any(os.path.getsize(own_folder(f"etc/{name}")) for name in changed[1:]),
            "the server brings everything back after FACTORY")
for form, text in zip(sorted(pathlib.Path(own_folder("frm_data")).glob("*.SFM")), good):
    form.write_text(text)
Files.breaks = True

# Half a file is no file: the unit works with its own settings, and the server keeps the good ones.
console = start_console(unit, 30)
unit.expect("MAIN: error getting config files" in unit.text, "a broken download counts as success")
unit.expect(value(console) != "4477", "half a file was taken")
Files.breaks = False
set_value(console, 55)
unit.expect("Downloaded config" in console.run("load_netboot_config"), "load_netboot_config")
unit.expect("Nothing is uploaded" in console.run("save_netboot_config"), "defaults are uploaded")
unit.expect("Usage" in console.run("save_netboot_dir ../nvd0"), "it leaves the drive")
time.sleep(1)
unit.expect(stored() == good, "the server's good copy was overwritten")
unit.cut_power()

write(unit.path("machine.ini"), SMALL_MACHINE)
start_console(unit, 30)
unit.expect("MAIN: app drive mdd0" in unit.text, "without a server it lost its own drive")

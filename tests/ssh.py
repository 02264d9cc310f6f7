#!/usr/bin/env python3
"""An administrator with OpenSSH: the console, logins, the unit's key, what is refused, and others who try."""
import os
import random
import subprocess
import sys

from support.card import write_files
from support.telnet import PROMPT, Telnet
from support.unit import SMALL_MACHINE, Unit

unit = Unit(sys.argv[1], SMALL_MACHINE)
KNOWN = unit.path("known_hosts")
ASK = unit.path("password")
# With a pass phrase, which nobody can type when the unit starts.
LOCKED_KEY = """-----BEGIN ENCRYPTED PRIVATE KEY-----
MIGbMFcGCSqGSIb3DQEFDTBKMCkGCSqGSIb3DQEFDDAcBAjWUj/mCusMFQICCAAw
DAYIKoZIhvcNAgkFADAdBglghkgBZQMEAQIEEAnD1Mna4CcqBJ5/vl2Q9OEEQJPF
/KMKJtEB/HlpVqq1UqLet89MQUcyGch6wgWvkQYP04JM6/rdeB93EDRuZ8x+s6f7
2v1kmCsm7YBB9kllFfY=
-----END ENCRYPTED PRIVATE KEY-----
"""
with open(ASK, "w") as file:
    file.write('#!/bin/sh\necho "$PASSWORD"\n')
os.chmod(ASK, 0o700)


def ssh(*words, password="", new=False, program="ssh", port="-p"):
    """OpenSSH, which knows the unit's key unless it is new."""
    options = [f"UserKnownHostsFile={KNOWN}", f"StrictHostKeyChecking={'accept-new' if new else 'yes'}",
               "PubkeyAuthentication=no", "LogLevel=ERROR"]
    return subprocess.Popen(
        [program, "-F", "none", port, str(unit.offset + 22), *(f"-o{each}" for each in options), *words],
        stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.STDOUT,
        env={**os.environ, "SSH_ASKPASS": ASK, "SSH_ASKPASS_REQUIRE": "force", "PASSWORD": password})


class Terminal(Telnet):
    """What ssh shows, read as a telnet client's."""

    def __init__(self, *words, **options):
        self.unit, self.heard, self.process = unit, b"", ssh("-tt", "ann@127.0.0.1", *words, **options)
        self.socket = self

    def recv(self, most):
        return os.read(self.process.stdout.fileno(), most)

    def sendall(self, data):
        os.write(self.process.stdin.fileno(), data)


def expect_refused(process, said):
    heard = process.communicate(timeout=10)[0].decode()
    unit.expect(process.returncode != 0 and said in heard, f"{said!r} isn't said: {heard!r}")


def start():
    unit.start()
    unit.wait_for("system up")
    unit.connect(22).close()


# ---------------------------------------------------------------- a new unit
start()
silent = [unit.connect(22) for _ in range(200)]
person = Terminal(new=True)
person.read_until(PROMPT)
unit.expect("version" in person.run("version"), "what is typed doesn't show")
unit.expect(unit.connect(22).recv(100) == b"", "a second one gets in beside the first")
person.type("quit\r")
unit.expect(person.process.wait(10) == 0, "quit is no success")
for each in silent:
    each.close()
expect_refused(ssh("ann@127.0.0.1", "version"), "exec request failed")
expect_refused(ssh("ann@127.0.0.1", program="sftp", port="-P"), "subsystem request failed")
with open(unit.path("nvd0/note"), "wb") as file:
    file.write(b"\xff\xfa" + b"a line\n" * 1000)  # which isn't a telnet command
batch = ssh("-T", "ann@127.0.0.1").communicate(b"list /nvd0/note\ndir /mdd0\n", timeout=10)[0]
unit.expect(batch.count(b"a line") == 1000 and b"Dir(s)" in batch, "a file of commands isn't done to its end")

# ---------------------------------------------------------------- other protocols, and noise
for line, answer in ((b"GET / HTTP/1.0\r\n", b"Protocol mismatch.\n"),
                     (b"SSH-1.5-old\n", b"Protocol major versions differ.\n")):
    with unit.connect(22) as peer:
        peer.sendall(line)
        heard = b""
        while data := peer.recv(1000):
            heard += data
        unit.expect(heard.endswith(answer), f"{line} gets {heard}")
noise = random.Random(1)
for kind in range(60):
    with unit.connect(22) as rude:
        rude.sendall(b"SSH-2.0-x\r\n" * (kind % 3) + noise.randbytes(noise.randrange(3000)))

# ---------------------------------------------------------------- accounts, after a power cut
unit.cut_power()
write_files(unit, {"etc/USERS.INI": "[Telnet]\nann = secret\n", "etc/server.pem": LOCKED_KEY})
start()
expect_refused(ssh("ann@127.0.0.1", password="misspelt"), "Permission denied")
unit.expect("SSH FAILED LOGIN User: [ann]" in unit.text and "misspelt" not in unit.text, "how the log tells")
person = Terminal(password="secret")
person.read_until(b"Username: ")
person.type("ann\r")
person.read_until(b"Password: ")
person.type("secret\r")
unit.expect("secret" not in person.read_until(PROMPT), "the password shows")
unit.expect("srv22" in person.run("threads"), "a command after the login")
with open(unit.path("nvd0/key"), "w") as file:
    file.write(LOCKED_KEY)
person.run("copy /nvd0/key /mdd0/etc/ssh_host_ed25519_key")
person.type("quit\r")
person.process.wait(10)
expect_refused(ssh("ann@127.0.0.1", "version", password="secret"), "exec request failed")  # with the same key
unit.wait_for("is no key, another one takes its place")

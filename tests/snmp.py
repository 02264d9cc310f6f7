#!/usr/bin/env python3
"""A management station asks the unit: what it may see and set, what it hears by itself, and what it
finds after power cuts. Strangers learn nothing."""
import os
import random
import re
import socket
import subprocess
import sys

from support import networks
from support.card import write_files
from support.telnet import PROMPT, Telnet
from support.unit import SMALL_MACHINE, Unit

networks.enter(needed=False)
if "NETWORK_OF_ITS_OWN" in os.environ:
    networks.plug("lan0")
    office = networks.Network("10.1.0")
    office.connect("lan0")
    networks.run("ip address add 10.1.0.9/24 dev lan0")
    networks.run("ip link set lan0 up")

CONFIGURATION = """rocommunity reader-3f
rwcommunity writer-9a
createUser bob SHA "bobs-password" AES "bobs-secret"
rwuser bob
trap2sink 127.0.0.1:{traps} told-5c
trapcommunity early-2d
trapsink 127.0.0.1:{early}
trapcommunity late-6b
exec shell /bin/sh
createUser eve SHA
trapsink
rocommunity=typed-88
"""
SECRETS = ("reader-3f", "writer-9a", "bobs-password", "bobs-secret", "told-5c", "asked-77", "typed-88", "early-2d",
           "late-6b")
BOB = ["-v3", "-lauthPriv", "-ubob", "-aSHA", "-Abobs-password", "-xAES", "-Xbobs-secret"]
READER = ["-v2c", "-creader-3f"]
WRITER = ["-v2c", "-cwriter-9a"]
NAME, OWN, BOOTS = ".1.3.6.1.2.1.1.5.0", ".1.3.6.1.4.1.47219", ".1.3.6.1.6.3.10.2.1.2.0"
ENGINE = ".1.3.6.1.6.3.10.2.1.1.0"

unit = Unit(sys.argv[1], SMALL_MACHINE + "[cameras]\ncamera1 = scene\n")
environment = {**os.environ, "MIBS": ""}
own_folder = unit.environment["TMPDIR"] = unit.path("temporary")
os.mkdir(own_folder)


def ask(program, who, *what, patience="2"):
    station = [program, *who, "-r1", "-t" + patience, "-On", f"127.0.0.1:{161 + unit.offset}", *what]
    return subprocess.run(station, env=environment, capture_output=True, text=True).stdout


def figures(text):
    return {name: int(value) for name, value in re.findall(r"^\S*47219(\S*) = INTEGER: (-?\d+)$", text, re.M)}


def start():
    unit.start()
    unit.wait_for("SNMP: the unit answers")


def console(*lines):
    peer = Telnet(unit)
    peer.read_until(PROMPT)
    return [peer.run(line) for line in lines]


start()
unit.expect(ask("snmpget", ["-v1", "-cpublic"], NAME, patience="0.3") == "", "a new unit answers strangers")

trap_port = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
trap_port.bind(("127.0.0.1", 0))
number = trap_port.getsockname()[1]
trap_port.close()
traps = subprocess.Popen(["snmptrapd", "-C", "-f", "-Lo", "-On", "--disableAuthorization=yes", f"127.0.0.1:{number}"],
                         env=environment, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True)
traps.stdout.readline()  # it listens
early = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
early.bind(("127.0.0.1", 0))
early.settimeout(60)
os.makedirs(unit.path("nvd0/etc"), exist_ok=True)
with open(unit.path("nvd0/etc/snmpd.conf"), "w") as file:
    file.write(CONFIGURATION.format(traps=number, early=early.getsockname()[1]))
console("copy /nvd0/etc/snmpd.conf /mdd0/etc/snmp/snmpd.conf")
unit.cut_power()
start()


def wait_for_trap(last, why, station=traps):
    while f".1.3.6.1.6.3.1.1.5.{last}" not in (line := station.stdout.readline()):
        unit.expect(line, why)


wait_for_trap(1, "nobody hears of the start")
unit.expect(b"early-2d" in early.recv(2000), "a station hears of it with another one's community")

# ---------------------------------------------------------------- what is seen
unit.expect_soon(lambda: figures(ask("snmpwalk", READER, OWN + ".1.3")).get(".1.3.1.2.1", 0) > 0,
                 "no picture was stored")
walk = ask("snmpwalk", READER, OWN)
found = figures(walk)
threads = [name for name in found if name.startswith(".2.2.1.1.")]
unit.expect(len(threads) == found[".2.1.0"] > 50, f"{found.get('.2.1.0')} threads, {len(threads)} rows")
unit.expect('"SNMP"' in walk and '"/MDD0"' in walk, "threads or drives have no names")
unit.expect(found[".4.1.0"] == sum(name.startswith(".4.2.1.1.") for name in found) > 0, "disks")
names = [[int(each) for each in name.split(".")[1:]] for name in re.findall(r"^(\S+) =", walk, re.M)]
unit.expect(names == sorted(names), "the walk isn't in order")
in_bulk = re.findall(r"^(\S+) =", ask("snmpbulkwalk", READER, OWN + ".3"), re.M)
unit.expect(in_bulk == [name for name in re.findall(r"^(\S+) =", walk, re.M) if name.startswith(OWN + ".3.")],
            "a bulk walk finds others")
unit.expect("Such Instance" in ask("snmpget", READER, OWN + ".4.2.1.2.99"), "a disk that isn't there has a name")

# ---------------------------------------------------------------- who may what
unit.expect(ask("snmpget", ["-v2c", "-cwrong"], NAME, patience="0.3") == "", "a wrong community gets an answer")
wait_for_trap(5, "nobody hears of the wrong community")
unit.expect(ask("snmpset", READER, NAME, "s", "taken") == "", "a reader sets the name")
unit.expect(ask("snmpset", WRITER, NAME, "s", "a\tb") == "", "a name with a tab")
unit.expect(ask("snmpset", WRITER, NAME, "i", "1") == "", "a number for a name")
unit.expect('"North gate"' in ask("snmpset", WRITER, NAME, "s", "North gate"), "the name can't be set")
ask("snmpusm", BOB, "create", "carl", "bob")
boots = int(ask("snmpget", BOB, BOOTS).split()[-1])  # what was set before is stored by now
unit.cut_power()
start()
unit.expect('"North gate"' in ask("snmpget", BOB, NAME), "the name or the user has gone with the power")
unit.expect(int(ask("snmpget", BOB, BOOTS).split()[-1]) == boots + 1, "the engine's starts aren't counted")
unit.expect('"carl"' in ask("snmpwalk", BOB, ".1.3.6.1.6.3.15.1.2.2.1.3"), "a user that a station made has gone")

# What is set while the card is away is stored once it is back.
card = unit.path("sd0.img")
os.rename(card, card + "-away")
unit.wait_for("removing disk drive DM0")
unit.expect('"South gate"' in ask("snmpset", WRITER, NAME, "s", "South gate"), "the name can't be set without a card")
unit.wait_for("SNMP: users and engine can't be stored")
os.rename(card + "-away", card)
away = unit.wait_for("Disk drive DM0A mounted as /mdd0")
unit.wait_for("SNMP: users and engine are stored", after=away)
unit.cut_power()
start()
unit.expect('"South gate"' in ask("snmpget", BOB, NAME), "what was set without a card has gone")
unit.expect('"North gate"' in ask("snmpset", WRITER, NAME, "s", "North gate"), "the name can't be set again")
engine = ask("snmpget", BOB, ENGINE)

# A card that comes only after the start brings its users, and the unit is the one that they know.
unit.cut_power()
os.rename(card, card + "-away")
unit.start()
unit.wait_for("system up", 120)
os.rename(card + "-away", card)
unit.wait_for("SNMP: the unit answers")
unit.expect(ask("snmpget", BOB, ENGINE) == engine != "", "a late card's users have gone, or the unit is another one")
unit.cut_power()
start()
boots = int(ask("snmpget", BOB, BOOTS).split()[-1]) - 1

# ---------------------------------------------------------------- the unit asks
own = f"peer=127.0.0.1:{161 + unit.offset}&community=reader-3f&version=2"
unit.expect(b"North gate" in unit.get(f"snmp_get.cgi?{own}"), "snmp_get.cgi")
system = unit.get(f"snmp_walk.cgi?{own}").decode().splitlines()
unit.expect(len(system) > 7 and "3.6.1.2.1.1.1.0 " in system[0] and all("3.6.1.2.1.1." in line for line in system),
            f"snmp_walk.cgi: {system}")
unit.expect(len(unit.get(f"snmp_walk.cgi?{own}&oid={NAME}").splitlines()) == 1, "a walk of one value")
with unit.connect(80) as web:
    web.sendall(b"GET /snmp_get.cgi?peer=127.0.0.1:9&oid=.1.3 HTTP/1.0\r\n\r\n")
    web.settimeout(30)
    unit.expect(b" 400 " in web.recv(1000), "a question without an answer looks like one")
unit.expect(re.match(rb"CPU0: [ \d]\d\.\d, ", unit.get("snmp.cgi?variable=CPU")), "snmp.cgi")
answers = console(f"snmp-get 127.0.0.1:{161 + unit.offset} {NAME} 2 reader-3f", f"snmp-get 127.0.0.1:none {NAME} 1 asked-77")
unit.expect("North gate" in answers[0] and "Nobody answers" in answers[1], f"SNMP-GET: {answers}")

# ---------------------------------------------------------------- what must not get out
for path in "mdd0/var/ucd-snmp/snmpd.conf", "mdd0/var/ucd-snmp/SNMPD~1.CON", "var/ucd-snmp/snmpd.conf_upd":
    unit.expect(b"usmUser" not in unit.get(path), f"{path} shows the users' keys")
ask("snmpset", WRITER, OWN + ".2.100.4.0", "i", "1")
ask("snmpget", READER, NAME)
told = [secret for secret in SECRETS if secret in unit.text]
unit.expect(not told, f"the log tells {told}")
ask("snmpset", WRITER, OWN + ".2.100.4.0", "i", "0")

# ---------------------------------------------------------------- the firewall
if "NETWORK_OF_ITS_OWN" in os.environ:
    def reaches_unit():
        station = f"snmpget -v2c -creader-3f -r1 -t1 10.1.0.9:{161 + unit.offset} {NAME}".split()
        return subprocess.run([*office.enter, *station], env=environment, capture_output=True).returncode == 0

    index = socket.if_nametoindex("lan0")
    ask("snmpset", WRITER, f".1.3.6.1.2.1.2.2.1.7.{index}", "i", "2")
    unit.expect(reaches_unit(), "the office can't ask, or the machine's network was switched off")
    peer = Telnet(unit)
    peer.read_until(PROMPT)
    peer.choose(**{"firewall_open_ip[0]": "10.7.0.0/16"})
    unit.expect(not reaches_unit(), "SNMP passes the firewall by")

    # A station hears of the start though the network comes later, and with it whoever knows its name.
    networks.plug("lan1")
    late = Unit(sys.argv[1], SMALL_MACHINE + "[network]\neth0 = own lan1\n")
    late.start()
    late.wait_for("system up")
    late.cut_power()
    write_files(late, {"etc/snmp/snmpd.conf": "rocommunity reader-3f\ntrap2sink nvr.site:1162 told-5c\n"})
    late.start()
    late.wait_for("SNMP: the unit answers")
    branch = networks.Network("10.2.0")
    station = "snmptrapd -C -f -Lo -On --disableAuthorization=yes udp:1162".split()
    heard = subprocess.Popen([*branch.enter, *station], env=environment, stdout=subprocess.PIPE,
                             stderr=subprocess.DEVNULL, text=True)
    heard.stdout.readline()
    branch.connect("lan1")
    wait_for_trap(1, "nobody hears of a start without network", heard)
    heard.kill()
    late.cut_power()

# ---------------------------------------------------------------- those who mean no good
dice = random.Random(5)
request = bytes.fromhex("302602010104097265616465722d3366a11602040102030402010002010030083006060" "22b060500")
with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as stranger:
    for _ in range(3000):
        packet = bytearray(dice.choice([request, dice.randbytes(dice.randrange(1, 200))]))
        for _ in range(dice.randrange(4)):
            packet[dice.randrange(len(packet))] = dice.randrange(256)
        stranger.sendto(packet, ("127.0.0.1", 161 + unit.offset))
unit.expect('"North gate"' in ask("snmpget", READER, NAME), "random bytes silence it")
unit.expect(int(ask("snmpget", BOB, BOOTS).split()[-1]) == boots + 1, "random bytes restart the unit")
unit.expect(not os.listdir(own_folder), f"files of the library are left: {os.listdir(own_folder)}")
traps.kill()

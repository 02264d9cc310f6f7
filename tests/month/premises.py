"""The site of a month: a unit with cameras, contacts, tills and people, and the book of what it has promised. With a
second unit, that one gives the fifth camera and the fourth zone's relay, and is the second centre."""
import contextlib
import dataclasses
import ftplib
import os
import random
import re
import time
import urllib.error
import urllib.request

from month import peers
from support import networks
from support.card import write_files
from support.disks import format_disk, let_disks_die, record_on
from support.telnet import PROMPT, Telnet
from support.unit import Unit
from support.webcam import Camera

FLASH = "[flash]\ncalibration = 64K\ncalibration2 = 64K\n"
MACHINE = """[board]\ndrive_settle = 1\n[drives]\nsd0 = {card}\nhdd0 = 1G\n[serial]\ncom2 = standard\ncom3 = terminal
[cameras]\ncamera1 = scene\ncamera2 = picture wall.ppm\ncamera3 = scene\ncamera4 = scene\ndome1 = com3\nnetwork = 1
[alarms]\ncontacts = 8\nrelays = 4\n""" + FLASH
OTHER_MACHINE = """[board]\ndrive_settle = 1\ncameras = 2\n[drives]\nsd0 = 256M\n[serial]\ncom2 = standard
[cameras]\ncamera1 = scene\ncamera2 = scene\n""" + FLASH
CARD = {
    "etc/USERS.INI": "[FTP]\nboss = secret\n[Telnet]\nboss = secret\n",
    "etc/secwebuser.ini": "[Guards]\nauth_type = 2\nconnection_type = 2\nobject = /closed\nobject = vrealms.cgi\n"
                          "boss = secret\n",
    "closed/a.txt": "closed", "upgrade/readme.txt": "x", "own/readme.txt": "x",
    "qnc/zones/gate.c": '#include <stdio.h>\nint main(int argc, char **argv) { FILE *f; f = fopen("/nvd0/gate.txt", "a");'
                        ' fprintf(f, "ran\\n"); fclose(f); return 0; }\n',
    "BASIC/SYSTEM.BAS": "10 OPENED=0\n20 EVENT 200, LOCAL_ALARM, 2\n30 SLEEP 60: GOTO 30\n200 OPENED=OPENED+1\n"}
SETTINGS = {
    "alm_enable": 255, "alarm_mode[0]": "333,33556813,333,333", "alarm_relay[0]": "1,2,3,4", "alarm_reporting": 1,
    "alm_seq_duration[0]": "2,2,2,2", "alm_image_protection[0]": "3600,3600,3600,3600", "alarm_script[2]": '"gate.c"',
    "alarm_host0": peers.ADDRESS, "alarm_port0": peers.CENTRE, "short_dial_retry_time": 5, "alarm_exit_time": 0,
    "ti_input_port_type[0]": 2, "ti_input_port[0]": 9100,
    "smtp_mail_server": peers.ADDRESS, "smtp_mail_port": peers.MAIL, "smtp_sender": "a@example.com",
    "smtp_recipient": "b@example.com", "ftp_server": peers.ADDRESS, "ftp_srv_port": peers.FTP, "ftp_username": "karto",
    "ftp_password": "secret", "ftp_addr_max_retry": 0,
    "port_type[2]": 3, "telm_port_protocol[2]": 17, "telm_cam_protocol[0]": 17}
VIDEO = {f"global_{state}_{when}_comp[0]": "4,4,4,4" for state in ("normal", "event") for when in ("unset", "set", "over")}
# A store that goes round every two minutes: all pictures, and nothing is protected.
SMALL_STORE = {"alarm_mode[0]": "269,33556749,269,269", "global_normal_unset_ms[0]": "100,100,100,100",
               "global_normal_set_ms[0]": "100,100,100,100", "global_normal_over_ms[0]": "100,100,100,100"}
PAIR = {"ip_cam_port[4]": 0, "ip_cam_url[4]": '"10.1.0.1"', "ip_cam_number[4]": 1, "cam_mode[4]": 4,
        "alarm_relay_name[3]": '"10.1.0.1"', "alarm_relay[3]": 2, "alarm_host1": "10.1.0.1", "alarm_port1": 2323}

CARDS = "card", "slow card"
STORED_AFTER = 2.5  # seconds after its OK, a promise outlives a power cut


@dataclasses.dataclass
class Alarm:
    zone: int
    when: float  # by the unit's clock
    real: float
    sure: bool  # else it may be missing
    has_card: bool
    has_network: bool
    keeps_event: bool = True


@dataclasses.dataclass
class Hole:
    """Cameras from which nothing needs to be recorded; `end` is None while it lasts."""
    cameras: set
    begin: float
    why: str
    end: float = None


@dataclasses.dataclass
class Period:
    """One in which the unit records, with its clock so far ahead."""
    ahead: float
    begin: float
    end: float = None


class Site:
    def __init__(self, program, seed, pair, say):
        self.say = say
        self.layout = random.Random(seed).choice(["card", "disk", "small"])  # where it records; "small" goes round soon
        card = {"card": "512M", "disk": "256M", "small": "240M"}[self.layout]
        self.has_video = random.Random(f"{seed} video").random() < 0.3
        self.unit = Unit(program, MACHINE.format(card=card))
        self.unit.offset = 0 if pair else 9000
        self.unit.fail = self.broke_off
        self.other = self.plug_other(program) if pair else None
        with open(self.unit.path("wall.ppm"), "w") as wall:
            wall.write("P3 2 1 255  255 0 0  0 0 255\n")
        self.peers = peers.Peers(self.unit.path("depot"), 123 + self.unit.offset)
        self.camera = Camera(0x208040)
        self.is_ready = False
        self.loaner = None
        self.violations = []

        self.ahead = 0
        self.aheads = {0}  # all that it was
        self.closed, self.touched = set(), {}  # contacts, and when each was moved
        self.alarms = []
        self.perhaps = []  # events that may be there, too: zone, from and to by the unit's clock
        self.promises = {}  # (kind, name): (value, since)
        self.saved = None  # the promises that a stick has
        self.holes, self.periods = [], []
        self.away = {}  # what was taken away, and since when: "card", "network", "wall", "camera", "cable"
        self.unstored = []  # since when nothing was, and until when
        self.up_since = self.down_at = 0
        self.said, self.log_read = "", 0  # in earlier starts, and how much of the whole log was looked at
        self.first_figures = None
        self.forgets_relays = False

    def plug_other(self, program):
        self.line = networks.Cable("unit0")
        other = Unit(program, OTHER_MACHINE, network=networks.neighbour())
        other.fail = self.broke_off
        return other

    def spare(self):
        """Another unit, which has worked elsewhere."""
        if self.loaner is None:
            self.loaner = Unit(self.unit.command[-1], OTHER_MACHINE)
            self.loaner.fail = self.broke_off
            self.loaner.start()
            self.loaner.wait_for("system up", 60)
            time.sleep(2)
            self.loaner.cut_power()
        return self.loaner

    def broke_off(self, why):
        raise AssertionError(why)

    def violation(self, what):
        self.violations.append(what)
        self.say("VIOLATION", what)

    def now(self):
        return time.time() + self.ahead

    # ---------------------------------------------------------------- ways to the unit
    def ask(self, path, login=None, data=None, limit=-1, seconds=15):
        """Status and body; 0 and the reason without an answer."""
        keys = urllib.request.HTTPPasswordMgrWithDefaultRealm()
        if login:
            keys.add_password(None, self.unit.url(""), *login)
        web = urllib.request.build_opener(urllib.request.ProxyHandler({}), urllib.request.HTTPDigestAuthHandler(keys))
        try:
            with web.open(self.unit.url(path), data and data.encode(), seconds) as answer:
                return answer.status, answer.read(limit)
        except urllib.error.HTTPError as error:
            return error.code, error.read()
        except (OSError, ValueError) as error:
            return 0, repr(error).encode()

    def run(self, command):
        """What the console printed."""
        console = self.console()
        try:
            return console.run(command)
        finally:
            console.cut()

    def console(self):
        console = Telnet(self.unit)
        console.socket.settimeout(90)  # a very slow card may have two forms to store first
        if not self.is_ready:
            console.read_until(PROMPT)
            return console
        for question, answer in (b"Username: ", "boss\r\n"), (b"Password: ", "secret\r\n"):
            console.read_until(question)
            console.type(answer)
        console.read_until(PROMPT)
        return console

    @contextlib.contextmanager
    def ftp(self):
        with ftplib.FTP() as client:
            client.connect("127.0.0.1", 21 + self.unit.offset, 15)
            client.login("boss", "secret")
            yield client

    @staticmethod
    def wait(is_true, seconds):
        end = time.monotonic() + seconds
        while not (found := is_true()) and time.monotonic() < end:
            time.sleep(0.2)
        return found

    # ---------------------------------------------------------------- the book
    def change(self, kind, name, value, act):
        """What the act answers. Until it has said whether that is good, nobody knows which value holds."""
        old = self.promises.pop((kind, name), None)
        good, answer = act()
        if good:
            self.promises[kind, name] = (value, time.time())
        elif old and "timed out" not in str(answer):  # then it may hold nevertheless
            self.promises[kind, name] = old
        return answer if good else ("refused:", answer)

    def kept(self, kind):
        return {name: value for (each, name), (value, _) in self.promises.items() if each == kind}

    def power_failed(self):
        """What may be lost with it."""
        unstored = [begin for begin, end in self.unstored if end > self.down_at]
        since = min([self.down_at, *unstored, *(self.away[what] for what in CARDS if what in self.away)]) - STORED_AFTER
        self.forgets_relays = "card" in self.away  # which stay on elsewhere until the next alarm
        self.promises = {name: promise for name, promise in self.promises.items() if promise[1] < since}
        for alarm in self.alarms:
            alarm.sure = alarm.sure and alarm.real < since + 0.5

    def take_away(self, what, cameras=(), before=1):
        self.away[what] = time.time()
        if cameras:
            self.holes.append(Hole(set(cameras), time.time() - before, what))

    def bring_back(self, what, seconds=0):
        """After so many seconds all is as before."""
        begin = self.away.pop(what)
        if what in CARDS:
            self.unstored.append((begin, time.time() + 11))  # events are tried again every ten seconds
        for hole in self.holes:
            if hole.why == what and hole.end is None:
                hole.end = time.time() + seconds

    def has_hole(self, camera, when):
        return any(camera in hole.cameras and hole.begin - 3 <= when <= (hole.end or time.time()) + 3 for hole in self.holes)

    # ---------------------------------------------------------------- the unit goes and comes
    def set_up(self):
        unit = self.unit
        unit.start()
        unit.wait_for("system up", 60)
        if self.layout == "disk":
            console = self.console()
            format_disk(console, "DH0")
            record_on(console, ["/hdd0/video"])
            console.run("sync")
        time.sleep(1)
        unit.cut_power()
        write_files(unit, CARD)
        let_disks_die(unit)
        unit.start()
        unit.wait_for("system up", 60)
        self.is_ready = True
        self.run("$M\\MAX_REBOOT\\255")
        self.run("$M\\SAVE")
        settings = {**SETTINGS, "cam_mode[4]": 3, "ip_cam_type[4]": '"JPEG"', "ip_cam_url[4]": '"127.0.0.1"',
                    "ip_cam_port[4]": self.camera.port}
        if self.other:
            self.other.start()
            self.other.wait_for("system up", 60)
            self.other.get("x.frm?builtin_alm_recv=1&gen_alarm_duration[4]=1&max_reboot=255")
        for more, is_wanted in (VIDEO, self.has_video), (SMALL_STORE, self.layout == "small"), (PAIR, self.other):
            settings |= more if is_wanted else {}
        with open(unit.path("nvd0/set.sfm"), "w") as form:
            form.writelines(f"{name}={value}\r\n" for name, value in settings.items())
        if "complete" not in (answer := self.run("parseform /nvd0/set.sfm")):
            self.broke_off(answer)
        time.sleep(4)
        self.up_since = time.time()
        self.periods = [Period(0, time.time())]

    def goes_down(self):
        self.down_at = time.time()
        self.periods[-1].end = self.down_at - 1.5

    def came_up(self):
        """Contacts that are still closed may alarm again."""
        self.up_since = time.time()
        self.perhaps += [(zone, self.down_at + self.ahead - 2, self.now() + 20) for zone in self.closed]
        self.periods.append(Period(self.ahead, time.time() + 4))
        return f"{self.up_since - self.down_at:.1f} s"

    def write_contacts(self):
        with open(self.unit.path("contacts.new"), "w") as file:
            file.write(",".join(map(str, sorted(self.closed))) + "\n")
        os.replace(self.unit.path("contacts.new"), self.unit.path("contacts"))

    def relays(self, unit=None):
        with open((unit or self.unit).path("relays")) as file:
            return file.read().strip()

    def events(self):
        """Their fields, as the event list has them."""
        text = self.ask("events.cgi?format=csv&listlength=-5000")[1].decode("latin-1")
        return [line.split(", ") for line in text.splitlines() if line.count(", ") > 8]

    def setting(self, name):
        text = self.ask(f"x.frm?{urllib.request.quote(name)}")[1].decode("latin-1").strip().partition("=")[2].rstrip("&")
        index = re.search(r"\[(\d+)\]$", name)
        values = re.findall(r'"[^"]*"|[^,]+', text)
        return (values[int(index[1])] if index and len(values) > int(index[1]) else text).strip('"')

"""What happens in a month. Each act is done by somebody to a running unit, and says what the unit answered; the table
at the end tells how often it comes."""
import ftplib
import hashlib
import io
import os
import random
import re
import socket
import struct
import subprocess
import threading
import time
import zipfile

from month import peers
from month.premises import Alarm, Period
from support import networks

NUMBERS = {"tx_rate": 2000, "alm_preview[9]": 99, "ftp_schedule": 80000, "alm_seq_duration[8]": 500,
           "gen_alarm_duration[5]": 99, "text_timeout": 999, "alarm_entry_time": 99, "dial_retry_limit": 99}
TEXTS = ["alarm_title[9]", "c_title[2]", "smtp_sender", "sms_destination", "ftp_user_remote_folder"]


# ---------------------------------------------------------------- alarms and tills
def move_contact(site, zone):
    time.sleep(max(site.touched.get(zone, 0) + 1.2 - time.time(), 0))  # it shall not count as chattering
    site.closed ^= {zone}
    site.write_contacts()
    site.touched[zone] = time.time()
    if zone not in site.closed:
        return f"{zone} opened"
    site.forgets_relays = site.forgets_relays and (zone != 4 or "card" in site.away)
    site.alarms.append(Alarm(zone, site.now(), time.time(), sure=time.time() > site.up_since + 4,
                             has_card="card" not in site.away, has_network="network" not in site.away))
    return f"{zone} closed"


def door(site, chance):
    return move_contact(site, chance.randint(1, 4))


def doors(site, chance):
    return [move_contact(site, zone) for zone in chance.sample(range(1, 5), 3)]


def till(site, chance):
    word = f"T{chance.randrange(10**8):08}"
    with site.unit.connect(9100) as line:
        line.sendall(f"TEA {word}\r\n".encode())
    if "card" not in site.away:
        site.promises["till", word] = (True, time.time())
    return word


# ---------------------------------------------------------------- people who look and steer
def picture_at(site, when, camera):
    return site.ask(f"replay_pic.cgi?id={when % 999 + 1}&cam={camera}&control=play&fields=1&time={when}", limit=2_000_000)[1]


def play(site, chance):
    return len(picture_at(site, int(site.now()) - chance.randint(3, 60), chance.randint(1, 4)))


def watch(site, chance):
    camera = chance.randint(1, 5)
    peers.start(lambda: site.ask(f"display_pic.cgi?cam={camera}", limit=3_000_000, seconds=20))
    return camera


def dome(site, chance):
    keys = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    to = ("127.0.0.1", 1025 + site.unit.offset)
    keys.sendto(b"*201" + chance.choice([b"4", b"6", b"2", b"8"]), to)
    time.sleep(chance.uniform(0.1, 1))
    keys.sendto(b"#", to)


def protect(site, chance):
    when = int(site.now()) - chance.randint(5, 40)
    until = int(site.now()) + 86400 * 20

    def ask():
        text = site.ask(f"vparts.cgi?mode=protect&time={when}&range=3&expiry={until}")[1]
        return b"will be write protected" in text and b"except" not in text, plain(text)
    return site.change("protected", when, until, ask)


def plain(page):
    return re.sub(rb"<[^>]*>|\s+", b" ", page)[-100:].strip()


# ---------------------------------------------------------------- administrators
def set_value(site, chance):
    name = chance.choice([*NUMBERS, *TEXTS])
    value = str(chance.randint(1, NUMBERS[name])) if name in NUMBERS else f"V{chance.randrange(10**6)}"
    road = chance.choice([by_form, by_page, by_post, by_script])
    return road.__name__, name, value, site.change("setting", name, value, lambda: road(site, name, value))


def by_form(site, name, value):
    with open(site.unit.path("nvd0/one.sfm"), "w") as form:
        form.write(f'{name}="{value}"\r\n' if "[" in name and name in TEXTS else f"{name}={value}\r\n")
    answer = site.run("parseform /nvd0/one.sfm")
    return "complete" in answer, answer


def by_script(site, name, value):
    with open(site.unit.path("nvd0/set.c"), "w") as script:
        script.write(f'int main() {{ printf("<%d>", setsysvar("{name}", "{value}")); return 0; }}\n')
    answer = site.run("qnc /nvd0/set.c")
    return bool(re.search("<[01]>", answer)), answer


def by_page(site, name, value):
    answer = site.ask(f"x.frm?{name}={value}")
    return answer[0] == 200 and b"refused" not in answer[1], answer


def by_post(site, name, value):
    answer = site.ask("x.frm", data=f"{name}={value}")
    return answer[0] == 200 and b"refused" not in answer[1], answer


def account(site, chance):
    name, password = chance.choice(["ann", "bob", "eve"]), f"p{chance.randrange(10**6)}"
    known = site.kept("account").get(name)
    if known and chance.random() < 0.5:
        what, password = "delete=1", None
    else:
        what = "password=" + hashlib.md5(f"{name}:Guards:{password}".encode()).hexdigest()
    key = "user" if known else "username"

    def ask():
        text = site.ask(f"useradmin.cgi?realm=Guards&{key}={name}&{what}")[1]
        return re.search(rb"has been added|been changed|deleted|removed", text, re.I) is not None, plain(text)
    answer = site.change("account", name, password, ask)
    if password is None and answer[0] == "refused:":  # he is shut out all the same, if only until the next start
        site.promises.pop(("account", name), None)
    return name, password, answer


def timer(site, chance):
    second = int(site.now()) % 86400
    times = [(second - 600) % 86400, (second + 7200) % 86400]
    chance.shuffle(times)
    form = "&".join(f"{name}[0]=" + ",".join([str(value)] * 7) for name, value in zip(("timer_set", "timer_unset"), times))

    def ask():
        answer = site.ask(f"x.frm?{form}&timer_enable=3")
        return answer[0] == 200, answer[0]
    return times, site.change("timer", "", tuple(times), ask)


def upload(site, chance):
    name, data = f"f{chance.randrange(9)}.bin", chance.randbytes(chance.randrange(1, 400_000))
    return name, len(data), site.change("file", name, data, lambda: store(site, f"/mdd0/own/{name}", data))


def store(site, path, data):
    try:
        with site.ftp() as client:
            answer = client.storbinary(f"STOR {path}", io.BytesIO(data))
        return True, answer
    except (OSError, ftplib.Error, EOFError) as error:
        return False, repr(error)


def upgrade(site, chance):
    text = f"new {chance.randrange(10**6)}".encode()
    data = io.BytesIO()
    with zipfile.ZipFile(data, "w") as zipped:
        zipped.writestr("pages/new.txt", text)

    def bring():
        good, answer = store(site, "/mdd0/upgrade/upgrade_new.zip", data.getvalue())
        return good, (answer, good and restart(site, chance))
    return site.change("page", "pages/new.txt", text, bring)


def administrators(site, chance):
    """Two of them at once."""
    answers = []
    whats = chance.sample([set_value, account, timer, upload, protect], 2)
    both = [threading.Thread(target=lambda own=what, luck=random.Random(chance.random()): answers.append(own(site, luck)))
            for what in whats]
    for each in both:
        each.start()
    for each in both:
        each.join()
    return answers


def motion(site, chance):
    return site.ask(f"x.frm?vmd_mode[3]=17&vmd_enable[0]={chance.choice([0, 8])}")[0]


def script(site, chance):
    with open(site.unit.path("nvd0/busy.c"), "w") as file:
        file.write('int main() { int i; char t[80]; for (i = 0; i < 200; i++) { getsysvar("tx_rate", t); sleep(1); }'
                   ' return 0; }\n')
    return site.run("qncexec /nvd0/busy.c")[-60:].strip()


# ---------------------------------------------------------------- what leaves the unit
def archive(site, chance):
    return site.run("archftp")[-60:].strip()


def format_image(path, size):
    subprocess.run(["truncate", "-s", size, path], check=True)
    subprocess.run(["mkfs.vfat", "-F", "32", path], check=True, capture_output=True)


def stick(site):
    """Puts it in, if it isn't there."""
    path = site.unit.path("usb0.img")
    if not os.path.exists(path):
        if not os.path.exists(path + ".out"):
            format_image(path + ".out", "400M")
        os.rename(path + ".out", path)
    return site.wait(lambda: "UDD0" in site.run("mount list").upper(), 15)


def stick_out(site, chance):
    path = site.unit.path("usb0.img")
    if os.path.exists(path):
        os.rename(path, path + ".out")


def evening(site, chance):
    """An officer wants the last seconds of all cameras."""
    stick(site)
    end = int(site.now())
    ranges = f"{end - 20}-{end}-FFFFFFFF-FFFFFFFF"
    return site.ask(f"manual_archive.cgi?destination=drive&request=archive&ranges={ranges}")[1][:100]


def save(site, chance):
    stick(site)
    answer = site.run("$M\\FORMFILE\\USB\\SAVE").strip()
    if "P\\OK" in answer:
        site.saved = {key: value for key, (value, _) in site.promises.items() if key[0] in ("setting", "timer")}
    return answer


def restore(site, chance):
    if site.saved is None or not stick(site):
        return "nothing saved"
    before = {key: site.promises.pop(key) for key in list(site.promises) if key[0] in ("setting", "timer")}
    answer = site.run("$M\\FORMFILE\\USB\\RESTORE").strip()
    if "P\\OK" in answer or "card" in site.away and "COPYING" in answer:  # it holds, though it can't be stored yet
        site.promises |= {key: (value, time.time()) for key, value in site.saved.items()}
    else:
        site.promises |= before
    return answer


# ---------------------------------------------------------------- what goes away and comes back
def has_card(site):
    return "MDD0" in site.run("mount list").upper()


def card(site, chance):
    path = site.unit.path("sd0.img")
    if "card" not in site.away:
        site.take_away("card", range(5) if site.layout != "disk" else (), before=2)
        os.rename(path, path + ".out")
        return "out"
    os.rename(path + ".out", path)
    there = site.wait(lambda: has_card(site), 15)
    site.bring_back("card", 6)
    return "back", bool(there)


def camera(site, chance):
    wall = site.unit.path("wall.ppm")
    if "camera" not in site.away:
        site.take_away("camera", [1])
        os.rename(wall, wall + ".out")
        return "2 gone"
    os.rename(wall + ".out", wall)
    site.bring_back("camera", 12)
    return "2 back"


def network_camera(site, chance):
    if "network camera" not in site.away:
        site.take_away("network camera", [4])
        site.camera.pull()
        return "5 gone"
    site.camera.plug()
    site.bring_back("network camera", 25)
    return "5 back"


def network(site, chance):
    """The way to centre, depot and mail server."""
    is_cut = "network" in site.away
    networks.run(f"ip route {'del' if is_cut else 'add'} unreachable {peers.ADDRESS}/32 table local")
    site.bring_back("network") if is_cut else site.take_away("network")
    return "back" if is_cut else "cut"


def cable(site, chance):
    """To the other unit."""
    is_cut = "cable" in site.away
    networks.run(f"ip link set unit0 {'up' if is_cut else 'down'}")
    site.bring_back("cable", 25) if is_cut else site.take_away("cable", [4])
    return "back" if is_cut else "cut"


def bad_line(site, chance):
    """The way to the other unit is slow, and each twentieth packet gets lost."""
    is_bad = "good line" in site.away
    site.line.passes = peers.good_line if is_bad else peers.bad_line
    site.bring_back("good line", 25) if is_bad else site.take_away("good line", [4])
    return "good" if is_bad else "bad"


def other_cut(site, chance):
    """The other unit loses its power for a moment."""
    site.take_away("other unit", [4])
    site.other.cut_power()
    time.sleep(chance.uniform(0, 2))
    site.other.start()
    site.other.wait_for("system up", 60)
    site.bring_back("other unit", 25)


def clock(site, chance, seconds=None):
    """A time server corrects it. An alarm that goes on then has two events."""
    site.peers.clock_ahead += seconds or chance.choice([-300, -120, -61, 61, 180, 600, 3600])
    site.periods[-1].end = time.time() - 1
    if site.layout == "small":  # each step takes a partition, so that it goes round sooner
        site.promises = {key: promise for key, promise in site.promises.items() if key[0] != "till"}
    answer = site.run("sntp 127.0.0.1 set")
    if "adjusted" in answer:
        site.ahead = site.peers.clock_ahead
        site.aheads.add(site.ahead)
        for key in [key for key in site.promises if key[0] == "protected"]:  # its end is stored anew
            site.promises[key] = (site.promises[key][0], time.time())
        going_on = site.closed | {zone for zone, when in site.touched.items() if time.time() - when < 4}
        begun = site.touched | {alarm.zone: alarm.real for alarm in site.alarms}
        site.perhaps += [(zone, begun[zone] + site.ahead - 8, site.now() + 5) for zone in going_on]
        for alarm in site.alarms:
            alarm.sure = alarm.sure and time.time() - alarm.real > 2
    site.peers.clock_ahead = site.ahead
    site.periods.append(Period(site.ahead, time.time() + 2))
    return answer.strip()[-70:]


def mistyped_date(site, chance):
    """A year off, until somebody sees it."""
    wrong = chance.choice([-1, 1]) * 365 * 86400
    before = site.ahead
    answer = clock(site, chance, wrong)
    time.sleep(chance.uniform(1, 5))
    return answer, clock(site, chance, before - site.ahead) if site.ahead != before else ""


def slow_card(site, chance):
    """Each of its commands takes its time."""
    order = site.unit.path("sd0.img.slow")
    if "slow card" not in site.away:
        site.take_away("slow card", range(5) if site.layout != "disk" else ())
        with open(order, "w") as file:
            file.write("0.1")
        return "slow"
    os.remove(order)
    site.bring_back("slow card", 6)
    return "as before"


def restart(site, chance):
    if "card" in site.away:
        card(site, chance)  # a start without it makes a blank one
    site.goes_down()
    if "slow card" in site.away:
        site.power_failed()  # a restart waits only ten seconds for it
    for alarm in site.alarms:
        alarm.sure = alarm.sure and site.down_at - alarm.real > 1
    said = len(site.unit.text)
    site.ask("mci.cgi?result=1&cmd=M%5CSHUTDOWN%5CRESET")
    site.unit.wait_for("system up", 90, said)
    return site.came_up()


def cut(site, chance, meanwhile=None):
    site.goes_down()
    site.power_failed()
    site.unit.cut_power()
    time.sleep(chance.uniform(0, 3))
    if "card" in site.away:
        os.rename(site.unit.path("sd0.img.out"), site.unit.path("sd0.img"))
        site.bring_back("card", 6)
    if meanwhile:
        meanwhile()
    site.said += site.unit.text
    site.unit.start()
    site.unit.wait_for("system up", 90)
    return site.came_up()


def cut_during(site, chance):
    """The power fails while the unit does something: what that changes may hold or not."""
    what = chance.choice([upload, account, restore, archive, evening, save, set_value, protect, timer])

    def do():
        try:
            what(site, chance)
        except (OSError, EOFError, AssertionError):
            pass
    doing = threading.Thread(target=do, daemon=True)
    begin = time.time()
    doing.start()
    time.sleep(chance.uniform(0.01, 0.7))
    answer = cut(site, chance)
    doing.join(20)
    site.promises = {key: promise for key, promise in site.promises.items() if promise[1] < begin}
    return what.__name__, answer


# ---------------------------------------------------------------- another unit's hardware
def exchange_cards(one, other):
    os.rename(one.path("sd0.img"), one.path("card"))
    os.rename(other.path("sd0.img"), one.path("sd0.img"))
    os.rename(one.path("card"), other.path("sd0.img"))


def visitor(site, chance):
    """Is it the card or the slot? Somebody tries another unit's or a new one, and life goes on meanwhile."""
    if "card" not in site.away:
        card(site, chance)
    slot, other = site.unit.path("sd0.img"), site.spare().path("sd0.img")
    if chance.random() < 0.5:
        other = site.unit.path("new.img")
        format_image(other, "240M")
    site.wait(lambda: not has_card(site), 15)
    os.rename(other, slot)
    site.wait(lambda: has_card(site), 15)
    before = len(site.alarms)
    answers = os.path.basename(other), set_value(site, chance), account(site, chance), door(site, chance)
    for alarm in site.alarms[before:]:
        alarm.keeps_event = False  # it lies on that card
    time.sleep(chance.uniform(0, 5))
    os.rename(slot, other)
    site.wait(lambda: not has_card(site), 15)
    return answers, card(site, chance)


def loan(site, chance):
    """While the unit is repaired another one, with fewer cameras, works with its card."""
    spare = site.spare()

    def work():
        spare.offset = site.unit.offset
        with open(spare.path("battery"), "r+b") as battery:  # somebody has set its clock
            battery.write(struct.pack("<q", int(site.ahead * 1000)))
        exchange_cards(site.unit, spare)
        spare.start()
        spare.wait_for("system up", 60)
        time.sleep(chance.uniform(1, 9))
        spare.cut_power()
        exchange_cards(site.unit, spare)
    return cut(site, chance, work)


ACTS = {  # how often, who does it
    "door": (14, door), "doors": (4, doors), "till": (5, till),
    "play": (4, play), "watch": (3, watch), "dome": (3, dome), "protect": (4, protect),
    "set": (9, set_value), "account": (4, account), "timer": (3, timer), "upload": (4, upload), "upgrade": (1, upgrade),
    "administrators": (3, administrators), "motion": (2, motion), "script": (2, script),
    "archive": (3, archive), "evening": (2, evening), "stick_out": (1, stick_out),
    "save": (2, save), "restore": (2, restore),
    "card": (5, card), "camera": (3, camera), "network_camera": (3, network_camera), "network": (4, network),
    "clock": (4, clock), "mistyped_date": (1, mistyped_date), "slow_card": (2, slow_card),
    "restart": (2, restart), "cut": (4, cut), "cut_during": (4, cut_during),
    "visitor": (2, visitor), "loan": (1, loan)}
WITH_OTHER_UNIT = {"cable": (4, cable), "bad_line": (3, bad_line), "other_cut": (2, other_cut)}

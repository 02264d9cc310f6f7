"""What must hold whenever the site has come to rest. Each check says what doesn't; the table at the end tells why."""
import io
import os
import random
import re
import socket
import subprocess
import time

from month import acts
from month.premises import Period


def rest(site):
    """All that went away comes back, doors close, and the unit gets the time to finish."""
    for what, back in {"slow card": acts.slow_card, "card": acts.card, "network": acts.network, "camera": acts.camera,
                       "network camera": acts.network_camera, "cable": acts.cable, "good line": acts.bad_line}.items():
        if what in site.away:
            site.say("   at rest:", what, back(site, random))
    if site.other:
        wanted = "2" if 4 in site.closed else ""
        if not site.forgets_relays and not site.wait(lambda: site.relays(site.other) == wanted, 25):
            site.violation(f"the other unit's relays are {site.relays(site.other)!r}, not {wanted!r}")
    for zone in sorted(site.closed):
        acts.move_contact(site, zone)
    time.sleep(12)  # events that wait for a card are tried again every ten seconds
    if site.layout == "small":  # by then it has overwritten what is older
        oldest = time.time() - 45
        site.alarms = [alarm for alarm in site.alarms if alarm.real > oldest]
        site.promises = {key: promise for key, promise in site.promises.items() if key[0] != "till" or promise[1] > oldest}


def alarms_are_events(site):
    events = site.events()
    for zone in range(1, 5):
        left = [event for event in events if event[2] == f"Zone {zone}" and event[-1].strip() == "1"]
        for alarm in sorted((each for each in site.alarms if each.zone == zone), key=lambda each: not each.sure):
            late = 2 if alarm.sure else 5  # in whole seconds
            own = next((event for event in left if -3 <= int(event[3]) - alarm.when <= late), None)
            if own:
                left.remove(own)
                is_to_come = int(own[3]) > site.now() - 10  # by a clock that was set back
                may_lack = is_to_come or site.layout == "small" or not alarm.sure or site.has_hole(zone - 1, alarm.real)
                if own[5].strip(",") != "exists" and not may_lack:
                    yield f"the event has no pictures: {own}"
            elif alarm.sure and alarm.keeps_event:
                yield f"no event of {alarm}"
        for event in left if site.layout != "small" else []:
            when = int(event[3])
            if not any(zone == whose and begin <= when <= end for whose, begin, end in site.perhaps):
                site.perhaps.append((zone, when, when))
                yield f"nobody made the event {event}"


def alarms_are_told(site):
    told = [(name, when) for name, when in site.peers.reports]
    if site.other:  # a report goes to one of both centres
        text = site.other.get("events.cgi?format=csv&listlength=-999").decode("latin-1")
        told += [(line.split(", ")[2], None) for line in text.splitlines() if line.count(", ") > 8]
    for alarm in site.alarms:
        own = [when for name, when in told if name == f"Zone {alarm.zone}"]
        if alarm.sure and not any(when is None or abs(when - alarm.when) <= 3 for when in own):
            yield f"no report of {alarm}"


def told_once(site, zone, count, has_way):
    """`count` mails or runs of a script: one for each alarm."""
    alarms = [alarm for alarm in site.alarms if alarm.zone == zone]
    least = sum(1 for alarm in alarms if alarm.sure and has_way(alarm))
    most = len(alarms) + sum(1 for whose, _, _ in site.perhaps if whose == zone)
    if site.layout != "small" and not least <= count <= most:
        yield f"zone {zone}: {count} for {least} to {most} alarms"


def mails_come(site):
    yield from told_once(site, 2, sum(b"Zone 2" in mail for mail in site.peers.mails), lambda alarm: alarm.has_network)


def scripts_run(site):
    ran = 0
    if os.path.exists(site.unit.path("nvd0/gate.txt")):
        with open(site.unit.path("nvd0/gate.txt")) as file:
            ran = len(file.readlines())
    yield from told_once(site, 3, ran, lambda alarm: alarm.has_card)


def recorded(site):
    """The partitions' lines, and for each camera the unit's times of its pictures."""
    lines = [line.split(", ") for line in site.ask("vparts.cgi?format=csv")[1].decode().splitlines() if line]
    rows = [line.split(", ") for line in site.ask("vrealms.cgi", ("boss", "secret"))[1].decode().splitlines()]
    realms = {row[1].strip("/"): row[0] for row in rows if len(row) > 1}
    times = {camera: [] for camera in range(5)}
    for line in lines:
        realm = realms.get(line[1].split("\\")[1].lower(), "0")
        for row in site.ask(f"vindex.cgi?realm={realm}&fileno={int(line[2][-9:-4])}&format=csv")[1].decode().splitlines():
            row = row.split(", ")
            if len(row) > 5:
                times[int(row[1])].append(int(row[3]) + int(row[4]) / 1000)
    return lines, times


def excused(site, camera, begin, end):
    """Seconds in which it was away."""
    return sum(max(min(end, hole.end or end) - max(begin, hole.begin), 0) for hole in site.holes if camera in hole.cameras)


def recording_goes_on(site):
    _, times = recorded(site)
    site.periods[-1].end = time.time() - 2
    for period in site.periods[-1:] if site.layout == "small" else site.periods:
        begin = max(period.begin, period.end - 45) if site.layout == "small" else period.begin
        for camera, all_times in times.items():
            last = begin
            for when in [*sorted(t - period.ahead for t in all_times if begin < t - period.ahead < period.end), period.end]:
                if when - last - excused(site, camera, last, when) > 4:
                    yield f"camera {camera + 1}: nothing for {when - last:.1f} s from {last + period.ahead:.1f} on"
                last = when
    site.periods = [Period(site.ahead, time.time() - 2)]


def right_moment_plays(site):
    lines, times = recorded(site)
    for _ in range(12):
        camera = random.randrange(4)
        own = [when for when in times[camera] if when <= site.now()]  # what is later counts as the present
        if not (own := own[-400:] if site.layout == "small" else own):
            continue
        when = int(random.choice(own))
        text = acts.picture_at(site, when, camera + 1)
        # Behind those that a video's picture needs.
        found = (re.findall(rb"Number: (\d+).*?Date: (\S+).*?Time: (\S+)", text, re.DOTALL) or [()])[-1]
        shown = found and time.mktime(time.strptime(b" ".join(found[1:]).decode(), "%d/%m/%Y %H:%M:%S"))
        # Of a time that came twice the last recording counts, unless the camera was away there for more than a minute.
        came_twice = sum(int(line[3]) <= when <= int(line[4]) for line in lines) > 1
        if not found or int(found[0]) != camera + 1 or abs(shown - when) > (61 if came_twice else 2):
            yield f"camera {camera + 1} at {when} plays {found}, {len(text)} bytes"


def protection_holds(site):
    lines, _ = recorded(site)
    for when, until in site.kept("protected").items():
        holding = [line for line in lines if int(line[3]) <= when + 3 and when <= int(line[4])]
        if not any(int(line[5]) >= until - 7200 for line in holding):
            yield f"{when} isn't protected any more: {holding}"
        elif all(len(acts.picture_at(site, when, camera)) < 1000 for camera in (1, 3)):
            yield f"protected {when} can't be played"


def settings_hold(site):
    for name, value in site.kept("setting").items():
        if (found := site.setting(name)) != value:
            yield f"{name} is {found!r}, not {value!r}"


def accounts_hold(site):
    for name, password in {"boss": "secret", **site.kept("account")}.items():
        status, _ = site.ask("closed/a.txt", (name, password or "x"))
        if (status == 200) != bool(password):
            yield f"{name} with {password} gets {status}"
    for path in "closed/a.txt", "vrealms.cgi":
        if (status := site.ask(path)[0]) != 401:
            yield f"{path} gives strangers {status}"


def files_hold(site):
    for name, data in site.kept("file").items():
        found = io.BytesIO()
        with site.ftp() as client:
            client.retrbinary(f"RETR /mdd0/own/{name}", found.write)
        if found.getvalue() != data:
            yield f"{name}: {len(data)} bytes, now {len(found.getvalue())}: {found.getvalue()[:40]}"
    for path, data in site.kept("page").items():
        if (found := site.ask(path)[1]) != data:
            yield f"{path} is {found[:40]}, not {data}"


def till_lines_are_found(site):
    for word in site.kept("till"):
        if (count := site.ask(f"display_text.cgi?text={word}")[1].count(word.encode())) != 1:
            yield f"{word} is there {count} times"


def nothing_stays_on(site):
    if site.relays():
        yield f"relays {site.relays()} are on"
    if site.other and not site.forgets_relays and not site.wait(lambda: site.relays(site.other) == "", 15):
        yield f"the other unit's relays {site.relays(site.other)} are on"
    if os.path.exists(site.unit.path("dome1")):
        with open(site.unit.path("dome1")) as file:
            if any(float(speed) for speed in file.readline().split()[4:7]):
                yield "the dome turns"


def timer_decides(site):
    for at, until in site.kept("timer").values():
        second = int(site.now()) % 86400
        wanted = at <= second < until if at < until else not until <= second < at
        if site.setting("system_set") != str(int(wanted)) and min(abs(second - at), abs(second - until)) > 70:
            yield f"system_set isn't {int(wanted)} at {second}, with {at} to {until}"


SERVICES = {  # by port: what a client says, and hears
    21: (b"", b"220"), 22: (b"", b"SSH-"), 23: (b"", b"Username"), 90: (b"GET /still.png HTTP/1.0\r\n\r\n", b"200"),
    554: (b"OPTIONS rtsp://localhost/VideoInput/1/ RTSP/1.0\r\nCSeq: 1\r\n\r\n", b"200 OK")}


def services_answer(site):
    for port, (said, answer) in SERVICES.items():
        heard = b""
        try:
            with socket.create_connection(("127.0.0.1", port + site.unit.offset), 10) as peer:
                peer.sendall(said)
                while answer not in heard and (more := peer.recv(200)):
                    heard += more
        except OSError as error:
            heard += repr(error).encode()
        if answer not in heard:
            yield f"port {port} answers {heard}"
    for camera in range(1, 6):
        status, picture = site.ask(f"display_pic.cgi?cam={camera}&fields=1")
        if len(picture) < 1000:
            yield f"camera {camera} isn't shown: {status} {picture[:80]}"
    page = subprocess.run(["curl", "-sk", "--max-time", "10", site.unit.url("index.html", "https")], capture_output=True)
    if not page.stdout:
        yield "HTTPS doesn't answer"


def log_is_clean(site):
    log = site.said + site.unit.text
    text, site.log_read = log[site.log_read:], len(log)
    faults = re.compile(r"assert|Except:|unknown error|deadlock|overflow|out of memory|corrupt", re.I)
    for line in text.splitlines():
        if faults.search(line) and "USER_LOG" not in line:
            yield line[:200]


def unit_stays_small(site):
    folder = f"/proc/{site.unit.process.pid}"

    def ticks():
        with open(f"{folder}/stat") as file:
            return sum(map(int, file.read().rpartition(")")[2].split()[11:13]))
    with open(f"{folder}/status") as file:
        status = dict(line.split(":\t", 1) for line in file if ":\t" in line)
    before = ticks()
    time.sleep(3)
    figures = {"MB": int(status["VmRSS"].split()[0]) // 1024, "threads": int(status["Threads"]),
               "files": len(os.listdir(f"{folder}/fd")), "load": (ticks() - before) / 300}
    site.say("  ", figures)
    site.first_figures = site.first_figures or figures
    most = {"MB": 250, "threads": site.first_figures["threads"] + 20, "files": site.first_figures["files"] + 30, "load": 0.5}
    if any(figures[name] > limit for name, limit in most.items()):
        yield f"it grows from {site.first_figures} to {figures}"


HOLDS = [
    ("each alarm is an event with pictures, and nothing else is", alarms_are_events),
    ("a centre gets each alarm, whatever was cut meanwhile", alarms_are_told),
    ("zone 2 sends a mail for each alarm", mails_come),
    ("zone 3 runs its script for each alarm", scripts_run),
    ("all cameras are recorded whenever the unit is on", recording_goes_on),
    ("replay shows the camera and the second that were asked for", right_moment_plays),
    ("what somebody protected stays", protection_holds),
    ("settings are what the last one to change them was told", settings_hold),
    ("only those who have an account get in", accounts_hold),
    ("files and upgrades stay whole", files_hold),
    ("till lines are found", till_lines_are_found),
    ("at rest no siren sounds and no dome turns", nothing_stays_on),
    ("the timer's state holds, also after restarts and with another clock", timer_decides),
    ("every service answers", services_answer),
    ("the log names no fault of the program", log_is_clean),
    ("memory, threads and files don't grow", unit_stays_small)]


def month_ends(site):
    """An officer gets what he asks for, and every event gets to the depot."""
    unseen = [alarm.when for alarm in site.alarms if site.has_hole(alarm.zone - 1, alarm.real)]

    def has_pictures(event):
        when, camera = int(event[3]), int(event[2].split()[-1]) - 1
        if site.layout == "small" and when < site.now() - 45:
            return False
        has_hole = any(site.has_hole(camera, when - ahead) for ahead in site.aheads)
        return not has_hole and not any(abs(each - when) < 4 for each in unseen)

    def left():
        return [event for event in site.events() if event[-3] == "1" and "over" not in event[5]
                and int(event[3]) + int(event[7]) < site.now() - 15 and has_pictures(event)]

    def progress():
        return site.ask("manual_archive.cgi?destination=drive&request=progress")[1]

    def files():
        return subprocess.run(["mdir", "-/", "-b", "-i", site.unit.path("usb0.img"), "::"], capture_output=True).stdout
    site.say("the officer:", acts.evening(site, random))
    # A small store may go on over what it shall copy: a time that is there twice, since the clock was set back.
    end = b"State 32, code" if site.layout == "small" else b"State 32, code 0"
    if not site.wait(lambda: end in progress(), 60):
        yield f"the stick doesn't get the evening: {progress()[:200]}"
    elif b".par" not in files().lower():
        yield "the evening isn't on the stick"
    for _ in range(2):  # a file that was being written comes with the second run
        site.run("archftp")
        if site.wait(lambda: not left(), 40):
            return
    yield f"not archived: {left()[:4]}"

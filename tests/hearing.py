#!/usr/bin/env python3
"""Tones at the unit's inputs are heard by viewers, in recordings, by players and by other machines, each
by those who may; and what other machines send takes no harm."""
import base64
import cmath
import random
import socket
import struct
import subprocess
import sys
import time
import urllib.parse

from support import networks
from support.card import write_files
from support.adpcm import decode, pitch
from support.unit import SMALL_MACHINE, Unit

networks.enter()  # sound has ports of its own, which no offset moves
networks.plug("unit0")
site = networks.Network("10.1.0", serves=False)
site.connect("unit0")
site.run("ip link set lo up")
networks.run("ip address add 10.1.0.50/24 dev unit0")
networks.run("ip link set unit0 up")
TONES = {0: 440, 1: 1000}

unit = Unit(sys.argv[1], SMALL_MACHINE + """[board]
cameras = 2
[cameras]
camera1 = scene
camera2 = scene
network = 1
[sound]
in1 = tone 440
in2 = tone 1000
""", network=networks.OWN)


def heard(page, user="", where=unit):
    """The samples of each channel in a stream of blocks."""
    login = f"Authorization: Basic {base64.b64encode(user.encode()).decode()}\r\n" if user else ""
    with where.connect(80) as web:
        web.sendall(f"GET /{page}&format=jpeg&txmode=binary&audmode=inline HTTP/1.0\r\n{login}\r\n".encode())
        answer = b""
        while data := web.recv(65536):
            answer += data
    stream, channels = answer.partition(b"\r\n\r\n")[2], {}
    while len(stream) > 6:
        kind, channel, length = struct.unpack_from(">BBI", stream)
        if kind == 4:
            channels.setdefault(channel, []).extend(decode(stream[6 + 28:6 + length]))
        stream = stream[6 + length:]
    return channels


def expect_tones(what, channels, wanted):
    tones = {channel: pitch(samples) for channel, samples in channels.items()}
    unit.expect(tones.keys() == wanted and all(abs(tones[each] - TONES[each]) < 5 for each in wanted),
                f"{what}: {tones}, not channels {wanted}")


def played(output):
    with unit.connect(90) as monitor:
        monitor.sendall(f"GET /sound{output}.wav HTTP/1.0\r\n\r\n".encode())
        answer = b""
        while len(answer) < 2 * 32000:
            answer += monitor.recv(65536)
    return [sample for sample, in struct.iter_unpack("<h", answer[-48000:])]


def loudspeaker(output=2):
    return pitch(played(output), 32000)


def strength(tone):
    """Of one among others at the loudspeaker."""
    samples = played(2)
    return 2 * abs(sum(each * cmath.exp(2j * cmath.pi * tone * i / 32000)
                       for i, each in enumerate(samples))) / len(samples)


unit.start()
unit.wait_for("system up")
expect_tones("live", heard("display_pic.cgi?cam=1&audio=1&duration=1"), {0})
expect_tones("live, both", heard("display_pic.cgi?cam=1&audmask=3&duration=1"), {0, 1})

# An installer hears how sharp the picture is: a tone that never goes below zero.
unit.get("x.frm?cfm_features_enable[0]=1&cfm_assoc_tone=1")
unit.expect_soon(lambda: min(heard("display_pic.cgi?cam=1&audio=1&duration=1")[0][800:]) > -4000,
                 "the focus isn't heard")
unit.get("x.frm?cfm_features_enable[0]=0&cfm_assoc_tone=0")
unit.expect_soon(lambda: pitch(heard("display_pic.cgi?cam=1&audio=1&duration=1")[0]) > 400, "no sound is back")

# ---------------------------------------------------------------- recorded

unit.get("x.frm?aud_rec_mask[0]=3")
time.sleep(2)
begin = int(time.time())
time.sleep(3)
expect_tones("recorded", heard(f"replay_pic.cgi?id=1&seq=3&control=play&time={begin}&duration=2&audmask=3"), {0, 1})

# ---------------------------------------------------------------- monitors

own_camera = "localhost/imgtext.cgi?cam=2"  # whose microphone gives way to all others, and comes back
for source, tone in (("127.0.0.1/display_pic.cgi?cam=1&audio=1&audmode=inline", 440), ("", 1000),
                     (f"127.0.0.1/replay_pic.cgi?cam=1&control=play&time={begin}&audio=1&audmode=inline", 440)):
    unit.get(f"x.frm?layouts=1&connections[0]={own_camera}&connections[1]={urllib.parse.quote(source)}")
    unit.expect_soon(lambda: abs(loudspeaker(1) - tone) < 5, lambda: f"{source}: a monitor plays {loudspeaker(1)}")
unit.get("x.frm?connections[1]=&aud_output_mode[0]=0")
unit.expect_soon(lambda: loudspeaker(1) == 0, "a loudspeaker that is switched off plays")
unit.get("x.frm?aud_output_mode[0]=1")
unit.expect_soon(lambda: abs(loudspeaker(1) - 1000) < 5, "a loudspeaker stays off")
unit.get("x.frm?layouts=0&connections[0]=")
unit.expect_soon(lambda: loudspeaker(1) == 0, "a monitor plays what it doesn't show")

# ---------------------------------------------------------------- players



def expect_players_hear(wanted, host="127.0.0.1"):
    players = [subprocess.Popen(["ffmpeg", "-v", "error", "-i", f"rtsp://{host}:{unit.offset + 554}/{track}/2/",
                                 "-t", "1", "-vn", "-f", "s16le", "-"], stdout=subprocess.PIPE)
               for track in ("VideoInput", "AudioInput")]
    for player in players:
        sound = player.communicate()[0]
        tone = pitch(struct.unpack(f"<{len(sound) // 2}h", sound))
        unit.expect(abs(tone - wanted) < 5, f"a player hears {tone}, not {wanted}")


expect_players_hear(TONES[1])

# ---------------------------------------------------------------- other machines
#
# This unit is its own: what it sends to this machine comes back to it, and is heard on the second output.


with unit.connect(80) as viewer:
    viewer.sendall(b"GET /display_pic.cgi?cam=2&audio=1 HTTP/1.0\r\n\r\n")
    time.sleep(1)
    unit.expect(abs(loudspeaker() - TONES[1]) < 5, "the loudspeaker doesn't play what another machine sends")
time.sleep(2)
unit.expect(loudspeaker() == 0, "it goes on without the viewer")

# Another unit talks to this one, and hears it, once its settings say so.
other = Unit(sys.argv[1], SMALL_MACHINE + "[board]\ncameras = 1\n[cameras]\ncamera1 = scene\nnetwork = 1\n"
             "[sound]\nin1 = tone 700\nin2 = tone 600\n", network=site)
other.start()
other.wait_for("system up")
other.get("x.frm?audio_out_ip[0]=10.1.0.50")
unit.expect_soon(lambda: abs(loudspeaker() - 600) < 5, "the other unit isn't heard")
unit.get(f"x.frm?connections[0]={own_camera}")
unit.expect_soon(lambda: abs(loudspeaker(1) - TONES[1]) < 5, "the own camera isn't heard before the talk")
unit.get("x.frm?audio_out_ip[0]=10.1.0.1")
unit.expect_soon(lambda: loudspeaker(1) == 0, "a loudspeaker beside the microphone of a talk plays")
unit.get("x.frm?connections[0]=")
site.run("curl -s -o /dev/null http://10.1.0.50/display_pic.cgi?cam=1&audio=1&duration=1")
time.sleep(3)
unit.expect(abs(loudspeaker() - 600) < 5, "the talk has ended with a viewer over there")

# Somebody at a PC listens, too, and answers with what he hears; a stranger sends the same.
networks.plug("unit1")
office = networks.Network("10.2.0", serves=False)
office.connect("unit1")
office.run("ip address add 10.2.0.9/24 dev unit1-far")
networks.run("ip address add 10.2.0.50/24 dev unit1")
networks.run("ip link set unit1 up")
ANSWER = """import socket, sys
ear, mouth = (socket.socket(socket.AF_INET, socket.SOCK_DGRAM) for _ in range(2))
ear.bind(("", 2074))
mouth.bind((sys.argv[1], 0))
while True:
    mouth.sendto(ear.recv(9000), ("10.2.0.50", 2074))
"""
for speaker, is_heard in ("10.2.0.9", False), ("10.2.0.1", True):
    pc = [subprocess.Popen([*office.enter, "timeout", "6", *each]) for each in (
        (sys.executable, "-c", ANSWER, speaker),
        ("curl", "-s", "-o", "/dev/null", "http://10.2.0.50/display_pic.cgi?cam=1&audio=1"))]
    time.sleep(3)
    unit.expect((strength(TONES[0]) > 3000) == is_heard and strength(600) > 3000,
                f"beside a talk {speaker} has {strength(TONES[0])}, the talk {strength(600)}")
    for each in pc:
        each.wait()
unit.expect_soon(lambda: strength(TONES[0]) < 100, "he is heard though he has gone")

unit.get("x.frm?audio_out_ip[1]=127.0.0.1")  # a second talk, whose tone is beside the first one
unit.expect_soon(lambda: strength(600) > 3000 < strength(TONES[0]),
                 lambda: f"two talks: {strength(600)} and {strength(TONES[0])}")
unit.get("x.frm?audio_out_ip[0]=0.0.0.0&audio_out_ip[1]=0.0.0.0")
unit.get("x.frm?ip_cam_url[1]=%2210.1.0.1%22&ip_cam_number[1]=1&cam_mode[1]=4")
unit.expect_soon(lambda: abs(pitch(heard("display_pic.cgi?cam=2&audio=1&duration=2").get(1, [])) - 700) < 5,
                 "its camera isn't heard", 60)
expect_players_hear(700)

# A unit that gets the camera from this one hears it, too: here the other unit itself, as its camera 2.
unit.get("x.frm?ip_cam_url[2]=%2210.1.0.1%22&ip_cam_number[2]=1&cam_mode[2]=4")
unit.expect_soon(lambda: heard("display_pic.cgi?cam=3&audio=1&duration=1").get(2), "its camera isn't heard twice", 60)
other.get("x.frm?ip_cam_url[1]=%2210.1.0.50%22&ip_cam_number[1]=3&cam_mode[1]=4")
unit.expect_soon(lambda: abs(pitch(heard("display_pic.cgi?cam=2&audio=1&duration=2", where=other).get(1, [])) - 700) < 5,
                 "a camera isn't heard at a third unit", 60)
expect_players_hear(700, other.host)
other.get("x.frm?cam_mode[1]=3")
unit.get("x.frm?cam_mode[1]=1&cam_mode[2]=3")

SEED = int(sys.argv[2]) if len(sys.argv) > 2 else random.randrange(1 << 32)
rubbish = random.Random(SEED)
peer = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
for _ in range(3000):
    packet = bytearray(struct.pack(">BBHIIhBB", 0x80, 5, rubbish.randrange(1 << 16), 0, 0, 0, 0, 0))
    packet += rubbish.randbytes(rubbish.choice([0, 1, 50, 1400, 8300, 20000]))
    for _ in range(rubbish.randrange(4)):
        packet[rubbish.randrange(min(len(packet), 24))] = rubbish.randrange(256)
    peer.sendto(packet[:rubbish.choice([len(packet), rubbish.randrange(40)])],
                ("127.0.0.1", rubbish.choice([2074, 2075])))
expect_tones(f"after rubbish ({SEED})", heard("display_pic.cgi?cam=1&audio=1&duration=1"), {0})

# ---------------------------------------------------------------- only who may

unit.cut_power()
write_files(unit, {"etc/secwebuser.ini": """[Viewers]
auth_type = 1
connection_type = 2
object = display_pic.cgi
object = replay_pic.cgi
guest = secret
"""})
unit.start()
unit.wait_for("system up")
unit.get("useradmin.cgi?realm=Viewers&user=guest&livecamrange=1&replaycamrange=2")
expect_tones("a guest", heard("display_pic.cgi?cam=1&audmask=ffffffffff&duration=1", "guest:secret"), {0})
expect_tones("a guest's recordings", heard(
    f"replay_pic.cgi?id=1&seq=3&control=play&time={begin}&duration=1&audmask=ffffffffff", "guest:secret"), {1})

# Strangers don't talk here either.
unit.expect(loudspeaker() == 0, "a stranger is heard where people have to log in")
unit.get("x.frm?audio_out_ip[0]=10.1.0.1")
unit.expect_soon(lambda: abs(loudspeaker() - 600) < 5, "nor is the unit that the settings name")

#!/usr/bin/env python3
"""Players of RTSP: who may watch which camera, pauses, and what careless or hostile ones do."""
import subprocess
import sys
import time

from support.card import write_files
from support.rtsp import Player
from support.unit import SMALL_MACHINE, Unit

unit = Unit(sys.argv[1], SMALL_MACHINE + """[board]
cameras = 2
[cameras]
camera1 = scene
camera2 = scene
""")

unit.start()
unit.wait_for("system up")

# ---------------------------------------------------------------- everybody may watch

player = Player(unit)
player.set_up()
player.expect(200, "PLAY")
unit.expect_soon(player.receives, "nothing comes after PLAY")
for pause in 0, 0.01, 0.3:
    player.expect(200, "PAUSE")
    time.sleep(pause)
    player.expect(200, "PLAY")
unit.expect(player.receives(), "nothing comes after a pause")
player.expect(200, "PAUSE")
unit.expect_soon(lambda: not player.receives(), "a pause stops nothing")
player.expect(200, "GET_PARAMETER", fields="Content-Length: 10\r\n", body="position\r\n")
player.expect(200, "PLAY")

# At another of the unit's addresses his packets come from there: he may drop others.
unit.host = "127.0.0.2"
guest = Player(unit)
unit.host = "127.0.0.1"
guest.set_up()
guest.expect(200, "PLAY")
guest.port.settimeout(10)
unit.expect(guest.port.recvfrom(2000)[1][0] == "127.0.0.2", "pictures come from another address")
guest.expect(200, "TEARDOWN")

# Somebody who asks for sessions in a loop takes none from those who watch, nor the places of others.
careless = Player(unit)
for _ in range(300):
    careless.session = ""
    careless.set_up()
careless.expect(200, "PLAY")
unit.expect_soon(careless.receives, "a late player gets nothing")
unit.expect(player.receives(), "a flood of sessions ends one that plays")
careless.expect(200, "TEARDOWN")
careless.expect(454, "PLAY")
careless.expect(404, "RECORD")
careless.expect(404, "DESCRIBE", 3)
player.expect(200, "TEARDOWN")

# ---------------------------------------------------------------- only who has an account

unit.cut_power()
write_files(unit, {"etc/secwebuser.ini": """[Viewers]
auth_type = 2
connection_type = 2
object = display_pic.cgi
guest = secret
"""})
unit.start()
unit.wait_for("system up")


def administer(change):
    unit.get(f"useradmin.cgi?realm=Viewers&user=guest&{change}")


administer("livecamrange=1")
Player(unit).expect(401, "DESCRIBE")
Player(unit, "wrong").expect(401, "SETUP")
player = Player(unit, "secret")
player.expect(404, "DESCRIBE", 2)
player.set_up()
player.expect(200, "PLAY")
unit.expect_soon(player.receives, "nothing comes after a login")
found = subprocess.run(
    ["ffprobe", "-v", "error", "-show_entries", "stream=codec_name", "-of", "csv=p=0",
     f"rtsp://guest:secret@127.0.0.1:{unit.offset + 554}/VideoInput/1/"], capture_output=True, text=True)
unit.expect(found.stdout.split() == ["h264", "pcm_mulaw"], f"ffprobe can't log in: {found}")
administer("livecamrange=2")
unit.expect_soon(lambda: not player.receives(), "he watches on without the right to")

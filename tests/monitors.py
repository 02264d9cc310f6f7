#!/usr/bin/env python3
"""What the guard sees: the monitor shows the cameras that its settings name, in their layout, and says
where one is missing."""
import os
import subprocess
import sys
import time

from support.monitor import NEWS, expect_quarters
from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

COLOURS = {"red": (200, 30, 30), "green": (30, 180, 30), "blue": (40, 40, 200)}

unit = Unit(sys.argv[1], SMALL_MACHINE + "[cameras]\n" + "".join(
    f"camera{n} = picture {name}.png\n" for n, name in enumerate([*COLOURS, "missing"], 1)))
for name, colour in COLOURS.items():
    subprocess.run(["ffmpeg", "-v", "error", "-f", "lavfi", "-i",
                    f"color=0x{bytes(colour).hex()}:s=720x576", "-frames:v", "1",
                    unit.path(f"{name}.png")], check=True)
choose = start_console(unit).choose


def expect(*colours, seconds=15):
    expect_quarters(unit, colours, seconds=seconds)


red, green, blue = COLOURS.values()
expect(red, red, red, red)  # a new unit shows its first camera

# ---------------------------------------------------------------- this unit's cameras
choose(layouts=1, **{"connections[0]": "127.0.0.1/imgtext.cgi?cam=2",
                     "connections[1]": "127.0.0.1/imgtext.cgi?cam=3",
                     "connections[2]": "127.0.0.1/imgtext.cgi?cam=1"})
expect(green, blue, red, NEWS)
os.rename(unit.path("blue.png"), unit.path("unplugged.png"))
expect(green, NEWS, red, NEWS, seconds=30)
os.rename(unit.path("unplugged.png"), unit.path("blue.png"))
expect(green, blue, red, NEWS, seconds=30)
choose(layouts=0)
expect(green, green, green, green)
choose(layouts=1)

# ---------------------------------------------------------------- another unit's, which this one plays
web = f"127.0.0.1:{80 + unit.offset}"
viewer = subprocess.Popen(["curl", "-sN", f"http://{web}/display_pic.cgi?cam=3&slaveip={web}&opchan=0"],
                          stdout=subprocess.PIPE)
expect(blue, blue, blue, blue)
unit.expect(b"\xff\xd8" in viewer.stdout.read(4096), "the viewer sees nothing of what he has shown")
second = subprocess.Popen(["curl", "-siN", viewer.args[-1]], stdout=subprocess.PIPE)
unit.expect(b"Content-type: multipart" in second.stdout.read(1000),
            "who has the same camera shown gets its pictures from the middle of one")
viewer.communicate(timeout=10)  # the monitor is the other one's now
second.kill()
expect(green, blue, red, NEWS)  # what was chosen before
leave = f"display_pic.cgi?slaveip={web}&opchan=0&proxymode=disconnect"
unit.get(leave)
time.sleep(1)
expect(green, blue, red, NEWS)  # nobody had anything shown
subprocess.run([*viewer.args, "-d", "proxymode=permanent", "-G", "-m", "3"], stdout=subprocess.DEVNULL)
expect(blue, blue, blue, blue)
unit.get(leave)
expect(green, green, green, green)

# ---------------------------------------------------------------- alarms, which take it from a viewer
choose(**{"alm_enable": 1, "alarm_mode[0]": 0x1000, "alarm_exit_time": 0})
viewer = subprocess.Popen(viewer.args + ["-d", "proxymode=permanent", "-G"], stdout=subprocess.DEVNULL)
expect(blue, blue, blue, blue)
for contacts, colour in [("1", red), ("", blue)] * 2:
    with open(unit.path("contacts"), "w") as file:
        file.write(contacts + "\n")
    expect(colour, colour, colour, colour)
viewer.communicate(timeout=10)  # the alarm was its end

peer = f"slaveip={web},cam="
choose(layouts=1, **{f"connections[{n}]": f"{peer}{n + 1}" for n in range(3)})
expect(red, green, blue, NEWS)
time.sleep(2)  # settings are saved
unit.cut_power()
unit.start()
expect(red, green, blue, NEWS, seconds=30)

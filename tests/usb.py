#!/usr/bin/env python3
"""Scripts hear what is typed on a keypad and where a screen is touched; a console doesn't. Of two keypads the one
at the lower port is the first, however slow it is. A screen that was calibrated stays so after a power cut, and
whoever reads a device that is pulled out hears of it."""
import pathlib
import re
import sys
import time

from support.telnet import PROMPT, Telnet, start_console
from support.unit import SMALL_MACHINE, Unit
from support.usb import Keyboard, Server, TouchScreen

TOUCHES = """void main() {
    short event[2];
    int screen = open("/DEVICE/TSCREEN_tscreen0", 1);
    printf("ready\\n");
    while (read(screen, event, 4) == 4) printf("<%d %d>\\n", event[1], event[0]);
    printf("gone\\n");
}
"""
# What is touched at the left edge belongs to the right one.
CALIBRATE = """void main() {
    short points[12];
    int i, screen = open("/DEVICE/TSCREEN_tscreen0", 1);
    for (i = 0; i < 12; i++) points[i] = 0;
    points[2] = points[4] = points[9] = points[10] = points[11] = 16383;
    printf("calibrated: %d", ioctl(screen, 0x4018A304, points));
}
"""


class SlowKeyboard(Keyboard):
    def answer(self, setup, data):
        time.sleep(0.05)
        return super().answer(setup, data)


usb = Server()
keypad, screen = usb.plug("1-2", SlowKeyboard()), usb.plug("1-3", TouchScreen())
usb.plug("1-4", Keyboard())
unit = Unit(sys.argv[1], SMALL_MACHINE + "[usb]\n" + "".join(
    f"port{port} = {usb.address(f'1-{port + 1}')}\n" for port in (1, 2, 3)))
console = start_console(unit, 30)


def start_script(name, text):
    pathlib.Path(unit.path(f"nvd0/{name}")).write_text(text)
    user = Telnet(unit)
    user.read_until(PROMPT)
    user.type(f"qnc /nvd0/{name}\r\n")
    return user


def expect_touch(user, touched, seen):
    screen.touch(*touched)
    heard = user.read_until(f"<9 {seen[1]}>".encode())
    unit.expect(f"<8 {seen[0]}>" in heard, f"{touched} is seen at {heard}")


examples = (pathlib.Path(__file__).parent.parent / "docs/examples.md").read_text()
guard = start_script("keypad.c", re.search(r"^    void main\(\) {\n(    .*\n)*?.*KBD0(.*\n)*?    }\n", examples, re.M)[0])
unit.wait_for("Keyboard 0 opened")
keypad.type("reset\n")
guard.read_until(b"r\r\ne\r\ns\r\ne\r\nt\r\n")
console.run("version")  # it was no command there, or this connection would have ended
usb.pull("1-2")
guard.read_until(PROMPT)
usb.plug("1-2", keypad)
unit.expect_soon(lambda: unit.text.count("KBD0 installed") == 2, "a keypad that was pulled out is lost")

user = start_script("touches.c", TOUCHES)
user.read_until(b"ready")
expect_touch(user, (0, 0), (0, 0))
expect_touch(user, (65535, 65535), (16383, 16383))
screen.touch(0, 0, False)
user.read_until(b"<17 1>\r\n<17 0>")
start_script("calibrate.c", CALIBRATE).read_until(b"calibrated: 0")
expect_touch(user, (0, 65535), (16383, 16383))
unit.cut_power()
console = start_console(unit, 30)
user = start_script("touches.c", TOUCHES)
user.read_until(b"ready")
expect_touch(user, (65535, 0), (0, 0))
usb.pull("1-3")
user.read_until(b"gone")

#!/usr/bin/env python3
"""The terminal in which the unit runs is its console, and gets its mode back, whatever happened."""
import os
import pty
import select
import signal
import sys
import tempfile
import termios
import time

from support.unit import reserve_offset

ours, its = pty.openpty()
before = termios.tcgetattr(its)
home = tempfile.TemporaryDirectory(prefix="karto-")
program = os.path.abspath(sys.argv[1])
offset, mark = reserve_offset()
unit = os.fork()
if unit == 0:
    os.setsid()
    os.close(os.open(os.ttyname(its), os.O_RDWR))  # now it's the process's own
    for file in range(3):
        os.dup2(its, file)
    os.execv(program, [program, "--home", home.name, "--port-offset", str(offset)])

heard = b""


def wait_for(text):
    """Forgets what came before it."""
    global heard
    end = time.monotonic() + 20
    while text not in heard:
        if not select.select([ours], [], [], end - time.monotonic())[0]:
            os.kill(unit, signal.SIGKILL)
            sys.exit(f"FAILED: no {text} in {heard[-3000:].decode('latin-1')}")
        heard += os.read(ours, 65536)
    heard = heard[heard.index(text) + len(text):]


wait_for(b"MAIN: logger started")
assert not termios.tcgetattr(its)[3] & termios.ECHO, "the terminal still edits lines itself"
os.kill(unit, signal.SIGSEGV)
wait_for(b"Except: ")
wait_for(b"MAIN: logger started")
os.write(ours, b"\x03")
status = os.waitpid(unit, 0)[1]
assert os.WTERMSIG(status) == signal.SIGINT, f"Ctrl-C ended it with {status}"
assert termios.tcgetattr(its) == before, "the terminal's mode has changed"

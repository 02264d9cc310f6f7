"""A unit for a scenario: the real program on a machine of its own.

    unit = Unit(sys.argv[1])
    unit.start()
    unit.wait_for("system up")
    unit.cut_power()

It goes with its home folder when the scenario ends, however that is.
"""
import atexit
import os
import random
import shutil
import signal
import socket
import subprocess
import sys
import tempfile
import threading
import time

# A machine with what every unit needs, to which a scenario adds what it is about.
SMALL_MACHINE = """[board]
drive_settle = 1
[drives]
sd0 = 64M
[serial]
com2 = standard
[flash]
calibration = 64K
calibration2 = 64K
"""

os.environ["PATH"] += ":/usr/sbin"  # Debian's users lack it; disk tools lie there
os.environ["TZ"] = "UTC"  # units take the computer's zone: no summer time ends during a scenario
time.tzset()


def reserve_offset():
    """A port offset that no other scenario has, nor a unit that one left behind when it was killed; below the
    ports that Linux gives to clients."""
    offsets = list(range(10000, 23000, 128))  # services lie up to 100 ports apart
    random.shuffle(offsets)
    for offset in offsets:
        mark = socket.socket()  # on port 0 of the unit, which no service has
        try:
            mark.bind(("127.0.0.1", offset))
            with socket.socket() as console:
                if console.connect_ex(("127.0.0.1", offset + 23)) != 0:
                    return offset, mark
        except OSError:
            pass
        mark.close()
    sys.exit("no port offset is free")


class Unit:
    def __init__(self, program, machine=None, environment=None, network=None):
        """`network`: one of support/networks.py, where it has its services' own ports."""
        self.command = [*(network.enter if network else []), os.path.abspath(program)]
        self.home = tempfile.mkdtemp(prefix="karto-")
        self.host = network.address if network else "127.0.0.1"
        self.offset, self.offset_mark = (0, None) if network else reserve_offset()
        self.environment = {**os.environ, **(environment or {})}
        self.process = None
        self.text = ""
        self.news = threading.Condition()
        if machine is not None:
            with open(self.path("machine.ini"), "w") as file:
                file.write(machine)
        atexit.register(self.remove)

    def path(self, name):
        return os.path.join(self.home, name)

    def start(self):
        """Starts the program; what it wrote before is forgotten."""
        self.text = ""
        self.started = time.monotonic()
        self.process = subprocess.Popen(
            [*self.command, "--home", self.home, "--port-offset", str(self.offset)],
            env=self.environment, stdin=subprocess.PIPE, stdout=subprocess.PIPE,
            stderr=subprocess.STDOUT)
        threading.Thread(target=self._read, args=(self.process.stdout,), daemon=True).start()

    def _read(self, stream):
        while data := os.read(stream.fileno(), 65536):
            with self.news:
                self.text += data.decode("latin-1")
                self.news.notify_all()

    def wait_for(self, text, seconds=15, after=0):
        """Where the text ends in the output, once it is there; else the scenario fails."""
        with self.news:
            if not self.news.wait_for(lambda: text in self.text[after:], seconds):
                self.fail(f"no {text!r} within {seconds} seconds")
            return self.text.index(text, after) + len(text)

    def type(self, text):
        self.process.stdin.write(text.encode())
        self.process.stdin.flush()

    def connect(self, port):
        """A connection to one of its TCP ports, as soon as it listens there."""
        end = time.monotonic() + 15
        while True:
            try:
                return socket.create_connection((self.host, port + self.offset), 10)
            except ConnectionRefusedError:
                if time.monotonic() > end:
                    self.fail(f"nobody listens on port {port}")
                time.sleep(0.1)

    def url(self, path, scheme="http"):
        """For programs that take addresses."""
        port = self.offset + (443 if scheme == "https" else 80)
        return f"{scheme}://{self.host}:{port}/{path}"

    def get(self, path):
        """All that the web server answers, without its header."""
        with self.connect(80) as web:
            web.sendall(f"GET /{path} HTTP/1.0\r\n\r\n".encode())
            answer = b""
            while data := web.recv(65536):
                answer += data
        return answer.partition(b"\r\n\r\n")[2]

    def end(self):
        """Ctrl-C."""
        self.process.send_signal(signal.SIGINT)
        self.expect(self.process.wait(20) == -signal.SIGINT, "it doesn't end with Ctrl-C")
        self.process = None

    def cut_power(self):
        if self.process is not None:
            self.process.kill()
            self.process.wait()
            self.process = None

    def remove(self):
        self.cut_power()
        shutil.rmtree(self.home, ignore_errors=True)

    def fail(self, why):
        print(self.text[-6000:])
        print("FAILED:", why)
        sys.stdout.flush()
        sys.exit(1)

    def expect(self, condition, why):
        if not condition:
            self.fail(why)

    def expect_soon(self, is_true, why, seconds=15):
        """Looks until it is; `why` may be a function, which says what is there instead."""
        end = time.monotonic() + seconds
        while not is_true():
            if time.monotonic() > end:
                self.fail(why() if callable(why) else why)
            time.sleep(0.1)

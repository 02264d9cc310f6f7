"""A person at a telnet client, as far as the unit can tell."""
import re
import time

PROMPT = b"Karto > "


def start_console(unit, seconds=15):
    """Starts the unit; its console, once it is up."""
    unit.start()
    unit.wait_for("system up", seconds)
    console = Telnet(unit)
    console.read_until(PROMPT)
    return console


class Telnet:
    def __init__(self, unit, port=23):
        self.unit = unit
        self.socket = unit.connect(port)
        self.socket.settimeout(10)
        self.heard = b""

    def read_until(self, text):
        """What came before `text`, without telnet's own bytes."""
        while text not in self.heard:
            data = self.socket.recv(65536)
            if not data:
                raise EOFError(f"closed before {text!r}: {self.heard[-500:]!r}")
            self.heard += data
        before, self.heard = self.heard.split(text, 1)
        return re.sub(rb"\xff[\xfb-\xfe].", b"", before, flags=re.S).decode("latin-1")

    def type(self, text):
        self.socket.sendall(text.encode("latin-1"))

    def run(self, command):
        """What the command printed."""
        self.type(command + "\r\n")
        return self.read_until(PROMPT)

    def number(self, variable):
        """What it holds now."""
        return int(re.search(rf"\b{variable}, .*: (\d+)", self.run("svars"))[1])

    def choose(self, **settings):
        """Sets variables by a form, as an installer does."""
        with open(self.unit.path("nvd0/chosen.sfm"), "w") as form:
            form.writelines(f"{name}={value}\r\n" for name, value in settings.items())
        self.unit.expect("complete" in self.run("parseform /nvd0/chosen.sfm"), "parseform")

    def cut(self):
        self.socket.close()

    def is_closed(self, seconds=5):
        end = time.monotonic() + seconds
        try:
            while time.monotonic() < end:
                if not self.socket.recv(65536):
                    return True
        except OSError:
            return True
        return False

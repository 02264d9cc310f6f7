"""A mobile modem on a serial line of a unit: the link of the port, or a port of this machine.

By hand it shows the messages that the unit sends, and the unit receives what is typed:

    python3 tests/support/sms.py unit/com1
"""
import os
import re
import socket
import sys
import threading


def open_line(place):
    if str(place).isdigit():
        return socket.create_connection(("127.0.0.1", int(place))).detach()
    return os.open(place, os.O_RDWR | os.O_NOCTTY)


class Modem:
    def __init__(self, place, refused=(), show=lambda number, text: None):
        self.refused = refused  # numbers that the network doesn't know
        self.show = show
        self.commands = []
        self.sent = []
        self.texts = {}
        self.lock = threading.Lock()
        self.line = open_line(place)
        threading.Thread(target=self.serve, daemon=True).start()

    def receive(self, text, sender="+447700900123"):
        with self.lock:
            place = max(self.texts, default=0) + 1
            self.texts[place] = f'+CMGL: {place},"REC UNREAD","{sender}",,"27/01/01,12:00:00+00"\r\n{text}\r\n'

    def pull(self):
        line, self.line = self.line, None
        try:
            socket.socket(fileno=os.dup(line)).shutdown(socket.SHUT_RDWR)
        finally:
            os.close(line)

    def serve(self):
        command = b""
        number = None  # of the message whose text comes
        while self.line is not None:
            try:
                each = os.read(self.line, 1)
            except (OSError, TypeError):
                return
            if not each:
                return
            if each == b"\x1b":
                number, command = None, b""
            elif number is not None and each == b"\x1a":
                text = command.decode("latin-1")
                self.sent.append((number, text))
                self.show(number, text)
                number, command = None, b""
                self.answer("+CMGS: 1\r\n\r\nOK")
            elif number is None and each == b"\r":
                number = self.obey(command.decode("latin-1").strip())
                command = b""
            else:
                command += each

    def answer(self, text):
        os.write(self.line, f"\r\n{text}\r\n".encode("latin-1"))

    def obey(self, command):
        """A number when its text is to follow."""
        os.write(self.line, command.encode("latin-1") + b"\r")  # modems echo
        self.commands.append(command)
        told = {"AT+CPIN?": "+CPIN: READY", "AT+CMGF?": "+CMGF: 0", "AT+CSCA?": '+CSCA: "+447700900000",145',
                "AT+CSQ": "+CSQ: 20,0"}
        if found := re.fullmatch(r'AT\+CMGS="(\+?\d+)",1(45|29)', command):
            if found[1] in self.refused:
                self.answer("+CMS ERROR: 38")
                return None
            os.write(self.line, b"\r\n> ")
            return found[1]
        with self.lock:
            if found := re.fullmatch(r"AT\+CMGD=(\d+)", command):
                self.texts.pop(int(found[1]), None)
            listed = "".join(self.texts.values()) if command == 'AT+CMGL="ALL"' else ""
        self.answer(listed + (told[command] + "\r\n" if command in told else "") + "\r\nOK")
        return None


if __name__ == "__main__":
    modem = Modem(sys.argv[1], show=lambda number, text: print(f"to {number}: {text}", flush=True))
    for typed in sys.stdin:
        modem.receive(typed.rstrip("\n"))
    threading.Event().wait()

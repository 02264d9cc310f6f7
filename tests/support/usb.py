#!/usr/bin/env python3
"""USB devices that are played and exported by USB/IP, as Linux exports real ones. By hand:

    tests/support/usb.py keyboard        # types what is typed here; also: mouse, touchscreen, module
    [usb]
    port1 = 127.0.0.1 1-2                # in the unit's machine.ini

A scenario plugs them in and pulls them out:

    usb = Server()
    mouse = usb.plug("1-2", Mouse())     # the machine file says f"port1 = {usb.address('1-2')}"
    mouse.report(bytes([1, 5, 0, 0]))
    usb.pull("1-2")
"""
import contextlib
import queue
import socket
import struct
import sys
import threading

EPIPE, ECONNRESET = 32, 104  # a stalled endpoint; an aborted transfer


class Device:
    """`interfaces`: (class, subclass, protocol, endpoints, report descriptor) each; an endpoint is its
    address, kind (2 bulk, 3 interrupt) and packet size."""

    def __init__(self, vendor, product, interfaces, texts=("Karto", "Played device", "1")):
        self.vendor, self.product, self.interfaces, self.texts = vendor, product, interfaces, texts
        self.protocol = 1
        self.reports = {}  # what waits to be read, by endpoint
        self.lock = threading.Lock()
        self.leave = None  # set by whoever plugs it in: becomes another device, or none

    def report(self, data, endpoint=0x81):
        self.waiting(endpoint).put(bytes(data))

    def waiting(self, endpoint):
        with self.lock:
            return self.reports.setdefault(endpoint, queue.Queue())

    def written(self, endpoint, data):
        """What arrives at an endpoint."""

    def control(self, kind, request, value, index, data):
        """An answer, or None for a stall. HID's requests are accepted."""
        if request == 11:
            self.protocol = value
        return bytes([self.protocol]) if kind & 0x80 else b""

    # What every device answers.

    def device_descriptor(self):
        return struct.pack("<BBHBBBBHHHBBBB", 18, 1, 0x200, 0, 0, 0, 64, self.vendor, self.product, 0x100, 1, 2, 3, 1)

    def configuration(self):
        body = b""
        for number, (kind, subclass, protocol, endpoints, report) in enumerate(self.interfaces):
            body += bytes([9, 4, number, 0, len(endpoints), kind, subclass, protocol, 0])
            if report:
                body += struct.pack("<BBHBBBH", 9, 0x21, 0x111, 0, 1, 0x22, len(report))
            for address, transfer, size in endpoints:
                body += struct.pack("<BBBBHB", 7, 5, address, transfer, size, 10)
        return struct.pack("<BBHBBBBB", 9, 2, 9 + len(body), len(self.interfaces), 1, 0, 0x80, 50) + body

    def descriptor(self, kind, number, index):
        if kind == 1:
            return self.device_descriptor()
        if kind == 2:
            return self.configuration()
        if kind == 3 and number <= len(self.texts):
            text = self.texts[number - 1].encode("utf-16-le") if number else b"\x09\x04"
            return bytes([2 + len(text), 3]) + text
        if kind == 0x22 and index < len(self.interfaces):
            return self.interfaces[index][4] or None
        return None

    def answer(self, setup, data):
        kind, request, value, index, length = struct.unpack("<BBHHH", setup)
        if kind & 0x60 == 0:
            if request == 6:
                found = self.descriptor(value >> 8, value & 0xFF, index)
                return found if found is None else found[:length]
            if request in (1, 9):  # clear a stall, choose the configuration
                return b""
        found = self.control(kind, request, value, index, data)
        return found if found is None else found[:length]


class Server:
    def __init__(self, port=0):
        self.devices, self.links, self.lock = {}, {}, threading.Lock()
        self.listener = socket.create_server(("127.0.0.1", port))
        self.port = self.listener.getsockname()[1]
        threading.Thread(target=self._accept, daemon=True).start()

    def address(self, bus_id):
        return f"127.0.0.1:{self.port} {bus_id}"

    def plug(self, bus_id, device):
        device.leave = lambda successor=None: self.pull(bus_id, successor)
        with self.lock:
            self.devices[bus_id] = device
        return device

    def pull(self, bus_id, successor=None):
        """`successor`: what the device turns into."""
        with self.lock:
            self.devices.pop(bus_id, None)
            link = self.links.pop(bus_id, None)
        if successor:
            self.plug(bus_id, successor)
        if link:
            with contextlib.suppress(OSError):  # the unit has hung up
                link.shutdown(socket.SHUT_RDWR)

    def _accept(self):
        while True:
            link, _ = self.listener.accept()
            link.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
            threading.Thread(target=self._serve, args=(link,), daemon=True).start()

    @staticmethod
    def _describe(bus_id, device):
        return struct.pack(">256s32sIIIHHHBBBBBB", f"/played/{bus_id}".encode(), bus_id.encode(), 1, 2, 2,
                           device.vendor, device.product, 0x100, 0, 0, 0, 0, 1, len(device.interfaces))

    def _serve(self, link):
        try:
            version, command, _ = struct.unpack(">HHI", read(link, 8))
            if command == 0x8005:
                with self.lock:
                    devices = list(self.devices.items())
                answer = struct.pack(">HHII", version, 5, 0, len(devices))
                for bus_id, device in devices:
                    answer += self._describe(bus_id, device)
                    answer += b"".join(bytes([*each[:3], 0]) for each in device.interfaces)
                link.sendall(answer)
            elif command == 0x8003:
                bus_id = read(link, 32).rstrip(b"\0").decode()
                with self.lock:
                    device = self.devices.get(bus_id)
                    if device:
                        self.links[bus_id] = link
                link.sendall(struct.pack(">HHI", version, 3, 0 if device else 1))
                if device:
                    link.sendall(self._describe(bus_id, device))
                    Link(link, device).run()
        except (OSError, EOFError):
            pass
        link.close()


def read(link, length):
    data = b""
    while len(data) < length:
        more = link.recv(length - len(data))
        if not more:
            raise EOFError
        data += more
    return data


class Link:
    """A device that somebody uses."""

    def __init__(self, link, device):
        self.link, self.device = link, device
        self.sending = threading.Lock()
        self.readers = {}  # the numbers of transfers that wait for a report, by endpoint
        self.changed = threading.Condition()
        self.is_open = True

    def send(self, kind, number, status, data=b"", length=None):
        with self.sending:
            self.link.sendall(struct.pack(">IIIIIiIIII8x", kind, number, 0, 0, 0, status,
                                          len(data) if length is None else length, 0, 0xFFFFFFFF, 0) + data)

    def run(self):
        try:
            while True:
                command, number, _, is_in, endpoint, first, length = struct.unpack(">IIIIIII", read(self.link, 28))
                setup = read(self.link, 20)[12:]
                if command == 2:
                    self.send(4, number, -ECONNRESET if self.abort(first) else 0)
                    continue
                data = b"" if is_in else read(self.link, length)
                if endpoint == 0:
                    answer = self.device.answer(setup, data)
                    self.send(3, number, -EPIPE if answer is None else 0, (answer or b"") if is_in else b"",
                              None if is_in else length)
                elif is_in:
                    self.wait_for_report(0x80 | endpoint, number, length)
                else:
                    self.device.written(endpoint, data)
                    self.send(3, number, 0, length=length)
        finally:
            with self.changed:
                self.is_open = False
                self.changed.notify_all()

    def abort(self, number):
        with self.changed:
            return any(each.pop(number, None) for each in self.readers.values())

    def wait_for_report(self, endpoint, number, length):
        with self.changed:
            if endpoint not in self.readers:
                self.readers[endpoint] = {}
                threading.Thread(target=self._bring, args=(endpoint,), daemon=True).start()
            self.readers[endpoint][number] = length
            self.changed.notify_all()

    def _bring(self, endpoint):
        """Reports wait for a reader, as keys in a keyboard do."""
        readers, reports = self.readers[endpoint], self.device.waiting(endpoint)
        while True:
            with self.changed:
                self.changed.wait_for(lambda: readers or not self.is_open)
                if not self.is_open:
                    return
            try:
                report = reports.get(timeout=0.2)
            except queue.Empty:
                continue
            with self.changed:
                self.changed.wait_for(lambda: readers or not self.is_open)
                if not self.is_open:
                    return
                number = next(iter(readers))
                length = readers.pop(number)
            try:
                self.send(3, number, 0, report[:length])
            except OSError:
                return


# ---------------------------------------------------------------- devices

HID = 3


class Keyboard(Device):
    LETTERS = {letter: 4 + place for place, letter in enumerate("abcdefghijklmnopqrstuvwxyz1234567890")}
    LETTERS |= {"\n": 40, "\r": 40, "\x1b": 41, "\x7f": 42, "\t": 43, " ": 44, "-": 45, ",": 54, ".": 55, "/": 56}

    def __init__(self):
        super().__init__(0x1209, 0x0002, [(HID, 1, 1, [(0x81, 3, 8)], bytes.fromhex(
            "05010906a101050719e029e71500250175019508810295017508810195057501050819012905910295017503"
            "9101950675081500256505071900296581 00c0"))], ("Karto", "Played keyboard", "1"))

    def type(self, text):
        for letter in text:
            code = self.LETTERS.get(letter.lower())
            if code:
                self.report([2 if letter.isupper() else 0, 0, code, 0, 0, 0, 0, 0])
                self.report(bytes(8))


class Mouse(Device):
    """Reports: buttons, x, y, wheel."""

    def __init__(self):
        super().__init__(0x1209, 0x0003, [(HID, 1, 2, [(0x81, 3, 4)], bytes.fromhex(
            "05010902a1010901a1000509190129031500250195037501810295017505810305010930093109381581257f"
            "750895038106c0c0"))], ("Karto", "Played mouse", "1"))


class TouchScreen(Device):
    """With a tip switch, and 65535 as its last coordinate, written as most write it."""

    def __init__(self):
        super().__init__(0x1209, 0x0004, [(HID, 0, 0, [(0x81, 3, 5)], bytes.fromhex(
            "050d0904a1010922a10209421500250175019501810295078103050109300931150026ffff7510950281 02c0c0"))],
                         ("Karto", "Played touch screen", "1"))

    def touch(self, x, y, down=True):
        self.report(struct.pack("<BHH", down, x, y))


class Module(Device):
    """The vehicle module: reports of 28 bytes, messages to endpoint 2, and a way into its boot loader."""

    def __init__(self, flash=None):
        super().__init__(0xD0D9, 0x1708, [(HID, 0, 0, [(0x81, 3, 28), (0x02, 2, 64)], bytes.fromhex(
            "0600ff0901a1010902150026ff007508951c8102c0"))], ("QUORVN", "J1708 MODULE", "MOD0"))
        self.flash = flash or bytearray(b"\x42" * 0xE000)
        self.messages = []

    def written(self, endpoint, data):
        self.messages.append(data)

    def control(self, kind, request, value, index, data):
        if request == 9 and value == 0x0303 and len(data) == 5:
            threading.Timer(0.2, self.leave, [BootLoader(self.flash)]).start()
        return super().control(kind, request, value, index, data)


class BootLoader(Device):
    """DFU with its maker's commands. It programs `flash`, and starts it when there is something in it."""
    IDLE, ERROR, ADDRESS_FAULT, NOT_ERASED = 2, 10, 8, 5

    def __init__(self, flash):
        super().__init__(0x03EB, 0x2FFB, [(0xFE, 1, 2, [], b"")], ("ATMEL", "DFU", "1.0.0"))
        self.flash = flash
        self.status = 0

    def control(self, kind, request, value, index, data):
        if request == 3:
            return bytes([self.status, 0, 0, 0, self.ERROR if self.status else self.IDLE, 0])
        if request in (4, 6):
            self.status = 0
        if request == 1 and data:
            self.status = self.obey(data)
        return b""

    def obey(self, data):
        first, last = struct.unpack(">HH", data[2:6]) if len(data) >= 6 else (0, 0)
        if data[:3] == b"\x04\x00\xff":
            self.flash[:] = b"\xff" * len(self.flash)
        elif data[:2] == b"\x01\x00":
            start = 32 + first % 32
            block = data[start:start + last + 1 - first]
            if last >= len(self.flash) or len(data) != start + last + 1 - first + 16:
                return self.ADDRESS_FAULT
            self.flash[first:last + 1] = block
        elif data[:2] == b"\x03\x01":
            return self.NOT_ERASED if self.flash[first:last + 1].strip(b"\xff") else 0
        elif data[:3] == b"\x04\x03\x01" and self.flash.strip(b"\xff"):
            threading.Timer(0.2, self.leave, [Module(self.flash)]).start()
        return 0


def play_by_hand(kind):
    kinds = {"keyboard": Keyboard, "mouse": Mouse, "touchscreen": TouchScreen, "module": Module}
    device = Server(3240).plug("1-2", kinds[kind]())
    print(f"a {kind} is exported as 127.0.0.1 1-2")
    if kind != "keyboard":
        print("lines are reports, in hexadecimal digits")
    for line in sys.stdin:
        if kind == "keyboard":
            device.type(line)
        else:
            device.report(bytes.fromhex(line))


if __name__ == "__main__":
    play_by_hand(sys.argv[1] if len(sys.argv) > 1 else "keyboard")

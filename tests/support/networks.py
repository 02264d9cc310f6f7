"""Networks for a scenario, with a DHCP and DNS server behind the far end of a cable. They need no
root, and the machine's own network stays as it is.

    networks.enter()            # first of all: the scenario goes on in a network of its own
    networks.plug("unit0")      # a cable from the unit's interface
    office = networks.Network("10.1.0")
    office.connect("unit0")
"""
import fcntl
import os
import select
import socket
import struct
import subprocess
import sys
import threading
import types

FAR = "-far"  # what the other end of a cable is called
OWN = types.SimpleNamespace(enter=[], address="127.0.0.1")  # the scenario's, for units in it


def run(command):
    return subprocess.run(command.split(), check=True, capture_output=True, text=True).stdout


def enter(needed=True):
    """What a scenario starts asks no other machine from here on. Where this can't be had, a scenario that
    needs it ends, and others go on in the machine's network."""
    if "NETWORK_OF_ITS_OWN" in os.environ:
        run("ip link set lo up")
        return
    test = subprocess.run(["unshare", "-Urn", "ip", "link", "add", "cable", "type", "veth"], capture_output=True)
    if test.returncode != 0 and not needed:
        return
    if test.returncode != 0:
        sys.exit(print("skipped: this machine allows no networks of one's own:", test.stderr.decode()))
    os.environ["NETWORK_OF_ITS_OWN"] = "1"
    os.execvp("unshare", ["unshare", "-Urn", "--kill-child", sys.executable, *sys.argv])


def plug(interface):
    run(f"ip link add name {interface} type veth peer name {interface}{FAR}")


class Cable:
    """One through which every packet goes that `passes`; `plug` makes a faster one."""

    def __init__(self, interface):
        self.passes = lambda packet: True
        ends = [self.make_end(name) for name in (interface, interface + FAR)]
        for each in ends, ends[::-1]:
            threading.Thread(target=self.carry, args=each, daemon=True).start()

    @staticmethod
    def make_end(name):
        set_interface, whole_packets = 0x400454CA, 0x1002
        end = os.open("/dev/net/tun", os.O_RDWR)
        fcntl.ioctl(end, set_interface, struct.pack("16sH22x", name.encode(), whole_packets))
        return end

    def carry(self, begin, end):
        while True:
            packet = os.read(begin, 65536)
            try:
                if self.passes(packet):
                    os.write(end, packet)
            except OSError:
                pass  # the other end isn't up


class Network:
    """A machine with the address 1 on a network of its own, which gives out the address 50 for `serves`
    seconds."""

    def __init__(self, prefix, serves=3600):
        self.prefix = prefix
        self.process = subprocess.Popen(["unshare", "-n", sys.executable, __file__, prefix, str(int(serves))],
                                        stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
        self.process.stdout.readline()  # it is there
        self.enter = ["nsenter", "-t", str(self.process.pid), "-n"]  # in front of commands
        self.address = prefix + ".1"
        self.cable = None
        Network.all.append(self)

    def connect(self, interface):
        """Takes the cable over from whoever has it."""
        far = interface + FAR
        holder = next((each for each in Network.all if each.cable == far), None)
        if holder is self:
            return
        inside = f"nsenter -t {holder.process.pid} -n " if holder else ""
        run(f"{inside}ip link set {far} netns {self.process.pid}")
        if holder:
            holder.cable = None
        self.cable = far
        self.run(f"ip address add {self.prefix}.1/24 dev {far}")
        self.run(f"ip link set {far} up")
        self.run(f"ip route add default dev {far}")

    def run(self, command):
        return run(f"nsenter -t {self.process.pid} -n {command}")

    def ask_everybody(self, name):
        """The address of a name, as whoever has it says."""
        return self.run(f"{sys.executable} {__file__} {name}").strip()

    all = []


def neighbour():
    """Another site behind the cable "unit0": units there are 10.1.0.1, those of the scenario 10.1.0.50."""
    site = Network("10.1.0", serves=False)
    site.connect("unit0")
    site.run("ip link set lo up")
    run("ip address add 10.1.0.50/24 dev unit0")
    run("ip link set unit0 up")
    return site


# ---------------------------------------------------------------- the machine at the far end

DISCOVER, OFFER, REQUEST, ACK = 1, 2, 3, 5
REQUESTED, KIND, SERVER = 50, 53, 54


def options_of(message):
    found, at = {}, 240
    while message[at] != 255:
        length = message[at + 1]
        found[message[at]] = message[at + 2:at + 2 + length]
        at += 2 + length
    return found


def lease(message, prefix, seconds):
    """The answer to a client's message, or None."""
    server, client = (socket.inet_aton(f"{prefix}.{host}") for host in (1, 50))
    asked = options_of(message)
    kind = asked[KIND][0]
    if kind == REQUEST and asked.get(REQUESTED, message[12:16]) != client:
        return None  # of another network: others may know it
    given = {KIND: bytes([OFFER if kind == DISCOVER else ACK]), SERVER: server, 51: struct.pack("!I", seconds),
             1: b"\xff\xff\xff\0", 3: server, 6: server, 12: b"camera", 15: b"site"}
    answer = b"\2" + message[1:16] + client + server + message[24:240]
    return answer + b"".join(bytes([code, len(value)]) + value for code, value in given.items()) + b"\xff"


def name_answer(question, prefix):
    """"nvr.site" is this machine; nobody knows any other name."""
    knows = b"\3nvr\4site\0" in question
    header = question[:2] + (b"\x81\x80\0\1\0\1\0\0\0\0" if knows else b"\x81\x83\0\1\0\0\0\0\0\0")
    asked = question[12:question.index(b"\0", 12) + 5]
    return header + asked + (b"\xc0\x0c\0\1\0\1\0\0\0\x3c\0\4" + socket.inet_aton(prefix + ".1") if knows else b"")


def serve(prefix, seconds):
    sockets = {}
    for port in (67, 53):
        each = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
        each.setsockopt(socket.SOL_SOCKET, socket.SO_BROADCAST, 1)
        each.bind(("", port))
        sockets[each] = port
    print("ready", flush=True)
    while True:
        for each in select.select([sys.stdin, *sockets], [], [])[0]:
            if each is sys.stdin:
                return  # the scenario is over
            message, peer = each.recvfrom(2048)
            if sockets[each] == 53:
                each.sendto(name_answer(message, prefix), peer)
            elif answer := lease(message, prefix, seconds):
                to = "255.255.255.255" if peer[0] == "0.0.0.0" else peer[0]
                each.sendto(answer, (to, 68))


def ask_everybody(name):
    asker = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    asker.settimeout(1)
    question = b"\0\7\0\0\0\1" + bytes(6) + b"".join(bytes([len(each)]) + each.encode() for each in name.split("."))
    for _ in range(10):
        asker.sendto(question + b"\0\0\1\0\1", ("224.0.0.251", 5353))
        try:
            return socket.inet_ntoa(asker.recv(512)[-4:])
        except TimeoutError:
            pass


if __name__ == "__main__":
    if len(sys.argv) == 2:
        print(ask_everybody(sys.argv[1]))
    elif sys.argv[2] != "0":
        serve(sys.argv[1], int(sys.argv[2]))
    else:
        print("ready", flush=True)
        sys.stdin.read()

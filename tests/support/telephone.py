"""The telephone network between a scenario's units, which have networks of their own.

    lines = telephone.Exchange({3001: None, 3002: office})
    lines.cut()
"""
import ctypes
import os
import socket
import threading

libc = ctypes.CDLL(None, use_errno=True)


def socket_in(network):
    """One of that network of support/networks.py; None is the scenario's."""
    own = os.open("/proc/thread-self/ns/net", os.O_RDONLY)
    other = os.open(f"/proc/{network.process.pid}/ns/net", os.O_RDONLY) if network else os.dup(own)
    try:
        if libc.setns(other, 0) != 0:
            raise OSError(ctypes.get_errno(), "setns")
        made = socket.socket()
        libc.setns(own, 0)
        return made
    finally:
        os.close(own)
        os.close(other)


class Exchange:
    """Passes calls on to whoever has the number in his own network."""

    def __init__(self, numbers):
        self.calls = []
        for number, home in numbers.items():
            for network in {each for each in numbers.values() if each is not home}:
                listener = socket_in(network)
                listener.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
                listener.bind(("127.0.0.1", number))
                listener.listen()
                threading.Thread(target=self.serve, args=(listener, number, home), daemon=True).start()

    def serve(self, listener, number, home):
        while True:
            caller, _ = listener.accept()
            called = socket_in(home)
            try:
                called.connect(("127.0.0.1", number))
            except OSError:
                caller.close()
                continue
            self.calls.append((caller, called))
            for ends in (caller, called), (called, caller):
                threading.Thread(target=self.carry, args=ends, daemon=True).start()

    @staticmethod
    def carry(begin, end):
        try:
            while data := begin.recv(4096):
                end.sendall(data)
        except OSError:
            pass
        for each in begin, end:
            try:
                each.shutdown(socket.SHUT_RDWR)
            except OSError:
                pass

    def cut(self):
        for call in self.calls:
            self.hang_up(*call)
        self.calls.clear()

    @staticmethod
    def hang_up(*ends):
        for each in ends:
            try:
                each.shutdown(socket.SHUT_RDWR)
            except OSError:
                pass

"""Those who watch live pictures."""
import select
import socket
import time


class Viewer:
    def __init__(self, unit, query):
        self.socket = unit.connect(80)
        self.socket.sendall(f"GET /display_pic.cgi?{query} HTTP/1.0\r\n\r\n".encode())

    def close(self):
        self.socket.close()

    def rate(self, seconds):
        """Pictures a second, from now on."""
        return rate([self], seconds)


def rate(viewers, seconds):
    """Pictures a second that each of them gets."""
    poll = select.poll()
    sockets = {viewer.socket.fileno(): viewer.socket for viewer in viewers}
    for one in sockets.values():
        one.setblocking(False)
        poll.register(one, select.POLLIN)
    pictures = 0
    end = time.monotonic() + seconds
    while time.monotonic() < end:
        for number, _ in poll.poll(100):
            pictures += sockets[number].recv(1 << 20).count(b"Content-length")
    return pictures / seconds / len(viewers)

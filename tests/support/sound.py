"""Somebody who hears one of the unit's sound outputs, sample by sample."""
import array
import math
import socket
import threading

RATE = 32000


class Listener:
    def __init__(self, unit, output):
        self.unit = unit
        self.samples = array.array("h")
        connection = socket.create_connection(("127.0.0.1", 90 + unit.offset), 10)
        connection.sendall(f"GET /sound{output}.wav HTTP/1.0\r\n\r\n".encode())
        threading.Thread(target=self._hear, args=(connection,), daemon=True).start()

    def _hear(self, connection):
        data = b""
        while b"data\xff\xff\xff\xff" not in data:
            data += connection.recv(4096)
        data = data.partition(b"data\xff\xff\xff\xff")[2]
        while True:
            whole = len(data) & ~1
            self.samples.frombytes(data[:whole])
            data = data[whole:] + connection.recv(65536)

    def next_sound(self, begin, what):
        """What is heard from a sample on, without the silence around it, once that has come back."""
        quiet = RATE // 5

        def has_ended():
            heard = self.samples[begin:]
            return any(heard) and not any(heard[-quiet:])

        self.unit.expect_soon(has_ended, what, 20)
        heard = self.samples[begin:]
        loud = [i for i, sample in enumerate(heard) if sample]
        return heard[loud[0]:loud[-1] + 1]


def pitch(samples):
    """Hertz of a tone, by its rises through zero."""
    rises = [i - samples[i] / (samples[i] - samples[i - 1]) for i in range(1, len(samples))
             if samples[i - 1] < 0 <= samples[i]]
    return (len(rises) - 1) * RATE / (rises[-1] - rises[0])


def roughness(samples, hertz):
    """How far, against its level, a tone is from a sine anywhere: clicks are above 0.1."""
    turn = 2 * math.cos(2 * math.pi * hertz / RATE)
    worst = max(abs(samples[i + 1] + samples[i - 1] - turn * samples[i])
                for i in range(1, len(samples) - 1))
    return worst / max(samples)

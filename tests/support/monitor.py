"""What a unit's monitor shows."""
import struct
import zlib


class Picture:
    def __init__(self, unit):
        with unit.connect(90) as monitor:
            monitor.sendall(b"GET /still.png HTTP/1.0\r\n\r\n")
            answer = b""
            while data := monitor.recv(65536):
                answer += data
        png = answer.partition(b"\r\n\r\n")[2]
        unit.expect(png.startswith(b"\x89PNG"), "the monitor shows no picture")
        self.width, self.height = struct.unpack(">II", png[16:24])
        packed = b""
        at = 8
        while at < len(png):
            (length,) = struct.unpack(">I", png[at : at + 4])
            if png[at + 4 : at + 8] == b"IDAT":
                packed += png[at + 8 : at + 8 + length]
            at += length + 12
        self.lines = zlib.decompress(packed)

    def pixel(self, x, y):
        """Red, green and blue."""
        at = y * (3 * self.width + 1) + 1 + 3 * x
        return tuple(self.lines[at : at + 3])


NEWS = (24, 28, 32)  # the ground of the pictures that tell why there is none


def expect_quarters(unit, colours, what="the cameras", seconds=15):
    """Each quarter of the monitor shows its colour, as closely as a camera's picture comes."""
    def seen():
        picture = Picture(unit)
        return [picture.pixel(x, y) for y in (200, 456) for x in (60, 660)]  # no text lies there

    def are_right():
        return all(abs(a - b) < 24 for pair in zip(seen(), colours) for a, b in zip(*pair))

    unit.expect_soon(are_right, lambda: f"{what}: {seen()} in place of {colours}", seconds)

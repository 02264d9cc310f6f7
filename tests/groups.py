#!/usr/bin/env python3
"""Cameras that everybody in the network may watch: announced, sent to their groups, and there again when the unit
has got another address."""
import re
import subprocess
import sys

from support import networks
from support.unit import SMALL_MACHINE, Unit

networks.enter()
networks.plug("unit0")
office = networks.Network("10.1.0", serves=False)
office.connect("unit0")
for command in ("link set lo up", "link set unit0 up", "address add 10.1.0.50/24 dev unit0",
                "route add default via 10.1.0.1"):
    networks.run(f"ip {command}")

unit = Unit(sys.argv[1], SMALL_MACHINE + "[board]\ncameras = 2\n[cameras]\ncamera1 = scene\ncamera2 = scene\n",
            network=networks.OWN)
unit.start()
unit.wait_for("system up", 60)


def heard(group, port, seconds=7):
    """The next packet there: who sent it, and what it says."""
    code = f"""
import socket
s = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
s.bind(("{group}", {port}))
s.setsockopt(socket.IPPROTO_IP, socket.IP_ADD_MEMBERSHIP, socket.inet_aton("{group}") + socket.inet_aton("10.1.0.1"))
s.settimeout({seconds})
data, sender = s.recvfrom(9000)
print(sender[0], data.decode("latin-1"))"""
    return subprocess.run([*office.enter, sys.executable, "-c", code], capture_output=True, text=True).stdout


unit.expect(not heard("239.255.1.2", 2000, 1), "a camera is sent that nobody chose")
unit.get("x.frm?mcast_enable_mask=2")
text = heard("224.2.127.254", 9875)
unit.expect(re.search(r"(?s)application/sdp.*c=IN IP4 239.255.1.2/1\s.*m=video 2000 RTP/AVP 97", text),
            f"the camera isn't announced: {text}")
unit.expect(heard("239.255.1.2", 2000).startswith("10.1.0.50 "), "the camera isn't sent")
unit.expect(not heard("239.255.1.1", 2000, 1), "the other camera is sent, too")

picture = unit.get("mcastdisplaypic.cgi?cam=2")
unit.expect(picture.startswith(b"\0\0\0\1"), f"no picture of it: {picture[:100]}")
unit.expect(b"isn&#39;t sent" in unit.get("mcastdisplaypic.cgi?cam=1"), "a picture of a camera that isn't sent")

for command in ("address del 10.1.0.50/24 dev unit0", "address add 10.1.0.60/24 dev unit0",
                "route add default via 10.1.0.1"):
    networks.run(f"ip {command}")
unit.expect_soon(lambda: heard("239.255.1.2", 2000, 2).startswith("10.1.0.60 "), "the camera has gone with the address", 20)

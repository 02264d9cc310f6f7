#!/usr/bin/env python3
"""The unit on a network: the machine's own stays as it is, whatever is typed or set; an interface of the
unit's own gets a lease at every start and follows when it is plugged in elsewhere."""
import re
import signal
import socket
import subprocess
import sys
import time

from support import gps, networks
from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

networks.enter()
networks.plug("lan0")
office = networks.Network("10.1.0")


def setting(name):
    return re.search(rf'^{name}, .*?: "?(.*?)"?\r$', console.run("svars NETWORK"), re.M).group(1)


def wait_for_setting(name, value):
    unit.expect_soon(lambda: setting(name) == value, lambda: f"{name} is {setting(name)}, not {value}", 30)


# ---------------------------------------------------------------- the machine's own network
office.connect("lan0")
for command in ("ip link set lan0 up", "ip address add 10.1.0.9/24 dev lan0", "ip route add default via 10.1.0.1",
                "ip neighbour add 10.1.0.77 lladdr 02:00:00:00:00:77 dev lan0"):
    networks.run(command)


def state_of_machine():
    shown = [networks.run(f"ip {what}") for what in ("-4 address", "route", "neighbour show nud permanent")]
    with open("/etc/resolv.conf") as file:
        return *shown, file.read()


before = state_of_machine()
unit = Unit(sys.argv[1])
console = start_console(unit)
wait_for_setting("dhcp_ip_str", "10.1.0.9")
unit.expect("10.1.0.77" in console.run("arp show"), "the table of neighbours")
for command in ("arp flush", "arp del 10.1.0.77", "arp add 10.1.0.78 02:00:00:00:00:78",
                "iproute add 10.9.0.0 255.255.0.0 10.1.0.1", "iproute del 0.0.0.0 0.0.0.0 10.1.0.1"):
    unit.expect("Operation not permitted" in console.run(command), f"{command!r} isn't refused")
console.choose(ether_ip_str="10.1.0.10", subnet0_str="255.255.255.0", gateway0_str="10.1.0.2", ether_mtu=900,
               eth0_ip_additional_addr="10.1.0.11", vlan_id=7, dns_primary_str="10.1.0.1")
unit.end()
console = start_console(unit)
unit.expect(setting("ether_ip_str") == "10.1.0.10", "the address isn't stored")
wait_for_setting("dhcp_ip_str", "10.1.0.9")
unit.expect(state_of_machine() == before, f"the machine's network changed:\n{before}\n{state_of_machine()}")
console.run("remote_dbg nvr.site")
unit.wait_for("TN_DRV: connection failed to nvr.site")  # its own DNS server knows it
console.run("remote_dbg nobody.site")
unit.wait_for("TN_DRV: Host nobody.site not known")
networks.run("ip address del 10.1.0.9/24 dev lan0")
wait_for_setting("dhcp_ip_str", "0.0.0.0")
console.choose(gps_mcast_ip_address="239.7.7.7", gps_mcast_port_no=5005)  # no group can be joined yet
unit.wait_for("gps_multicast_task, opening udp/5005/239.7.7.7")
networks.run("ip address add 10.1.0.8/24 dev lan0")
networks.run("ip route add default via 10.1.0.1")
wait_for_setting("dhcp_ip_str", "10.1.0.8")
neighbour = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
neighbour.setsockopt(socket.IPPROTO_IP, socket.IP_MULTICAST_IF, socket.inet_aton("10.1.0.8"))
receiver = gps.Receiver(lambda text: neighbour.sendto(text, ("239.7.7.7", 5005)))
unit.expect_soon(lambda: "0:OK" in console.run("svars GPS"), "no positions from a group", 30)
receiver.switch_off()
unit.end()

# ---------------------------------------------------------------- a network of the unit's own
unit = Unit(sys.argv[1], SMALL_MACHINE + "[network]\neth0 = own lan0\n")
console = start_console(unit)
wait_for_setting("dhcp_ip_str", "10.1.0.50")
unit.expect("default via 10.1.0.1 " in networks.run("ip route"), "the default route")
unit.expect("10.1.0.8" not in networks.run("ip address"), "the old address is still there")
unit.expect(re.search(r"HOME\s+10.1.0.50", console.run("hosts")), "HOME")
console.run("remote_dbg nvr")
unit.wait_for("TN_DRV: connection failed to nvr ")
# Who moves a unit may give it the new address as the second one first, and take that away in the end.
console.choose(ether_ip_str="10.1.0.10", subnet0_str="255.255.255.0", gateway0_str="10.1.0.1",
               eth0_ip_additional_mask="255.255.255.0", eth0_ip_additional_addr="10.1.0.10")
unit.end()
console = start_console(unit)
unit.expect("10.1.0.10/24" in networks.run("ip address"), "the fixed address")
changed = unit.wait_for("NETMGR: Changed Eth default route to via eth0/10.1.0.1")
wait_for_setting("dhcp_ip_str", "10.1.0.10")
console.choose(eth0_ip_additional_addr="0.0.0.0")
unit.expect("10.1.0.10/24" in networks.run("ip address") and "default via 10.1.0.1 " in networks.run("ip route"),
            "the fixed address or its route has gone with the second one")
networks.run("ip link set lan0 down")  # takes the routes along
networks.run("ip link set lan0 up")
unit.wait_for("NETMGR: Changed Eth default route to via eth0/10.1.0.1", after=changed)

# An alarm that nobody could be told is told as soon as the cable is back, and archives that failed begin.
console.choose(**{"alarm_reporting": 1, "alarm_host0": "10.1.0.1", "alarm_mode[0]": 8, "alm_enable": 1},
               ftp_server="10.1.0.1", ftp_timed=2, ftp_eth_timeout=0, ftp_addr_max_retry=0)
networks.run("ip link set lan0 down")
not_archived = 0
for _ in range(2):
    console.run("archftp")
    not_archived = unit.wait_for("ftp FINISHED!!! Success = 0", after=not_archived)
with open(unit.path("contacts"), "w") as file:
    file.write("1\n")
failed = unit.wait_for("ALM_DIAL: connection failed, retry after 300 seconds")
networks.run("ip link set lan0 up")
unit.wait_for("ALM_DIAL: attempting to open connection <10.1.0.1", after=failed)
unit.wait_for("DOWNLOAD: locate server", after=not_archived)
unit.expect_soon(lambda: console.number("arch_poll_countdown") <= 120, "a server that comes late waits longer")

console.choose(subnet0_str="255.0.255.0", autoip_last_addr=7 << 8 | 7)  # no netmask: the address doesn't count
unit.end()
office.run("ip address add 169.254.7.7/16 dev lan0-far")
console = start_console(unit)
unit.wait_for("DOWNLOAD: locate server")  # a bus may be at its depot for minutes only
wait_for_setting("dhcp_ip_str", "10.1.0.50")
unit.expect(re.search(r"HOME\s+10.1.0.50", console.run("hosts")), "HOME keeps the address")
unit.wait_for("ZRNET: Loading saved AutoIP address 7.7")
unit.wait_for("ZRNET: Received new AutoIP address")
chosen = re.search(r"169\.254\.\d+\.\d+(?=/16)", networks.run("ip address")).group()
unit.expect(chosen != "169.254.7.7", "it took somebody's address")
# The keys of a camera that goes by its name follow it to another address.
console.choose(**{"cam_mode[0]": 3, "ip_cam_type[0]": "JPEG", "ip_cam_url[0]": "nvr.site"})
with open(unit.path("nvd0/keys.txt"), "w") as file:
    file.write("1,4000,left\n")
console.run("copy /nvd0/keys.txt /tool/spipe/udptlm")
unit.wait_for("IPCAM:Opened new telm port")
steered = time.monotonic()
branch = networks.Network("10.2.0")
branch.connect("lan0")
wait_for_setting("dhcp_ip_str", "10.2.0.50")
unit.expect("default via 10.2.0.1 " in networks.run("ip route"), "the default route after the move")
unit.expect("10.1.0.50" not in networks.run("ip address"), "the old address after the move")
console.run("iproute add 10.9.0.0 255.255.0.0 10.2.0.1")
console.run("arp add 10.2.0.78 02:00:00:00:00:78")
unit.expect("10.9.0.0/16 via 10.2.0.1" in networks.run("ip route"), "a typed route")
unit.expect("10.2.0.78" in networks.run("ip neighbour"), "a typed neighbour")
console.run("arp flush")
unit.expect("10.2.0.78" not in networks.run("ip neighbour"), "a flushed neighbour")
name = re.search(r"NETMGR: Will use (\w+) for", unit.text).group(1)
unit.expect(branch.ask_everybody(name + ".local") == "10.2.0.50", "nobody finds it by its name")
time.sleep(max(0, steered + 10 - time.monotonic()))
LISTEN = "import socket; dome = socket.socket(type=socket.SOCK_DGRAM); dome.bind(('', 4000)); print(flush=True); " \
         "dome.settimeout(5); print(dome.recv(9))"
dome = subprocess.Popen([*branch.enter, sys.executable, "-c", LISTEN], stdout=subprocess.PIPE)
dome.stdout.readline()
console.run("copy /nvd0/keys.txt /tool/spipe/udptlm")
unit.expect(b"left" in dome.stdout.read(), "its keys go to the former address")

# The lease ends, and nobody gives another one: people reach the unit at its second address.
brief = networks.Network("10.3.0", serves=8)
brief.connect("lan0")
wait_for_setting("dhcp_ip_str", "10.3.0.50")
console.choose(eth0_ip_additional_mask="255.255.255.0", eth0_ip_additional_addr="10.3.0.60")
brief.process.send_signal(signal.SIGSTOP)
wait_for_setting("dhcp_ip_str", "0.0.0.0")
unit.expect_soon(lambda: "10.3.0.60/24" in networks.run("ip address"), "the second address has gone with the lease")
brief.process.send_signal(signal.SIGCONT)

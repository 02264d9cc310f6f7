// An interface whose packets the unit carries itself, over a line that Linux knows nothing of.
#include "platform/net/internal.h"
#include "platform/net/netlink.h"

#include "platform/machine/machine.h"

#include <algorithm>
#include <cerrno>
#include <initializer_list>

#include <fcntl.h>
#include <linux/if_tun.h>
#include <linux/ip.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace lan {

namespace {

int set_up_link(int index, int mtu) {
    ifinfomsg link{};
    link.ifi_index = index;
    link.ifi_flags = link.ifi_change = IFF_UP;
    return netlink_request(RTM_NEWLINK, 0, link).add(IFLA_MTU, mtu).send();
}

struct choice {
    int setting; // IPV4_DEVCONF_
    std::uint32_t value;
};
int configure(int index, std::initializer_list<choice> choices) {
    ifinfomsg link{};
    link.ifi_index = index;
    netlink_request request(RTM_SETLINK, 0, link);
    const std::size_t families = request.open(IFLA_AF_SPEC);
    const std::size_t family = request.open(AF_INET);
    const std::size_t settings = request.open(IFLA_INET_CONF);
    for (const choice &each : choices) request.add(each.setting, each.value);
    for (const std::size_t opened : {settings, family, families}) request.close(opened);
    return request.send();
}

// Who phones gets to the unit, and not through it to others, whatever Linux does with its other
// interfaces; and nobody passes as one of theirs.
int keep_to_unit(int index) {
    return configure(index, {{IPV4_DEVCONF_FORWARDING, 0}, {IPV4_DEVCONF_RP_FILTER, 1}});
}

// During calls a port whose cable is out doesn't hide its network, which may be the one behind the
// call.
void pass_by_unplugged_ports() {
    const auto ports = own_ports();
    const bool has_call = std::ranges::any_of(
        ports, [](const std::string &port) { return linux_name(port).starts_with("ppp"); });
    for (const std::string &port : ports)
        if (const auto index = static_cast<int>(if_nametoindex(linux_name(port).c_str()));
            index != 0)
            configure(index, {{IPV4_DEVCONF_IGNORE_ROUTES_WITH_LINKDOWN, has_call ? 1U : 0U}});
}

int set_ends(int index, const address &local, const address &remote) {
    ifaddrmsg record{};
    record.ifa_family = AF_INET;
    record.ifa_prefixlen = 32;
    record.ifa_index = static_cast<unsigned>(index);
    return netlink_request(RTM_NEWADDR, NLM_F_CREATE | NLM_F_REPLACE, record)
        .add(IFA_LOCAL, local)
        .add(IFA_ADDRESS, remote)
        .send();
}

} // namespace

tunnel::tunnel(std::string_view port, const address &local, const address &remote, int mtu)
    : port_(port) {
    error_ = EPERM;
    if (!machine::has_dialled_network()) return;
    const int file = ::open("/dev/net/tun", O_RDWR | O_NONBLOCK | O_CLOEXEC);
    ifreq wanted{};
    wanted.ifr_flags = IFF_TUN | IFF_NO_PI;
    std::strcpy(wanted.ifr_name, "ppp%d"); // the first number that is free
    error_ = file >= 0 && ioctl(file, TUNSETIFF, &wanted) == 0 ? 0 : errno;
    const auto index = static_cast<int>(if_nametoindex(wanted.ifr_name));
    if (error_ == 0) error_ = keep_to_unit(index);
    if (error_ == 0) error_ = set_ends(index, local, remote);
    if (error_ == 0) error_ = set_up_link(index, mtu);
    if (error_ != 0) {
        if (file >= 0) ::close(file);
        return;
    }
    file_ = file;
    note_own_interface(port_, wanted.ifr_name);
    pass_by_unplugged_ports();
}

// Linux forgets it with its addresses and routes, as it does when the program ends.
tunnel::~tunnel() {
    if (file_ < 0) return;
    note_own_interface(port_, "");
    pass_by_unplugged_ports();
    ::close(file_);
}

std::size_t tunnel::receive(std::span<std::uint8_t> packet) const {
    const ssize_t length = ::read(file_, packet.data(), packet.size());
    return length > 0 ? static_cast<std::size_t>(length) : 0;
}

bool tunnel::send(std::span<const std::uint8_t> packet) const {
    return ::write(file_, packet.data(), packet.size()) == static_cast<ssize_t>(packet.size());
}

} // namespace lan

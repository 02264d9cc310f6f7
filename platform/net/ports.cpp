#include "platform/net/internal.h"

#include "platform/machine/machine.h"

#include <cerrno>
#include <cstring>
#include <fstream>
#include <sstream>

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>
#include <resolv.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace lan {

int control(unsigned long request, void *argument) {
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (socket < 0) return errno;
    const int error = ioctl(socket, request, argument) == 0 ? 0 : errno;
    ::close(socket);
    return error;
}

ifreq request_for(const std::string &interface) {
    ifreq request{};
    std::strncpy(request.ifr_name, interface.c_str(), IFNAMSIZ - 1);
    return request;
}

address address_in(const sockaddr *from) {
    address found{};
    if (from != nullptr && from->sa_family == AF_INET)
        std::memcpy(found.data(), &reinterpret_cast<const sockaddr_in *>(from)->sin_addr,
                    found.size());
    return found;
}

} // namespace lan

namespace {

using namespace lan;

// What the machine file gives the port: "host", "none" or "own NAME".
std::string plugged_into(std::string_view port) {
    return machine::text("network." + std::string(port), port == "eth0" ? "host" : "none");
}

constexpr std::string_view own_prefix = "own ";

short flags_of(std::string_view port) {
    const std::string interface = linux_name(port);
    ifreq request = request_for(interface);
    return !interface.empty() && control(SIOCGIFFLAGS, &request) == 0 ? request.ifr_flags : 0;
}

} // namespace

namespace lan {

std::optional<host_route> default_route() {
    std::ifstream table("/proc/net/route");
    std::optional<host_route> best;
    unsigned best_metric = 0;
    std::string line;
    std::getline(table, line); // the heading
    while (std::getline(table, line)) {
        std::istringstream words(line);
        std::string interface;
        std::uint32_t destination = 0, gateway = 0, flags = 0, mask = 0;
        unsigned references = 0, uses = 0, metric = 0;
        words >> interface >> std::hex >> destination >> gateway >> flags >> std::dec >>
            references >> uses >> metric >> std::hex >> mask;
        constexpr std::uint32_t usable = 1;
        if (!words || destination != 0 || mask != 0 || (flags & usable) == 0) continue;
        if (best && best_metric <= metric) continue;
        best_metric = metric;
        best = {interface, {}};
        std::memcpy(best->gateway.data(), &gateway, sizeof gateway);
    }
    return best;
}

bool is_own(std::string_view port) {
    return plugged_into(port).starts_with(own_prefix);
}

std::string linux_name(std::string_view port) {
    if (port == "lo0") return "lo";
    const std::string where = plugged_into(port);
    if (where.starts_with(own_prefix)) return where.substr(own_prefix.size());
    if (where != "host") return "";
    const auto route = default_route();
    return route ? route->interface : "";
}

std::vector<port_address> addresses(std::string_view port) {
    const std::string interface = linux_name(port);
    ifaddrs *all = nullptr;
    std::vector<port_address> found;
    if (interface.empty() || getifaddrs(&all) != 0) return found;
    for (const ifaddrs *each = all; each != nullptr; each = each->ifa_next)
        if (each->ifa_addr != nullptr && each->ifa_addr->sa_family == AF_INET &&
            interface == each->ifa_name)
            found.push_back({address_in(each->ifa_addr), address_in(each->ifa_netmask)});
    freeifaddrs(all);
    return found;
}

bool is_up(std::string_view port) {
    return (flags_of(port) & IFF_UP) != 0;
}

bool has_link(std::string_view port) {
    return (flags_of(port) & IFF_RUNNING) != 0;
}

int get_mtu(std::string_view port, int &mtu) {
    const std::string interface = linux_name(port);
    if (interface.empty()) return ENODEV;
    ifreq request = request_for(interface);
    const int error = control(SIOCGIFMTU, &request);
    if (error == 0) mtu = request.ifr_mtu;
    return error;
}

address host_gateway() {
    const auto route = default_route();
    return route ? route->gateway : address{};
}

std::vector<address> host_name_servers() {
    struct __res_state resolver {};
    std::vector<address> found;
    if (res_ninit(&resolver) != 0) return found;
    for (int i = 0; i < resolver.nscount; ++i)
        if (resolver.nsaddr_list[i].sin_family == AF_INET)
            found.push_back(address_in(reinterpret_cast<sockaddr *>(&resolver.nsaddr_list[i])));
    res_nclose(&resolver);
    return found;
}

} // namespace lan

// Which interface plays which port, and what can be asked of it.
#include "platform/net/internal.h"
#include "platform/net/netlink.h"

#include "platform/machine/machine.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstdio>
#include <fstream>
#include <map>
#include <mutex>
#include <sstream>

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>
#include <resolv.h>

namespace {

using namespace lan;

// Virtual networks and tunnels by their port's name, with Linux's name for each.
struct {
    std::mutex lock;
    std::map<std::string, std::string, std::less<>> names;
} made_ports;

std::string own_interface(std::string_view port) {
    {
        const std::lock_guard hold(made_ports.lock);
        if (const auto found = made_ports.names.find(port); found != made_ports.names.end())
            return found->second;
    }
    return machine::network(port).interface;
}

// An interface of the host that isn't the unit's, with the route that Linux prefers.
const route *host_route(const std::vector<route> &all) {
    const route *best = nullptr;
    const auto ports = own_ports();
    for (const route &each : all) {
        if (each.destination != address{} || each.netmask != address{}) continue;
        if ((each.flags & ROUTE_UP) == 0 || (best != nullptr && best->metric <= each.metric))
            continue;
        if (std::ranges::none_of(
                ports, [&](const auto &port) { return own_interface(port) == each.interface; }))
            best = &each;
    }
    return best;
}

struct link_state {
    unsigned flags = 0;
    std::uint32_t changes = 0;
    mac hardware{};
    int mtu = 0;
};

int ask_link(std::string_view port, link_state &state) {
    const std::string interface = linux_name(port);
    ifinfomsg wanted{};
    wanted.ifi_index = static_cast<int>(if_nametoindex(interface.c_str()));
    if (wanted.ifi_index == 0) return ENODEV;
    return netlink_request(RTM_GETLINK, 0, wanted)
        .ask(sizeof wanted,
             [&](const nlmsghdr &, const void *record, const netlink_request::attributes &found) {
                 state.flags = static_cast<const ifinfomsg *>(record)->ifi_flags;
                 if (found.size() > IFLA_ADDRESS)
                     state.hardware = value_in<mac>(found[IFLA_ADDRESS]);
                 if (found.size() > IFLA_MTU) state.mtu = value_in<std::int32_t>(found[IFLA_MTU]);
                 if (found.size() > IFLA_CARRIER_CHANGES)
                     state.changes = value_in<std::uint32_t>(found[IFLA_CARRIER_CHANGES]);
             });
}

address address_in(const sockaddr *from) {
    address found{};
    if (from != nullptr && from->sa_family == AF_INET)
        std::memcpy(found.data(), &reinterpret_cast<const sockaddr_in *>(from)->sin_addr,
                    found.size());
    return found;
}

// A change of the port's link: `flags` and `mask` as in an interface's flags, and one attribute.
int change_link(std::string_view port, unsigned flags, unsigned mask, int type = 0,
                std::span<const std::byte> value = {}) {
    std::string interface;
    ifinfomsg wanted{};
    if (const int error = find_own(port, interface, wanted.ifi_index); error != 0) return error;
    wanted.ifi_flags = flags;
    wanted.ifi_change = mask;
    netlink_request request(RTM_NEWLINK, 0, wanted);
    if (!value.empty()) request.add(type, value.data(), value.size());
    return request.send();
}

// Virtual networks that the unit made on the interface before it restarted.
void remove_old_vlans(const std::string &interface) {
    struct if_nameindex *const all = if_nameindex();
    if (all == nullptr) return;
    for (const struct if_nameindex *each = all; each->if_index != 0; ++each) {
        if (!std::string_view(each->if_name).starts_with(interface + ".")) continue;
        ifinfomsg old{};
        old.ifi_index = static_cast<int>(each->if_index);
        netlink_request(RTM_DELLINK, 0, old).send();
    }
    if_freenameindex(all);
}

} // namespace

namespace lan {

std::vector<std::string> own_ports() {
    std::vector<std::string> found;
    for (const char *port : {"eth0", "eth1"})
        if (machine::network(port).kind == machine::network_kind::own) found.emplace_back(port);
    const std::lock_guard hold(made_ports.lock);
    for (const auto &[name, interface] : made_ports.names) found.push_back(name);
    return found;
}

void note_own_interface(std::string_view port, const std::string &interface) {
    const std::lock_guard hold(made_ports.lock);
    if (interface.empty())
        made_ports.names.erase(std::string(port));
    else
        made_ports.names.insert_or_assign(std::string(port), interface);
}

int find_own(std::string_view port, std::string &interface, int &index) {
    interface = own_interface(port);
    if (interface.empty())
        return machine::network(port).kind == machine::network_kind::host ? EPERM : ENODEV;
    index = static_cast<int>(if_nametoindex(interface.c_str()));
    return index != 0 ? 0 : ENODEV;
}

bool shows_host() {
    return machine::network("eth0").kind == machine::network_kind::host ||
           machine::network("eth1").kind == machine::network_kind::host;
}

int prefix_length(const address &netmask) {
    return std::popcount(std::bit_cast<std::uint32_t>(netmask));
}

void power_on() {
    for (const std::string &port : own_ports()) {
        remove_old_vlans(own_interface(port));
        int error = change_link(port, 0, IFF_UP); // its routes go as well
        for (const port_address &each : addresses(port))
            if (error == 0) error = delete_address(port, each.local);
        if (error != 0)
            std::fprintf(stderr, "karto: the network port %s can't be set up on %s: %s\n",
                         port.c_str(), own_interface(port).c_str(), std::strerror(error));
    }
}

// ---------------------------------------------------------------- ports

bool is_own(std::string_view port) {
    return !own_interface(port).empty();
}

std::string linux_name(std::string_view port) {
    if (port == "lo0") return "lo";
    if (std::string own = own_interface(port); !own.empty()) return own;
    if (machine::network(port).kind != machine::network_kind::host) return "";
    const auto all = routes();
    const route *const best = host_route(all);
    return best != nullptr ? best->interface : "";
}

int set_up(std::string_view port) {
    if (port != "lo0") return change_link(port, IFF_UP, IFF_UP);
    // Only a network of its own, such as a container's, begins without one.
    if (shows_host()) return EPERM;
    ifinfomsg wanted{};
    wanted.ifi_index = static_cast<int>(if_nametoindex("lo"));
    wanted.ifi_flags = wanted.ifi_change = IFF_UP;
    return netlink_request(RTM_NEWLINK, 0, wanted).send();
}

int set_mac(std::string_view port, const mac &wanted) {
    return change_link(port, 0, 0, IFLA_ADDRESS, std::as_bytes(std::span(wanted)));
}

int set_mtu(std::string_view port, int mtu) {
    return change_link(port, 0, 0, IFLA_MTU, std::as_bytes(std::span(&mtu, 1)));
}

mac hardware(std::string_view port) {
    link_state state;
    ask_link(port, state);
    return state.hardware;
}

int get_mtu(std::string_view port, int &mtu) {
    link_state state;
    const int error = ask_link(port, state);
    if (error == 0) mtu = state.mtu;
    return error;
}

bool is_up(std::string_view port) {
    link_state state;
    return ask_link(port, state) == 0 && (state.flags & IFF_UP) != 0;
}

bool has_link(std::string_view port) {
    link_state state;
    return ask_link(port, state) == 0 && (state.flags & IFF_RUNNING) != 0;
}

std::uint32_t link_changes(std::string_view port) {
    link_state state;
    ask_link(port, state);
    return state.changes;
}

std::string port_report(std::string_view port) {
    link_state state;
    const std::string interface = linux_name(port);
    std::ostringstream text;
    text << port << ": ";
    if (ask_link(port, state) != 0) return text.str() + "nothing is plugged in\r\n";
    text << interface << ", " << ((state.flags & IFF_UP) != 0 ? "up" : "down") << ", "
         << ((state.flags & IFF_RUNNING) != 0 ? "link" : "no link") << ", MTU " << state.mtu
         << ", link changes " << state.changes << "\r\n";
    std::ifstream table("/proc/net/dev");
    for (std::string line; std::getline(table, line);) {
        std::istringstream words(line);
        std::string name;
        std::getline(words >> std::ws, name, ':');
        if (name != interface) continue;
        for (const char *what : {"received", "sent"}) {
            std::array<std::uint64_t, 8> counts{};
            for (std::uint64_t &each : counts) words >> each;
            text << "\t" << what << ": " << counts[0] << " bytes, " << counts[1] << " packets, "
                 << counts[2] << " errors, " << counts[3] << " dropped\r\n";
        }
    }
    return text.str();
}

int add_vlan(std::string_view name, std::string_view port, int id) {
    std::string below;
    int index = 0;
    if (const int error = find_own(port, below, index); error != 0) return error;
    const std::string interface = below + "." + std::to_string(id);
    netlink_request request(RTM_NEWLINK, NLM_F_CREATE | NLM_F_EXCL, ifinfomsg{});
    request.add(IFLA_IFNAME, interface.c_str(), interface.size() + 1).add(IFLA_LINK, index);
    const std::size_t info = request.open(IFLA_LINKINFO);
    request.add(IFLA_INFO_KIND, "vlan", 4);
    const std::size_t data = request.open(IFLA_INFO_DATA);
    request.add(IFLA_VLAN_ID, static_cast<std::uint16_t>(id));
    request.close(data);
    request.close(info);
    if (const int error = request.send(); error != 0) return error;
    note_own_interface(name, interface);
    return 0;
}

// ---------------------------------------------------------------- addresses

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

int add_address(std::string_view port, const port_address &wanted, const address &broadcast) {
    std::string interface;
    int index = 0;
    if (const int error = find_own(port, interface, index); error != 0) return error;
    ifaddrmsg record{};
    record.ifa_family = AF_INET;
    record.ifa_prefixlen = static_cast<std::uint8_t>(prefix_length(wanted.netmask));
    record.ifa_index = static_cast<unsigned>(index);
    const bool is_link_local = wanted.local[0] == 169 && wanted.local[1] == 254;
    record.ifa_scope = is_link_local ? RT_SCOPE_LINK : RT_SCOPE_UNIVERSE;
    netlink_request request(RTM_NEWADDR, NLM_F_CREATE | NLM_F_REPLACE, record);
    request.add(IFA_LOCAL, wanted.local).add(IFA_ADDRESS, wanted.local);
    if (broadcast != address{}) request.add(IFA_BROADCAST, broadcast);
    return request.send();
}

int delete_address(std::string_view port, const address &local) {
    std::string interface;
    int index = 0;
    if (const int error = find_own(port, interface, index); error != 0) return error;
    int result = EADDRNOTAVAIL;
    for (const port_address &each : addresses(port)) {
        if (each.local != local) continue;
        ifaddrmsg record{};
        record.ifa_family = AF_INET;
        record.ifa_prefixlen = static_cast<std::uint8_t>(prefix_length(each.netmask));
        record.ifa_index = static_cast<unsigned>(index);
        result = netlink_request(RTM_DELADDR, 0, record).add(IFA_LOCAL, local).send();
    }
    return result;
}

address host_gateway() {
    const auto all = routes();
    const route *const best = host_route(all);
    return best != nullptr ? best->gateway : address{};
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

#include "platform/net/internal.h"
#include "platform/net/netlink.h"

#include <algorithm>
#include <cerrno>
#include <fstream>
#include <sstream>

#include <net/if.h>

namespace {

using namespace lan;

constexpr std::uint32_t default_metric = 1024; // behind those of whoever else sets up the machine

bool is_on_network(const address &target, const port_address &network) {
    for (std::size_t i = 0; i < target.size(); ++i)
        if (((target[i] ^ network.local[i]) & network.netmask[i]) != 0) return false;
    return network.netmask != address{};
}

rtmsg route_record(const address &netmask) {
    rtmsg record{};
    record.rtm_family = AF_INET;
    record.rtm_dst_len = static_cast<std::uint8_t>(prefix_length(netmask));
    record.rtm_table = RT_TABLE_MAIN;
    return record;
}

int change_route(int type, int flags, const address &destination, const address &netmask,
                 const address &gateway) {
    rtmsg record = route_record(netmask);
    std::string interface;
    if (const int error = port_towards(gateway, interface); error != 0) return error;
    const auto has_address = [&](const std::string &port) {
        return std::ranges::any_of(addresses(port),
                                   [&](const auto &each) { return each.local == gateway; });
    };
    const bool is_direct = std::ranges::any_of(own_ports(), has_address); // its own address
    record.rtm_scope = RT_SCOPE_NOWHERE;                                  // any
    if (type == RTM_NEWROUTE) {
        record.rtm_protocol = RTPROT_STATIC;
        record.rtm_type = RTN_UNICAST;
        record.rtm_scope = is_direct ? RT_SCOPE_LINK : RT_SCOPE_UNIVERSE;
    }
    netlink_request request(type, flags, record);
    if (record.rtm_dst_len != 0)
        request.add(RTA_DST, destination);
    else
        request.add(RTA_PRIORITY, default_metric);
    if (!is_direct) request.add(RTA_GATEWAY, gateway);
    return request.add(RTA_OIF, static_cast<int>(if_nametoindex(interface.c_str()))).send();
}

int change_neighbour(int type, int flags, const address &local, const mac *hardware) {
    std::string interface;
    if (const int error = port_towards(local, interface); error != 0) return error;
    ndmsg record{};
    record.ndm_family = AF_INET;
    record.ndm_ifindex = static_cast<int>(if_nametoindex(interface.c_str()));
    record.ndm_state = NUD_PERMANENT;
    netlink_request request(type, flags, record);
    request.add(NDA_DST, local);
    if (hardware != nullptr) request.add(NDA_LLADDR, *hardware);
    return request.send();
}

} // namespace

namespace lan {

int port_towards(const address &target, std::string &interface) {
    for (const std::string &port : own_ports())
        for (const port_address &each : addresses(port))
            if (is_on_network(target, each)) {
                interface = linux_name(port);
                return 0;
            }
    return shows_host() ? EPERM : ENETUNREACH;
}

std::vector<route> routes() {
    std::ifstream table("/proc/net/route");
    std::vector<route> found;
    std::string line;
    std::getline(table, line); // the heading
    while (std::getline(table, line)) {
        std::istringstream words(line);
        route each;
        std::array<std::uint32_t, 3> numbers{};
        unsigned references = 0;
        unsigned uses = 0;
        words >> each.interface >> std::hex >> numbers[0] >> numbers[1] >> each.flags >> std::dec >>
            references >> uses >> each.metric >> std::hex >> numbers[2];
        if (!words) continue;
        std::memcpy(each.destination.data(), &numbers[0], 4);
        std::memcpy(each.gateway.data(), &numbers[1], 4);
        std::memcpy(each.netmask.data(), &numbers[2], 4);
        found.push_back(std::move(each));
    }
    return found;
}

int add_route(const address &destination, const address &netmask, const address &gateway) {
    return change_route(RTM_NEWROUTE, NLM_F_CREATE | NLM_F_EXCL, destination, netmask, gateway);
}

int add_route_through(std::string_view port, const address &destination, const address &netmask) {
    std::string interface;
    int index = 0;
    if (const int error = find_own(port, interface, index); error != 0) return error;
    rtmsg record = route_record(netmask);
    record.rtm_protocol = RTPROT_STATIC;
    record.rtm_type = RTN_UNICAST;
    record.rtm_scope = RT_SCOPE_LINK;
    netlink_request request(RTM_NEWROUTE, NLM_F_CREATE | NLM_F_EXCL, record);
    if (record.rtm_dst_len != 0) request.add(RTA_DST, destination);
    // Also behind a cable to the same network, whichever came first.
    return request.add(RTA_PRIORITY, default_metric).add(RTA_OIF, index).send();
}

int delete_route(const address &destination, const address &netmask, const address &gateway) {
    return change_route(RTM_DELROUTE, 0, destination, netmask, gateway);
}

int delete_default_route() {
    int result = ESRCH;
    for (const std::string &port : own_ports()) {
        const std::string interface = linux_name(port);
        for (const route &each : routes()) {
            if (each.interface != interface || each.netmask != address{}) continue;
            rtmsg record = route_record({});
            record.rtm_scope = RT_SCOPE_NOWHERE;
            result = netlink_request(RTM_DELROUTE, 0, record)
                         .add(RTA_PRIORITY, each.metric)
                         .add(RTA_OIF, static_cast<int>(if_nametoindex(interface.c_str())))
                         .send();
        }
    }
    return result;
}

std::vector<neighbour> neighbours() {
    ndmsg wanted{};
    wanted.ndm_family = AF_INET;
    std::vector<neighbour> found;
    netlink_request(RTM_GETNEIGH, NLM_F_DUMP, wanted)
        .ask(sizeof wanted, [&](const nlmsghdr &, const void *record,
                                const netlink_request::attributes &given) {
            const auto *const from = static_cast<const ndmsg *>(record);
            constexpr int known = NUD_REACHABLE | NUD_STALE | NUD_DELAY | NUD_PROBE | NUD_PERMANENT;
            if ((from->ndm_state & known) == 0 || given.size() <= NDA_CACHEINFO ||
                given[NDA_LLADDR].size() != sizeof(mac))
                return;
            std::array<char, IF_NAMESIZE> name{};
            if_indextoname(static_cast<unsigned>(from->ndm_ifindex), name.data());
            found.push_back({value_in<address>(given[NDA_DST]), value_in<mac>(given[NDA_LLADDR]),
                             (from->ndm_state & NUD_PERMANENT) != 0,
                             value_in<nda_cacheinfo>(given[NDA_CACHEINFO]).ndm_refcnt,
                             name.data()});
        });
    return found;
}

int add_neighbour(const address &local, const mac &hardware) {
    return change_neighbour(RTM_NEWNEIGH, NLM_F_CREATE | NLM_F_REPLACE, local, &hardware);
}

int delete_neighbour(const address &local) {
    return change_neighbour(RTM_DELNEIGH, 0, local, nullptr);
}

std::string memory_report() {
    std::ostringstream text;
    text << std::ifstream("/proc/net/sockstat").rdbuf();
    return text.str();
}

} // namespace lan

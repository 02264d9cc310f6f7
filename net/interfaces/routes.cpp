#include "net/interfaces/state.h"

#include "net/ipv4/ipv4.h"
#include "platform/net/net.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <cstring>

using namespace netmgr;

namespace {

int result_of(int error, const char *failure) {
    if (error == 0) return 0;
    os_error() = error;
    log_printf(LOG_DEBUG, "NETMGR: %s: %d/%s\n", failure, error, std::strerror(error));
    return -1;
}

struct way_out {
    std::string interface;
    ip_address gateway;
};

std::optional<way_out> best_way_out() {
    std::vector<way_out> ways;
    for (const auto all = interfaces().lock(); const interface &each : all->interfaces)
        if (each.is_up && each.gateway != ip_none) ways.push_back({each.name, each.gateway});
    if (ways.empty()) return std::nullopt;
    const auto linked = std::ranges::find_if(
        ways, [](const way_out &each) { return lan::has_link(each.interface); });
    return linked != ways.end() ? *linked : ways.front();
}

bool has_default_route(const way_out &way) {
    const std::string interface = lan::linux_name(way.interface);
    return std::ranges::any_of(lan::routes(), [&](const lan::route &each) {
        return each.netmask == ip_none && each.interface == interface &&
               each.gateway == way.gateway;
    });
}

// True when the way out is a connection that is dialled.
bool choose_link(bool has_gateway) {
    if (lan::shows_host()) return false; // the host's ways stay
    const std::vector<dialled_link> links = net_links();
    const auto best = std::ranges::find_if(links, [&](const dialled_link &each) {
        return each.is_up && (each.is_ours || !has_gateway);
    });
    if (best == links.end()) return false;
    if (has_default_route({best->name, ip_none})) return true;
    lan::delete_default_route();
    const std::string remote = ip_text(best->remote);
    const bool is_set = lan::add_route_through(best->name, {}, {}) == 0;
    log_printf(LOG_DEBUG,
               is_set ? "NETMGR: Changed PPP default route to via %s/%s\n"
                      : "NETMGR: Failed to add default route via %s/%s\n",
               best->name.c_str(), remote.c_str());
    return is_set;
}

// So that streams to groups of viewers also leave a unit that knows no gateway.
void add_multicast_route() {
    constexpr ip_address groups = {224, 0, 0, 0};
    constexpr ip_address mask = {240, 0, 0, 0};
    ip_address own{};
    if (!lan::is_own("eth0") || net_eth_addrs_get("eth0", &own, nullptr, nullptr) != 0) return;
    log_printf(LOG_DEBUG, "NETMGR: Adding multicast route 224.0.0.0/4 via interface eth0\n");
    if (const int error = lan::add_route(groups, mask, own); error != 0 && error != EEXIST)
        log_printf(LOG_DEBUG, "NETMGR: Error adding local multicast route\n");
}

} // namespace

namespace netmgr {

void choose_default_route() {
    static os_mutex changing("DEFROUTE");
    const os_mutex_guard hold(changing);
    const auto best = best_way_out();
    if (choose_link(best.has_value())) return;
    if (!best) {
        log_printf(LOG_DEBUG, "NETMGR: Warning: no available default gateway found\n");
        lan::delete_default_route();
        add_multicast_route();
        return;
    }
    if (!lan::is_own(best->interface) || has_default_route(*best)) return;
    lan::delete_default_route();
    const std::string gateway = ip_text(best->gateway);
    if (const int error = lan::add_route({}, {}, best->gateway); error != 0)
        log_printf(LOG_DEBUG, "NETMGR: Failed to add default route via %s/%s\n",
                   best->interface.c_str(), gateway.c_str());
    else
        log_printf(LOG_DEBUG, "NETMGR: Changed Eth default route to via %s/%s\n",
                   best->interface.c_str(), gateway.c_str());
}

} // namespace netmgr

int net_route_add(const ip_address &destination, const ip_address &netmask,
                  const ip_address &gateway) {
    return result_of(lan::add_route(destination, netmask, gateway), "Couldn't add route");
}

int net_route_del(const ip_address &destination, const ip_address &netmask,
                  const ip_address &gateway) {
    return result_of(lan::delete_route(destination, netmask, gateway), "Couldn't delete route");
}

int net_route_default_add(const ip_address &gateway) {
    if (gateway == ip_none || gateway == ip_address{255, 255, 255, 255}) return 0;
    return result_of(lan::add_route({}, {}, gateway), "Couldn't add default route");
}

int net_route_default_del() {
    return result_of(lan::delete_default_route(), "Couldn't delete default route");
}

// ---------------------------------------------------------------- neighbours

int net_arp_add(const ip_address &address, const mac_address &mac) {
    return result_of(lan::add_neighbour(address, mac), "Couldn't add ARP entry");
}

int net_arp_del(const ip_address &address) {
    return result_of(lan::delete_neighbour(address), "Couldn't delete ARP entry");
}

// One pass over a copy: entries that come back meanwhile are new ones.
int net_arp_flush() {
    int flushed = 0;
    int error = 0;
    for (const lan::neighbour &each : lan::neighbours()) {
        const int result = lan::delete_neighbour(each.local);
        if (result == 0)
            ++flushed;
        else
            error = result;
    }
    log_printf(LOG_DEBUG, "NETMGR: Flushed %d ARP entries from cache\n", flushed);
    return flushed > 0 ? 0 : result_of(error, "Couldn't delete ARP entry");
}

std::vector<net_arp_entry> net_arp_list() {
    std::vector<net_arp_entry> entries;
    for (const lan::neighbour &each : lan::neighbours())
        entries.push_back(
            {each.local, each.hardware, each.is_permanent, each.references, each.interface});
    return entries;
}

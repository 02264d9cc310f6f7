/*
 * Compares peers and ports with the one shared rules object, which stays locked while a check
 * looks at it. Until is_started is set, the address and port checks let everything through.
 * Refusals go into a ring of events inside the same object, so they are noted under the lock the
 * check already holds. Quotas work in pairs: firewall_quota_open hands out a service number, and
 * firewall_quota_close takes it back.
 */
#include "net/firewall/state.h"

#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <algorithm>

namespace {

using namespace firewall;

constexpr std::uint32_t this_machine = 0x7f000001;

bool contains(const std::vector<std::uint16_t> &ports, int port) {
    return std::ranges::find(ports, port) != ports.end();
}

// The camera ports end in 1 to 30 within each of eight blocks of 256. Their numbers begin with 1.
int camera_service(int port) {
    constexpr int blocks = 8;
    constexpr int in_block = 30;
    const int place = port & 0xff;
    // Port 0x101 is place 1 of block 1 and becomes 1 * 30 + 1 = 31; port 31 is place 31 and gets
    // 0. Negative ports need their own test, since their low byte can look like a place.
    if (port < 0 || port >= blocks << 8 || place < 1 || place > in_block) return 0;
    return (port >> 8) * in_block + place;
}

} // namespace

namespace firewall {

os_guarded<rules> &state() {
    static os_guarded<rules> the_rules("FIREWALL");
    return the_rules;
}

std::uint32_t number_of(const ip_address &address) {
    return std::uint32_t{address[0]} << 24 | std::uint32_t{address[1]} << 16 |
           std::uint32_t{address[2]} << 8 | address[3];
}

// The list ends at the first entry with both bounds 0; one with a single bound set doesn't end it.
// The span points into `user`, so it is good only as long as the rules stay locked or are a copy.
std::span<const port_range> protocol_ports::ranges() const {
    const auto end = std::ranges::find_if(
        user, [](const port_range &each) { return each.lowest == 0 && each.highest == 0; });
    return {user.begin(), end};
}

// Half a range, such as 80 to 0, restricts nothing yet. Ports opened by services don't count here
// either.
bool protocol_ports::all_are_open() const {
    return std::ranges::none_of(ranges(), &port_range::is_range);
}

bool protocol_ports::is_named(int port) const {
    return ::contains(opened, port) ||
           std::ranges::any_of(ranges(), [port](const port_range &each) {
               return each.is_range() && port >= each.lowest && port <= each.highest;
           });
}

void rules::note(event type, int port, std::uint32_t address) {
    // next_event is the place to write, and in a full ring that is the oldest event, which gets
    // lost.
    events[next_event] = {timer_wall_seconds(), address, static_cast<std::uint16_t>(port), type};
    next_event = (next_event + 1) % events.size();
}

} // namespace firewall

int firewall_check_ip(const ip_address &peer) {
    const auto rules = state().lock();
    const std::uint32_t address = number_of(peer);
    if (!rules->is_started || rules->permitted[0].address == 0 || address == 0 ||
        address == this_machine)
        return 0;
    for (const subnet &each : rules->permitted) {
        // An address of 0 ends the list; in first place it means that everybody may come in.
        if (each.address == 0) break;
        if (each.contains(address)) return 0;
    }
    rules->note(event::address_rejected, 0, address);
    return -1;
}

bool firewall_shuts_out(const ip_address &peer) {
    constexpr std::int64_t patience_ms = 60'000;
    // The lock is gone at the end of this statement, before firewall_check_ip takes it. Within the
    // minute that check isn't made at all, so no rejection is noted.
    const std::int64_t changed_at = state().lock()->changed_at;
    return kernel::now_ms() - changed_at >= patience_ms && firewall_check_ip(peer) != 0;
}

int fw_ping_blocked() {
    return state().lock()->is_started && settings.ping_response == 0 ? -1 : 0;
}

int firewall_check_tcp_port(int port, const ip_address &peer) {
    const auto rules = state().lock();
    if (!rules->is_started || rules->tcp.all_are_open() || number_of(peer) == this_machine ||
        rules->tcp.is_named(port))
        return 0;
    rules->note(event::tcp_blocked, port, number_of(peer));
    return -1;
}

int firewall_check_tcp_service(int port, firewall_groups groups) {
    const auto rules = state().lock();
    for (std::size_t group = 0; group < rules->groups.size(); ++group) {
        const auto &ports = rules->groups[group].tcp_ports;
        // A group without a list sets no limit. Of several groups, each one that has a list must
        // name the port, whereas for UDP one group that opens it is enough.
        if ((groups >> group & 1) == 0 || ports.empty() || ::contains(ports, port)) continue;
        ++settings.tcp_service_refusals;
        rules->note(event::tcp_service_blocked, port);
        return -1;
    }
    return 0;
}

int firewall_check_connection(const ip_address &peer, int port, firewall_groups groups) {
    return firewall_check_ip(peer) == 0 && firewall_check_tcp_port(port, peer) == 0 &&
                   firewall_check_tcp_service(port, groups) == 0
               ? 0
               : -1;
}

int firewall_check_port(int port, firewall_groups groups, const ip_address &peer) {
    const auto rules = state().lock();
    if (!rules->is_started) return 0;
    bool is_listed = false;
    for (std::size_t group = 0; group < rules->groups.size(); ++group) {
        if ((groups >> group & 1) == 0) continue;
        const group_rules &own = rules->groups[group];
        is_listed = is_listed || own.lists_udp;
        // A group with its own list doesn't fall back on the general ports, even when that list
        // has become empty.
        const bool is_open = own.lists_udp ? ::contains(own.udp_ports, port)
                                           : rules->udp.all_are_open() || rules->udp.is_named(port);
        if (is_open) return 0;
    }
    if (is_listed) ++settings.udp_service_refusals;
    rules->note(is_listed ? event::udp_service_blocked : event::udp_blocked, port, number_of(peer));
    return -1;
}

int firewall_quota_open(int port, firewall_groups groups, int *service) {
    const auto rules = state().lock();
    *service = (groups & rules->quota_groups) != 0 ? camera_service(port) : 0;
    if (*service == 0) return 0;
    // Service 31 counts in place 30. With a quota of 8, the ninth connection is refused and its
    // service set to 0, so there is nothing to give back.
    std::uint16_t &count = rules->connections[static_cast<std::size_t>(*service - 1)];
    if (count < settings.port_service_quota) {
        ++count;
        return 0;
    }
    ++settings.quota_refusals;
    rules->note(event::quota_reached, *service);
    *service = 0;
    return -1;
}

int firewall_quota_close(int service) {
    const auto rules = state().lock();
    // Service 0 becomes a huge number here and fails the bounds test. A count of 0 stays, as it
    // would wrap to 65535.
    const auto place = static_cast<std::size_t>(service - 1);
    if (place < rules->connections.size() && rules->connections[place] > 0) {
        --rules->connections[place];
        return 0;
    }
    log_printf(LOG_DEBUG, "FIREWALL: Bad incoming connection count on close\n");
    return -1;
}

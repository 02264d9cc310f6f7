// Ports that services open and close while the unit runs.
#include "net/firewall/state.h"

#include "runtime/logger/logger.h"

#include <algorithm>

namespace {

using namespace firewall;

constexpr std::size_t most_udp_services = 140;
constexpr std::size_t most_tcp_services = 5;

// Gives the position in `opened`. Closing a port moves the later ones down, so the slot is no
// lasting handle, and ports are closed by number.
int open_port(protocol_ports rules::*protocol, int port, event type) {
    const auto rules = state().lock();
    protocol_ports &ports = (*rules).*protocol;
    // Asked before the limit, so a port that is open anyway gives -1 even when 64 are taken.
    if (ports.is_named(port)) return -1;
    if (ports.opened.size() == most_entries) return -2;
    ports.opened.push_back(static_cast<std::uint16_t>(port));
    rules->note(type, port);
    return static_cast<int>(ports.opened.size()) - 1;
}

void close_port(protocol_ports rules::*protocol, int port, event type) {
    const auto rules = state().lock();
    // A port that is open only through a user's range isn't in `opened`: it stays open and no
    // event is noted.
    if (std::erase(((*rules).*protocol).opened, port) > 0) rules->note(type, port);
}

// `change` gets the rules of each group, and its number.
template <typename Change> void for_groups(firewall_groups groups, Change change) {
    // Held over all the groups, so no check sees the change half made. Bits beyond the last group
    // are ignored.
    const auto rules = state().lock();
    for (std::size_t group = 0; group < rules->groups.size(); ++group)
        if ((groups >> group & 1) != 0) change(rules->groups[group], static_cast<int>(group));
}

} // namespace

int firewall_open_port(int port) {
    return open_port(&rules::tcp, port, event::tcp_opened);
}
int firewall_open_udp_port(int port) {
    return open_port(&rules::udp, port, event::udp_opened);
}
void firewall_close_port(int port) {
    close_port(&rules::tcp, port, event::tcp_closed);
}
void firewall_close_udp_port(int port) {
    close_port(&rules::udp, port, event::udp_closed);
}

void firewall_add_udp_service(firewall_groups groups, int port) {
    for_groups(groups, [&](group_rules &own, int group) {
        // From here on the group gets only its list, even if the port doesn't fit in. A port added
        // twice stands there twice and has to be removed twice.
        own.lists_udp = true;
        if (own.udp_ports.size() < most_udp_services)
            own.udp_ports.push_back(static_cast<std::uint16_t>(port));
        else
            log_printf(LOG_DEBUG,
                       "FIREWALL: Error adding UDP port %d service for VLAN group %d, too many "
                       "exceptions\n",
                       port, group);
    });
}

void firewall_remove_udp_service(firewall_groups groups, int port) {
    for_groups(groups, [&](group_rules &own, int group) {
        // Removes one entry. lists_udp stays set, so a group whose last port goes gets no UDP at
        // all.
        const auto found = std::ranges::find(own.udp_ports, port);
        if (found != own.udp_ports.end())
            own.udp_ports.erase(found);
        else
            log_printf(LOG_DEBUG,
                       "FIREWALL: Error removing UDP port %d service for VLAN group %d, not "
                       "present\n",
                       port, group);
    });
}

void firewall_set_tcp_services(firewall_groups groups, std::span<const std::uint16_t> ports) {
    // Ports after the fifth are dropped without a message. An empty list lifts the limit, as
    // firewall_check_tcp_service skips it.
    const auto kept = ports.first(std::min(ports.size(), most_tcp_services));
    for_groups(groups,
               [&](group_rules &own, int) { own.tcp_ports.assign(kept.begin(), kept.end()); });
}

void firewall_set_quota_groups(firewall_groups groups) {
    // Replaces the former groups. Connections counted before can still be closed, since
    // firewall_quota_close doesn't ask for the group.
    state().lock()->quota_groups = groups;
}

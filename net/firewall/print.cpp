/*
 * Writes the rules and the latest events as text for people. Both printing functions first copy
 * the whole rules object under its lock and then work on the copy, so a slow stream holds up no
 * check. They read the lists as the checks do: an address of 0 ends the permitted ones, and only
 * complete ranges count.
 */
#include "net/firewall/state.h"

#include "runtime/times/times.h"

namespace {

using namespace firewall;

std::string address_of(std::uint32_t address) {
    return std::to_string(address >> 24) + "." + std::to_string(address >> 16 & 0xff) + "." +
           std::to_string(address >> 8 & 0xff) + "." + std::to_string(address & 0xff);
}

// For quota_reached the port is the service number: port 0x101 is shown as 31. Without a default
// case a compiler can point out an event type that has no text.
std::string text_of(const event_record &record) {
    const std::string port = std::to_string(record.port);
    const std::string peer = address_of(record.address);
    switch (record.type) {
    case event::address_rejected: return "rejecting IP address " + peer;
    case event::tcp_blocked: return "block TCP to port " + port + " from " + peer;
    case event::udp_blocked: return "block UDP to port " + port + " from " + peer;
    case event::tcp_opened: return "opening TCP port " + port;
    case event::tcp_closed: return "closing TCP port " + port;
    case event::udp_opened: return "opening UDP port " + port;
    case event::udp_closed: return "closing UDP port " + port;
    case event::tcp_service_blocked:
        return "block TCP to port " + port + " from service-firewalled interface";
    case event::udp_service_blocked:
        return "block UDP to port " + port + " from service-firewalled interface";
    case event::quota_reached: return "block TCP from service-quota Ombrix camera port " + port;
    }
    return "";
}

void print_title(std::FILE *stream, const std::string &title) {
    std::fprintf(stream, "%s\r\n%s\r\n", title.c_str(), std::string(title.size(), '=').c_str());
}

void print_ports(std::FILE *stream, const char *protocol, const protocol_ports &ports) {
    // Ports opened by services aren't listed in this case; they would add nothing.
    if (ports.all_are_open()) {
        std::fprintf(stream, "Connections allowed to all %s ports\r\n\n", protocol);
        return;
    }
    print_title(stream, "Open " + std::string(protocol) + " ports (User)");
    // Half a range can stand in the middle of the list, but it opens nothing and so isn't shown.
    for (const port_range &each : ports.ranges())
        if (each.is_range()) std::fprintf(stream, "%d - %d\r\n", each.lowest, each.highest);
    print_title(stream, "Open " + std::string(protocol) + " ports (System)");
    for (const std::uint16_t port : ports.opened) std::fprintf(stream, "%d - %d\r\n", port, port);
    std::fprintf(stream, "\n");
}

} // namespace

void firewall_print(std::FILE *stream) {
    const rules now = *state().lock(); // printing may wait for a slow reader
    // Linux answers for the whole machine, whatever the setting says.
    std::fprintf(stream, "Ping response ENABLED\r\n\n");
    if (now.permitted[0].address == 0) {
        std::fprintf(stream, "Connections allowed from all IP addresses\r\n\n");
    } else {
        print_title(stream, "Permitted IP addresses");
        for (const subnet &each : now.permitted) {
            if (each.address == 0) break;
            std::fprintf(stream, "%s / %s\r\n", each.address_text.c_str(), each.mask_text.c_str());
        }
        print_title(stream, "Permitted IP addresses (System)");
        // Not an entry of the list: firewall_check_ip lets this address pass before it looks
        // there.
        std::fprintf(stream, "127.0.0.1 / 255.255.255.255\r\n\n");
    }
    print_ports(stream, "TCP", now.tcp);
    print_ports(stream, "UDP", now.udp);
}

void firewall_print_log(std::FILE *stream) {
    const rules now = *state().lock();
    for (std::size_t i = 0; i < now.events.size(); ++i) {
        // Starts at the place to be written next, which holds the oldest event once the ring is
        // full. After three events that is place 3: the unused places have time 0 and are skipped,
        // then 0, 1 and 2 follow.
        const event_record &each = now.events[(now.next_event + i) % now.events.size()];
        if (each.time == 0) continue;
        std::fprintf(stream, "%s UTC: %s\r\n", time_text(each.time, "%a %b %e %H:%M:%S %Y").c_str(),
                     text_of(each).c_str());
    }
}

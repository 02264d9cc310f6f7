// Inside net/firewall: what it goes by.
#pragma once

#include "net/firewall/firewall.h"
#include "runtime/sync/guarded.h"
#include "sysvars/registry/sysvars.h"

#include <array>
#include <atomic>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace firewall {

inline constexpr std::size_t most_entries = 64;

// A permitted subnet, with its texts as they are shown.
struct subnet {
    std::uint32_t address = 0; // 0: the list ends here
    std::uint32_t mask = ~0U;
    std::string address_text = "0.0.0.0";
    std::string mask_text = "255.255.255.255";

    bool contains(std::uint32_t peer) const { return (peer & mask) == (address & mask); }
};
std::uint32_t number_of(const ip_address &address);
// "10.0.0.0/8" or "10.0.0.1" with the mask from elsewhere. Nothing when it isn't an address.
std::optional<subnet> parse_subnet(const std::string &address, const std::string &mask);

struct port_range {
    std::uint16_t lowest = 0;
    std::uint16_t highest = 0;

    // A range of which somebody has typed only the beginning blocks nobody.
    bool is_range() const { return highest != 0 && lowest <= highest; }
};

struct protocol_ports {
    std::array<port_range, most_entries> user;  // none: all are open
    std::vector<std::uint16_t> opened;          // by services
    std::span<const port_range> ranges() const; // those of `user` that count: 0 to 0 ends the list
    bool all_are_open() const;
    bool is_named(int port) const;
};

struct group_rules {
    std::vector<std::uint16_t> udp_ports; // with `lists_udp` nothing else
    bool lists_udp = false;
    std::vector<std::uint16_t> tcp_ports; // empty: all
};

enum class event : std::uint16_t {
    address_rejected = 0,
    tcp_blocked = 1,
    udp_blocked = 2,
    tcp_opened = 5,
    tcp_closed = 6,
    udp_opened = 7,
    udp_closed = 8,
    tcp_service_blocked = 9,
    udp_service_blocked = 10,
    quota_reached = 11,
};
struct event_record {
    std::uint32_t time = 0;
    std::uint32_t address = 0;
    std::uint16_t port = 0;
    event type = event::address_rejected;
};

struct rules {
    bool is_started = false;
    std::array<subnet, most_entries> permitted;
    std::int64_t changed_at = 0; // the permitted ones, on the kernel's clock
    protocol_ports tcp;
    protocol_ports udp;
    std::array<group_rules, 32> groups;
    firewall_groups quota_groups = 0;
    std::array<std::uint16_t, 240> connections{}; // to each camera's port
    std::array<event_record, 64> events;
    std::size_t next_event = 0;

    void note(event type, int port, std::uint32_t address = 0);
};
os_guarded<rules> &state();

struct settings_record {
    sv_word ping_response{1};
    std::atomic<std::uint16_t> port_service_quota{8};
    sv_word quota_refusals{0};
    sv_word tcp_service_refusals{0};
    sv_word udp_service_refusals{0};
};
inline settings_record settings;

// The variables, and their file.
void create_variables();
void show_rules();    // in the variables
bool load_settings(); // false without a file

} // namespace firewall

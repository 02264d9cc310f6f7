// What the files of this module share.
#pragma once

#include "net/sockets/sockets.h"

#include <array>
#include <cstdint>
#include <string>

namespace zrnet {

// ---------------------------------------------------------------- setting up

// What a port or a virtual network is to be set up with. Without an address it uses DHCP.
struct interface_plan {
    std::string name;
    std::string suffix; // of the name that DHCP servers learn
    ip_address address{};
    ip_address netmask{};
    ip_address gateway{};
    std::array<std::uint8_t, 6> mac{}; // 0: its own
};
// Leaves out what can't be right. The stored settings stay as they are.
void check(interface_plan &plan);

// ---------------------------------------------------------------- settings

inline constexpr std::size_t most_vlans = 4;

// Virtual networks on the first port, by their number; the addresses as a port has them.
struct vlan_settings {
    std::array<std::uint16_t, most_vlans> id{}; // 0: none
    std::array<ip_address, most_vlans> address{};
    std::array<ip_address, most_vlans> netmask{};
    std::array<ip_address, most_vlans> gateway{};
};
extern vlan_settings vlans;

struct autoip_settings {
    std::array<char, 16> device{};       // the port; "" for the first one
    std::uint32_t last_address = 0;      // the two lower bytes
    std::uint32_t ignores_conflicts = 0; // an address is kept though others have it
};
extern autoip_settings autoip;

// Those that must hold before the interfaces are set up, with their stored values.
void create_early_settings();
void create_settings();

// PCAP_START, PCAP_END and ETH_REGS_DUMP.
void add_commands();

// ---------------------------------------------------------------- reports

// Keep the variables that tell what DHCP and others gave.
void create_reports();
void update_reports(const char *interface);

} // namespace zrnet

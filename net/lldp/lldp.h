// LLDP: the unit tells the switch who it is, and learns what is plugged in at the other end.
//
// It speaks on an own port only, the one that "lldp_iface" names. Any thread may ask.
#pragma once

#include "net/sockets/sockets.h"

#include <array>
#include <cstdint>
#include <string>
#include <vector>

void lldp_settings_init();
void lldp_start();

// How the unit calls itself: by the MAC address of its port and the port's name. It is a station,
// which passes nothing on.
inline constexpr int lldp_own_chassis_subtype = 4;
inline constexpr int lldp_own_port_subtype = 5;
inline constexpr int lldp_own_capabilities = 0x80;

// Ids and texts come from the network as they were sent: bytes, of any value.
struct lldp_neighbour {
    std::uint32_t changed = 0; // hundredths of a second after the unit's start
    int index = 0;             // stays as long as the neighbour does
    int chassis_subtype = 0;
    std::string chassis;
    int port_subtype = 0;
    std::string port;
    std::string port_description;
    std::string system_name;
    std::string system_description;
    std::uint16_t capabilities = 0;
    std::uint16_t enabled_capabilities = 0;
    struct address {
        int subtype = 0; // 1: IPv4
        std::string value;
        int interface_subtype = 0;
        std::uint32_t interface = 0;
        bool operator==(const address &) const = default;
    };
    std::vector<address> addresses;
    bool operator==(const lldp_neighbour &) const = default;
};

struct lldp_port {
    std::string name; // "eth0"
    int number = 0;   // from 1
    std::array<std::uint8_t, 6> mac{};
    ip_address address{};
    bool sends = false;
    bool receives = false;
    std::uint32_t frames_sent = 0;
    std::uint32_t frames_received = 0;
    std::uint32_t frames_discarded = 0;
    std::uint32_t frames_bad = 0;
    std::uint32_t tlvs_discarded = 0;
    std::uint32_t tlvs_unknown = 0;
    std::uint32_t aged_out = 0;
    std::vector<lldp_neighbour> neighbours;
};
// None on a unit that uses the host's network.
std::vector<lldp_port> lldp_ports();

// What happened to the neighbours since the start.
struct lldp_totals {
    std::uint32_t changed = 0; // hundredths of a second after the unit's start
    std::uint32_t inserts = 0;
    std::uint32_t deletes = 0;
    std::uint32_t drops = 0;
    std::uint32_t ageouts = 0;
};
lldp_totals lldp_get_totals();

std::string lldp_system_name();
std::string lldp_system_description();

// Seconds between two frames, kept in "lldp_ttr". Others set it over the network.
int lldp_interval();
void lldp_set_interval(int seconds);

// What the files of this module share.
#pragma once

#include "platform/net/net.h"

#include <cstring>
#include <span>

namespace lan {

// The own port on whose network the address is: its Linux name. EPERM when that is a network of the
// host, ENETUNREACH when it's nobody's.
int port_towards(const address &target, std::string &interface);

// Linux's name and number of an own port; EPERM for the host's, ENODEV when it isn't there.
int find_own(std::string_view port, std::string &interface, int &index);

// Linux's name for an own port that the machine file doesn't have; "" when it's gone.
void note_own_interface(std::string_view port, const std::string &interface);

// Every own port, virtual networks included.
std::vector<std::string> own_ports();

int prefix_length(const address &netmask);

template <typename Value> Value value_in(std::span<const std::byte> bytes) {
    Value value{};
    if (bytes.size() >= sizeof value) std::memcpy(&value, bytes.data(), sizeof value);
    return value;
}

} // namespace lan

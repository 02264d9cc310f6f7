// The unit's network ports, "eth0" and "eth1", as the machine file's [network] says.
//
// A port is either the host's, which shows the interface of the host's default route and refuses
// every change, or an interface of the unit's own, which it sets up itself. Any thread may call.
// Results: 0, or an errno number, EPERM for whatever would change the host's network.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace lan {

using address = std::array<std::uint8_t, 4>; // in network order
using mac = std::array<std::uint8_t, 6>;

// Takes the unit's own interfaces over, without the addresses and routes that they had.
void power_on();

// ---------------------------------------------------------------- ports

bool is_own(std::string_view port);
// What Linux calls the interface behind the port; "" while there is none.
std::string linux_name(std::string_view port);

struct port_address {
    address local{};
    address netmask{};
};
// In the order in which they were given.
std::vector<port_address> addresses(std::string_view port);

bool is_up(std::string_view port);
bool has_link(std::string_view port);
int get_mtu(std::string_view port, int &mtu);

// What the host's own DHCP client or administrator gave it, for a port of the host.
address host_gateway();
std::vector<address> host_name_servers();

} // namespace lan

// What the files of this module share.
#pragma once

#include "net/dhcp/dhcp.h"
#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "runtime/sync/guarded.h"

#include <optional>
#include <string>
#include <string_view>

namespace netmgr {

struct interface {
    std::string name;
    std::string dhcp_name;
    bool is_up = false;
    mac_address mac{}; // that was set; 0: none
    int mtu = 0;       // likewise

    // The main address, set or leased, and one more. While the interface isn't up, it is to get
    // them.
    ip_address address{};
    ip_address netmask{};
    ip_address gateway{};
    ip_address additional{};
    ip_address additional_mask{};
    // None where it's the first one, too, which stays when the second one goes.
    ip_address second() const { return additional != address ? additional : ip_none; }

    bool uses_dhcp = false;
    dhcp_state dhcp = DHCP_IDLE;
    dhcp_lease lease; // while bound

    bool uses_autoip = false;
    ip_address autoip_saved{};
    ip_address autoip{}; // in use
    bool autoip_keeps = false;
};

struct table {
    std::size_t most = 0; // 0: not initialised
    std::vector<interface> interfaces;
    std::vector<dialled_link> links; // in the order of their ports
    std::string host_name;
    std::string system_name;
    std::vector<ip_address> dns_servers; // those that were set

    interface *find(std::string_view name);
    dialled_link *find_link(std::string_view name);
};
// Never held while handlers run or variables change.
os_guarded<table> &interfaces();

// A copy.
std::optional<dialled_link> find_link(std::string_view name);

// "eth0" for "Ether1", "lo0" for "Loopback", any other name as it stands.
std::string port_name(std::string_view name);

// An interface came or went: the unit's routes follow, then the handlers run.
void run_handlers(bool connect, const std::string &name);

// Gives the default route to the first port with a gateway, those with link before the others.
void choose_default_route();

// Finds an address of the unit's own choice for the interface, and defends it from then on.
void start_autoip(const std::string &name);

void add_commands();

} // namespace netmgr

// What the unit's start sets up: interfaces with their addresses.
#include "net/interfaces/state.h"

#include "drives/services/services.h"
#include "net/ipv4/ipv4.h"
#include "platform/net/net.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <cstring>

using namespace netmgr;

namespace {

// An interface that is up, for a call that changes it; null with a line in the log.
interface *find_ready(table &now, const char *function, const char *name) {
    interface *const found = now.find(port_name(name));
    if (found == nullptr)
        log_printf(LOG_DEBUG, "NETMGR: Cannot find interface for %s(%s)\n", function, name);
    else if (!found->is_up)
        log_printf(LOG_DEBUG, "NETMGR: Interface %s is not UP yet for %s()\n", name, function);
    else
        return found;
    return nullptr;
}

// As the interface's other names: "NETMGR: No such interface (%s) for DHCP enable".
interface *find_to_enable(table &now, const char *what, const char *name) {
    interface *const found = now.find(port_name(name));
    if (now.most == 0)
        log_printf(LOG_DEBUG, "NETMGR: Cannot enable %s - NETMGR uninitialised (%s)\n", what, name);
    else if (found == nullptr)
        log_printf(LOG_DEBUG, "NETMGR: No such interface (%s) for %s enable\n", name, what);
    else
        log_printf(LOG_DEBUG, "NETMGR: Enabled %s on %s\n", what, name);
    return found;
}

int failed(const char *request, int error) {
    log_printf(LOG_DEBUG, "NETMGR: Error on %s (%s)\n", request, std::strerror(error));
    return -1;
}

} // namespace

int netmgr_init(int most_interfaces) {
    interfaces().lock()->most = static_cast<std::size_t>(most_interfaces);
    drive_calls.unit_name = [] { return interfaces().lock()->system_name; };
    add_commands();
    return 0;
}

int net_loopback_init() {
    log_printf(LOG_DEBUG, "NETMGR: Initialise loopback interface lo0\n");
    return lan::is_up("lo0") || lan::set_up("lo0") == 0 ? 0 : -1;
}

int net_if_add(const char *name, const char *dhcp_name) {
    constexpr std::size_t longest = 15;
    const auto now = interfaces().lock();
    if (std::strlen(name) > longest)
        log_printf(LOG_DEBUG, "NETMGR: IF name too long (%s). Should be %zu max\n", name, longest);
    else if (now->most == 0)
        log_printf(LOG_DEBUG, "NETMGR: Cannot add IF - NETMGR uninitialised (%s)\n", name);
    else if (now->interfaces.size() >= now->most)
        log_printf(LOG_DEBUG, "NETMGR: Cannot add IF - No more space (%s)\n", name);
    else {
        interface added;
        added.name = name;
        added.dhcp_name = dhcp_name;
        now->interfaces.push_back(added);
        log_printf(LOG_DEBUG, "NETMGR: Added interface %s\n", name);
        return 0;
    }
    return -1;
}

int net_if_up(const char *name) {
    const std::string port = port_name(name);
    const auto now = interfaces().lock();
    interface *const found = now->find(port);
    if (found == nullptr) {
        log_printf(LOG_DEBUG, "NETMGR: Cannot bring up interface (%s). Not found.\n", name);
        return -1;
    }
    // The host sets up its own.
    if (const int error = lan::is_own(port) ? lan::set_up(port) : 0; error != 0) {
        log_printf(LOG_DEBUG, "NETMGR: Failed to set IF %s up (%s)\n", name, std::strerror(error));
        return -1;
    }
    found->is_up = true;
    return 0;
}

int net_vlan_install(const char *name, const char *port, int id) {
    const int error = lan::add_vlan(name, port_name(port), id);
    return error == 0 ? 0 : failed("SIOCSIFVLAN", error);
}

int net_dhcp_enable(const char *name) {
    const auto now = interfaces().lock();
    interface *const found = find_to_enable(*now, "DHCP", name);
    if (found == nullptr) return -1;
    found->uses_dhcp = true;
    return 0;
}

int net_autoip_enable(const char *name, const ip_address &saved, bool keeps_it) {
    const auto now = interfaces().lock();
    interface *const found = find_to_enable(*now, "AutoIP", name);
    if (found == nullptr) return -1;
    found->uses_autoip = true;
    found->autoip_saved = saved;
    found->autoip_keeps = keeps_it;
    return 0;
}

// ---------------------------------------------------------------- addresses

int net_eth_addrs_set(const char *name, const ip_address &address, const ip_address &broadcast,
                      const ip_address &netmask, const ip_address &gateway) {
    {
        const auto now = interfaces().lock();
        interface *const found = now->find(port_name(name));
        const bool is_ready = find_ready(*now, "net_eth_addrs_set", name) != nullptr;
        if (found == nullptr) return -1;
        if (found->address != ip_none && (found->address != address || found->netmask != netmask))
            lan::delete_address(found->name, found->address);
        // What the unit sends comes from the address that the port got first.
        if (is_ready && found->second() != ip_none)
            lan::delete_address(found->name, found->second());
        const int error =
            is_ready ? lan::add_address(found->name, {address, netmask}, broadcast) : 0;
        if (error != 0) {
            log_printf(LOG_DEBUG, "NETMGR: Error setting address %s on iface %s\n",
                       ip_text(address).c_str(), name);
            return failed("SIOCSIFADDR", error);
        }
        found->address = address;
        found->netmask = netmask;
        found->gateway = gateway;
        if (!is_ready) return -1;
        if (found->second() != ip_none)
            lan::add_address(found->name, {found->second(), found->additional_mask}, {});
    }
    if (gateway == ip_none)
        log_printf(LOG_DEBUG, "NETMGR: No gateway address for net_eth_addrs_set()\n");
    log_printf(LOG_DEBUG, "=====================================\n");
    log_printf(LOG_DEBUG, "Ethernet Interface %s configuration\n", name);
    log_printf(LOG_DEBUG, "IP address: %s\n", ip_text(address).c_str());
    log_printf(LOG_DEBUG, "Netmask:    %s\n", ip_text(netmask).c_str());
    log_printf(LOG_DEBUG, "Broadcast:  %s\n", ip_text(broadcast).c_str());
    log_printf(LOG_DEBUG, "Gateway:    %s\n", ip_text(gateway).c_str());
    return 0;
}

int net_eth_addrs_additional_set(const char *name, const ip_address &address,
                                 const ip_address &netmask) {
    const auto now = interfaces().lock();
    interface *const found = now->find(port_name(name));
    const bool is_ready = find_ready(*now, "net_eth_addrs_additional_set", name) != nullptr;
    if (found == nullptr) return -1;
    if (is_ready && found->second() != ip_none) {
        const int error = lan::delete_address(found->name, found->second());
        if (error != 0)
            log_printf(LOG_DEBUG,
                       "NETMGR: Error on SIOCDIFADDR setting new additional address (%s)\n",
                       std::strerror(error));
        found->additional = ip_none;
    }
    const int error =
        is_ready && address != ip_none && address != found->address
            ? lan::add_address(found->name, {address, netmask}, ip_broadcast(address, netmask))
            : 0;
    if (error != 0) return failed("SIOCAIFADDR", error);
    found->additional = address;
    found->additional_mask = netmask;
    return is_ready ? 0 : -1;
}

int net_eth_addrs_del(const char *name, const ip_address &address) {
    const auto now = interfaces().lock();
    interface *const found = find_ready(*now, "net_eth_addrs_del", name);
    if (found == nullptr) return -1;
    const int error = lan::delete_address(found->name, address);
    if (error != 0) return failed("SIOCDIFADDR", error);
    if (found->address == address) found->address = found->netmask = ip_none;
    // Linux drops it together with the first one of the same network.
    if (found->second() != ip_none)
        lan::add_address(found->name, {found->second(), found->additional_mask}, {});
    return 0;
}

// ---------------------------------------------------------------- hardware

int net_eth_mac_set(const char *name, const mac_address &mac) {
    const std::string text =
        str_printf("%02X:%02X:%02X:%02X:%02X:%02X", mac[0], mac[1], mac[2], mac[3], mac[4], mac[5]);
    const std::string port = port_name(name);
    const auto now = interfaces().lock();
    interface *const found = now->find(port);
    if (found == nullptr) {
        log_printf(LOG_DEBUG, "NETMGR: No such interface %s, cannot set MAC address\n", name);
        return -1;
    }
    found->mac = mac;
    if (const int error = lan::set_mac(port, mac); error != 0) {
        log_printf(LOG_DEBUG,
                   "NETMGR: ioctl(SIOCSIFHWADDR) failed to set MAC address (%s) for %s: %s\n",
                   text.c_str(), name, std::strerror(error));
        return -1;
    }
    log_printf(LOG_DEBUG, "NETMGR: MAC address (%s) set for %s\n", text.c_str(), name);
    return 0;
}

int net_eth_mtu_get(const char *name) {
    int mtu = 0;
    const int error = lan::get_mtu(port_name(name), mtu);
    if (error == 0) return mtu;
    os_error() = error;
    return -1;
}

int net_eth_mtu_set(const char *name, int mtu) {
    const std::string port = port_name(name);
    const int error = lan::set_mtu(port, mtu);
    const int now = net_eth_mtu_get(name);
    if (now == mtu || error == ENODEV)
        if (interface *const found = interfaces().lock()->find(port)) found->mtu = mtu;
    log_printf(LOG_DEBUG, "NETMGR: ifname=%s, new_mtu=%d\n", name, now);
    if (now == mtu) return 0;
    log_printf(LOG_DEBUG, "NETMGR: Error setting MTU. Status=%d Reason=%s\n", error,
               std::strerror(error));
    return -1;
}

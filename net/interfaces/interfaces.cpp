// The table of interfaces, and what is asked of it.
#include "net/interfaces/state.h"

#include "board/eeprom/eeprom.h"
#include "net/ipv4/ipv4.h"
#include "platform/net/net.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include <netinet/in.h>
#include <sys/socket.h>

namespace netmgr {

os_guarded<table> &interfaces() {
    static os_guarded<table> all("IFLIST");
    return all;
}

interface *table::find(std::string_view name) {
    const auto found = std::ranges::find(interfaces, name, &interface::name);
    return found != interfaces.end() ? &*found : nullptr;
}

std::string port_name(std::string_view name) {
    if (name == "Loopback") return "lo0";
    constexpr std::string_view users_name = "Ether";
    if (!name.starts_with(users_name)) return std::string(name);
    int number = 0;
    const std::string_view digits = name.substr(users_name.size());
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    if (error != std::errc{} || end != digits.data() + digits.size() || number < 1)
        return std::string(name);
    return "eth" + std::to_string(number - 1);
}

} // namespace netmgr

using namespace netmgr;

namespace {

// A copy of the named interface.
std::optional<interface> look_up(const char *name) {
    const auto now = interfaces().lock();
    const interface *found = now->find(port_name(name));
    return found != nullptr ? std::optional(*found) : std::nullopt;
}

int not_found(const char *function, const char *name) {
    log_printf(LOG_DEBUG, "NETMGR: Cannot find interface for %s(%s)\n", function, name);
    return -1;
}

} // namespace

std::vector<std::string> net_if_names() {
    std::vector<std::string> names;
    for (const auto all = interfaces().lock(); const interface &each : all->interfaces)
        names.push_back(each.name);
    return names;
}

bool net_if_is_host(const char *name) {
    return !lan::is_own(port_name(name));
}

int net_device_ready(const char *name, const char *, int) {
    if (name == std::string_view("ethernet")) {
        std::optional<int> best;
        for (const int each : {0, 1})
            if (eeprom_has_port(eeprom_boot, each))
                best = std::max(best.value_or(-1),
                                net_device_ready(("eth" + std::to_string(each)).c_str()));
        if (best) return *best;
        log_printf(LOG_DEBUG, "NETMGR: no physical ports enabled, check loopback\n");
        return net_device_ready("lo0");
    }
    const std::string port = port_name(name);
    if (port == "lo0") return lan::is_up(port) ? 1 : 0;
    if (const auto found = look_up(name)) return found->is_up ? 1 : 0;
    if (const auto link = find_link(name)) return link->is_up ? 1 : 0;
    log_printf(LOG_DEBUG, "NETMGR: Cannot find interface (%s) for net_device_ready\n", name);
    return -1;
}

int net_if_status_get(const char *name, bool *up, bool *bound, bool *enabled) {
    const auto found = look_up(name);
    if (!found) {
        log_printf(LOG_DEBUG, "NETMGR: Cannot get status of interface %s. Not found.\n", name);
        return -1;
    }
    *up = found->is_up;
    *bound = found->dhcp == DHCP_BOUND;
    if (enabled != nullptr) *enabled = found->uses_dhcp;
    return 0;
}

int net_link_status_get(const char *name) {
    const std::string port = port_name(name);
    if (port == "lo0") return 1;
    return look_up(name) ? (lan::has_link(port) ? 1 : 0) : -1;
}

int net_eth_addrs_get(const char *name, ip_address *address, ip_address *netmask,
                      ip_address *gateway) {
    if (const auto link = find_link(name); link && link->is_up) {
        if (address != nullptr) *address = link->local;
        if (netmask != nullptr) *netmask = {255, 255, 255, 255};
        if (gateway != nullptr) *gateway = link->remote;
        return 0;
    }
    const auto found = look_up(name);
    if (!found) return not_found("net_eth_addrs_get", name);
    if (!found->is_up) {
        log_printf(LOG_DEBUG, "NETMGR: Interface %s is not ready yet\n", name);
        return -1;
    }
    lan::port_address best;
    for (const lan::port_address &each : lan::addresses(found->name)) {
        if (each.local == found->second()) continue;
        if (best.local == ip_none || ip_is_link_local(best.local)) best = each;
        if (!ip_is_link_local(best.local)) break;
    }
    if (best.local == ip_none) return -1;
    if (address != nullptr) *address = best.local;
    if (netmask != nullptr) *netmask = best.netmask;
    if (gateway != nullptr) *gateway = found->gateway;
    return 0;
}

int net_if_addr_get(const char *name, ip_address *address) {
    if (net_eth_addrs_get(name, address, nullptr, nullptr) == 0) return 0;
    log_printf(LOG_DEBUG, "NETMGR: Error getting address for %s\n", name);
    return -1;
}

int net_autoip_addr_get(const char *name, ip_address *address) {
    const auto found = look_up(name);
    if (!found || found->autoip == ip_none) return -1;
    *address = found->autoip;
    return 0;
}

int net_eth_domain_info_get(const char *name, char *host, std::size_t host_size, char *domain,
                            std::size_t domain_size, char *dns, std::size_t dns_size) {
    const auto found = look_up(name);
    if (!found) return not_found("net_eth_domain_info_get", name);
    if (!found->is_up || found->dhcp != DHCP_BOUND) {
        log_printf(LOG_DEBUG, "NETMGR: Interface %s is not ready yet\n", name);
        return -1;
    }
    const auto give = [&](const char *what, const std::string &text, char *field,
                          std::size_t size) {
        if (text.empty())
            log_printf(LOG_DEBUG, "NETMGR: Could not get DHCP-assigned %s for %s\n", what, name);
        strncpy_term({field, size}, text);
    };
    const dhcp_lease &lease = found->lease;
    give("host name", lease.host_name, host, host_size);
    give("domain name", lease.domain_name, domain, domain_size);
    give("domain server address", lease.dns != ip_none ? ip_text(lease.dns) : "", dns, dns_size);
    return 0;
}

void net_if_device_name_get(const char *name, char *buffer, std::size_t size) {
    const bool is_ethernet = port_name(name).starts_with("eth");
    if (const auto link = find_link(name)) return strncpy_term({buffer, size}, link->user);
    if (!is_ethernet)
        log_printf(LOG_DEBUG, "NETMGR: Error - couldn't find the interface %s\n", name);
    strncpy_term({buffer, size}, is_ethernet ? "ETHER" : "");
}

std::string net_primary_if_get() {
    std::vector<std::string> names;
    for (const auto all = interfaces().lock(); const interface &each : all->interfaces)
        if (each.is_up) names.push_back(each.name);
    for (const std::string &name : names)
        if (lan::has_link(name) && !lan::addresses(name).empty()) return name;
    log_printf(LOG_DEBUG, "NETMGR: No primary interface found, defaulting to eth0\n");
    return "eth0";
}

int net_socket_port(int socket) {
    sockaddr_in local{};
    socklen_t length = sizeof local;
    if (getsockname(socket, reinterpret_cast<sockaddr *>(&local), &length) != 0 ||
        local.sin_family != AF_INET)
        return 0;
    const ip_address address = sock_address(local);
    if (address[0] == 127) return 0;
    const auto second = lan::addresses("eth1");
    return std::ranges::find(second, address, &lan::port_address::local) != second.end() ? 2 : 1;
}

// ---------------------------------------------------------------- names

void net_hostname_get(char *buffer, std::size_t size) {
    std::string host;
    {
        const auto now = interfaces().lock();
        for (const interface &each : now->interfaces) {
            const dhcp_lease &lease = each.lease;
            if (!each.is_up || each.dhcp != DHCP_BOUND || lease.host_name.empty() ||
                lease.domain_name.empty())
                continue;
            host = lease.host_name + "." + lease.domain_name;
            if (host.size() < size) break;
            log_printf(LOG_DEBUG, "NETMGR: Hostname %s on %s too long for caller\n", host.c_str(),
                       each.name.c_str());
            host.clear();
        }
        if (host.empty()) host = now->host_name.size() < size ? now->host_name : "TOO.LONG";
    }
    strncpy_term({buffer, size}, host);
    log_printf(LOG_DEBUG, "NETMGR: hostname %s\n", buffer);
}

void net_hostname_default_set(const char *name) {
    constexpr std::size_t longest = 39;
    const std::string_view given(name);
    const std::string kept(given.size() <= longest ? given : "UNSET");
    log_printf(LOG_DEBUG, "NETMGR: Will use %s for our hostname if DHCP not used\n", kept.c_str());
    interfaces().lock()->host_name = kept;
}

int net_system_name_set(const char *name) {
    constexpr std::size_t longest = 40;
    const std::string_view given(name);
    interfaces().lock()->system_name = given.substr(0, longest);
    if (given.size() <= longest) return 0;
    log_printf(LOG_DEBUG, "NETMGR: System name is too long (%s)\n", name);
    return -1;
}

void net_system_name_get(char *buffer, std::size_t *size) {
    const std::string name = interfaces().lock()->system_name;
    if (name.empty())
        log_printf(LOG_DEBUG, "NETMGR: system name not set\n");
    else
        log_printf(LOG_DEBUG, "NETMGR: system name %s\n", name.c_str());
    strncpy_term({buffer, *size}, name);
    *size = std::string_view(buffer).size();
}

std::vector<ip_address> net_dns_servers() {
    const auto now = interfaces().lock();
    std::vector<ip_address> servers = now->dns_servers;
    if (!servers.empty()) return servers;
    for (const interface &each : now->interfaces)
        if (each.dhcp == DHCP_BOUND && each.lease.dns != ip_none && lan::is_own(each.name))
            servers.push_back(each.lease.dns);
    return servers;
}

bool net_dns_is_fixed() {
    return !interfaces().lock()->dns_servers.empty();
}

std::string net_dns_domain() {
    for (const auto all = interfaces().lock(); const interface &each : all->interfaces)
        if (each.dhcp == DHCP_BOUND && !each.lease.domain_name.empty())
            return each.lease.domain_name;
    return "";
}

void net_dns_servers_set(const std::vector<ip_address> &servers) {
    for (const ip_address &each : servers)
        log_printf(LOG_DEBUG, "NETMGR: Set DNS server %s\n", ip_text(each).c_str());
    interfaces().lock()->dns_servers = servers;
}

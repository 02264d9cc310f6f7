#include "net/interfaces/interfaces.h"

#include "platform/net/net.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <arpa/inet.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

namespace {

std::string mapped(std::string_view name) {
    if (name == "ethernet") return "eth0";
    if (name == "Loopback") return "lo0";
    if (name.starts_with("Ether") && std::atoi(name.substr(5).data()) >= 1)
        return "eth" + std::to_string(std::atoi(name.substr(5).data()) - 1);
    return std::string(name);
}

} // namespace

int net_device_ready(const char *name, const char *, int) {
    const std::string port = mapped(name);
    if (lan::linux_name(port).empty()) return -1;
    return lan::is_up(port) ? 1 : 0;
}

int net_if_status_get(const char *name, bool *up, bool *bound, bool *enabled) {
    const std::string port = mapped(name);
    if (lan::linux_name(port).empty()) {
        log_printf(LOG_DEBUG, "NETMGR: Cannot get status of interface %s. Not found.\n", name);
        return -1;
    }
    *up = lan::is_up(port);
    *bound = *up;
    if (enabled != nullptr) *enabled = true;
    return 0;
}

int net_link_status_get(const char *name) {
    return lan::has_link(mapped(name)) ? 1 : 0;
}

int net_eth_addrs_get(const char *name, ip_address *address, ip_address *netmask,
                      ip_address *gateway) {
    const std::string port = mapped(name);
    const auto found = lan::addresses(port);
    if (found.empty()) return -1;
    if (address != nullptr) *address = found[0].local;
    if (netmask != nullptr) *netmask = found[0].netmask;
    if (gateway != nullptr) *gateway = port == "eth0" ? lan::host_gateway() : ip_address{};
    return 0;
}

int net_if_addr_get(const char *name, ip_address *address) {
    return net_eth_addrs_get(name, address, nullptr, nullptr);
}

int net_eth_domain_info_get(const char *, char *host, std::size_t host_size, char *domain,
                            std::size_t domain_size, char *dns, std::size_t dns_size) {
    char name[256] = "";
    gethostname(name, sizeof name - 1);
    const std::string_view whole(name);
    const auto dot = std::min(whole.find('.'), whole.size());
    strncpy_term({host, host_size}, whole.substr(0, dot));
    strncpy_term({domain, domain_size}, whole.substr(std::min(dot + 1, whole.size())));
    strncpy_term({dns, dns_size}, "");
    const auto servers = lan::host_name_servers();
    if (!servers.empty())
        inet_ntop(AF_INET, servers[0].data(), dns, static_cast<socklen_t>(dns_size));
    return 0;
}

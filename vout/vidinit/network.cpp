#include "board/hwconfig/hwconfig.h"
#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "runtime/text/text.h"
#include "vout/vidinit/internal.h"

#include <array>
#include <string>
#include <vector>

namespace {

constexpr std::size_t line_length = 46;

// Of the port's name servers: those of the lease, and those that somebody has set.
void add_name_servers(std::vector<std::string> &lines, const std::string &port, bool has_lease) {
    const std::vector<ip_address> used = net_dns_servers();
    const std::string first = used.empty() ? "None" : ip_text(used.front());
    std::array<char, 128> host{};
    std::array<char, 128> domain{};
    std::array<char, 64> server{};
    if (!has_lease) {
        lines.push_back("DNS Server:              " + first);
        return;
    }
    if (net_eth_domain_info_get(port.c_str(), host.data(), host.size(), domain.data(),
                                domain.size(), server.data(), server.size()) == 0) {
        lines.push_back(std::string("DHCP DNS host name:      ") + host.data());
        lines.push_back(std::string("DHCP DNS domain name:    ") + domain.data());
        lines.push_back(std::string("DHCP DNS Server:         ") +
                        (server[0] != 0 ? server.data() : "None"));
    }
    if (!used.empty() && first != server.data())
        lines.push_back("Using static DNS Server: " + first);
}

std::vector<std::string> describe(int number) {
    const std::string port = "eth" + std::to_string(number);
    const std::string label = "Eth" + std::to_string(number);
    bool up = false;
    bool bound = false;
    bool enabled = false;
    ip_address address{};
    ip_address netmask{};
    ip_address gateway{};
    if (net_device_ready(port.c_str()) <= 0 ||
        net_if_status_get(port.c_str(), &up, &bound, &enabled) != 0 ||
        net_eth_addrs_get(port.c_str(), &address, &netmask, &gateway) != 0)
        return {label + " is not ready or does not exist"};
    std::vector<std::string> lines = {
        str_printf("%s: interface %s, DHCP %sabled; %sctive", label.c_str(), up ? "UP" : "DOWN",
                   enabled ? "En" : "Dis", bound ? "A" : "Ina"),
        std::string(line_length, '='),
        "IP address:              " + ip_text(address),
    };
    add_name_servers(lines, port, bound);
    lines.push_back("Gateway address:         " + ip_text(gateway));
    lines.push_back("Subnet mask:             " + ip_text(netmask));
    return lines;
}

} // namespace

std::vector<std::string> network_info() {
    std::vector<std::string> lines;
    for (int port = 0; port < hw_config.ethernet_ports; ++port) {
        for (const std::string &line : describe(port))
            lines.push_back(str_pad_right(line, ' ', line_length));
    }
    return lines;
}

// The console's IPCFG: the interfaces with their addresses.
#include "cmd/builtin/commands.h"

#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"

#include <array>
#include <string>

namespace {

constexpr const char *rule = "===============================\r\n";

void print_names(std::FILE *out, const char *name) {
    std::array<char, 128> host{};
    std::array<char, 128> domain{};
    std::array<char, 16> dns{};
    net_eth_domain_info_get(name, host.data(), host.size(), domain.data(), domain.size(),
                            dns.data(), dns.size());
    std::fprintf(out, "DHCP DNS host name:      %s\r\nDHCP DNS domain name:    %s\r\n", host.data(),
                 domain.data());
    std::fprintf(out, "\r\nDHCP DNS Server:         %s\r\n", dns[0] != 0 ? dns.data() : "None");
}

void print_interface(std::FILE *out, const std::string &name) {
    std::string shown = name;
    shown[0] = shown[0] == 'e' ? 'E' : 'V';
    ip_address address{};
    ip_address netmask{};
    ip_address gateway{};
    bool up = false;
    bool bound = false;
    bool uses_dhcp = false;
    if (net_eth_addrs_get(name.c_str(), &address, &netmask, &gateway) != 0 ||
        net_if_status_get(name.c_str(), &up, &bound, &uses_dhcp) != 0) {
        std::fprintf(out, "\r\n%s is not ready or does not exist\r\n", shown.c_str());
        return;
    }
    std::fprintf(out, "\r\n%s: interface %s, DHCP %sabled; %sctive\r\n", shown.c_str(),
                 up ? "UP" : "DOWN", uses_dhcp ? "En" : "Dis", bound ? "A" : "Ina");
    std::fprintf(out, "%s: Link %sctive\r\n%s", shown.c_str(),
                 net_link_status_get(name.c_str()) == 1 ? "A" : "Ina", rule);
    std::fprintf(out, "IP address:              %s\r\n", ip_text(address).c_str());
    if (bound) print_names(out, name.c_str());
    if (net_dns_is_fixed())
        for (const ip_address &each : net_dns_servers())
            std::fprintf(out, "\r\n%s%s\r\n",
                         bound ? "Using static DNS Server: " : "DNS Server:              ",
                         ip_text(each).c_str());
    std::fprintf(out, "Gateway address:         %s\r\nSubnet mask:             %s\r\n%s",
                 ip_text(gateway).c_str(), ip_text(netmask).c_str(), rule);
}

} // namespace

void print_addresses(std::FILE *out) {
    for (const std::string &name : net_if_names()) print_interface(out, name);
}

// What the network gave the unit, in variables and as lines of a page.
#include "net/zrnet/internal.h"
#include "net/zrnet/zrnet.h"

#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <utility>

namespace zrnet {

namespace {

struct given_addresses {
    ip_address address{};
    ip_address netmask{};
    ip_address gateway{};
    std::array<char, 64> dns_name{}; // the unit's own
};

// The variables of an interface begin with the same word.
struct report {
    const char *interface;
    std::string prefix;
    given_addresses shown{};
};
report reports[] = {{"eth0", "dhcp_"}, {"eth1", "dhcp_eth1_"}, {"vlan1", "vlan1_"}};

ip_address chosen_address{};

struct reported_address {
    const char *name;
    ip_address given_addresses::*value;
    const char *help;
};
constexpr reported_address reported[] = {
    {"ip", &given_addresses::address, "Address that the interface has now"},
    {"subnet", &given_addresses::netmask, "Its netmask"},
    {"gateway", &given_addresses::gateway, "Its gateway"},
};

given_addresses ask(const char *interface) {
    given_addresses now;
    if (net_eth_addrs_get(interface, &now.address, &now.netmask, &now.gateway) != 0) {
        log_printf(LOG_DEBUG, "ZRNET: Error getting address of interface %s\n", interface);
        return {};
    }
    if (ip_is_link_local(now.address)) return {}; // nobody gave it
    bool up = false;
    bool bound = false;
    net_if_status_get(interface, &up, &bound);
    std::array<char, 128> host{};
    std::array<char, 128> domain{};
    std::array<char, 16> dns{};
    if (!bound || net_eth_domain_info_get(interface, host.data(), host.size(), domain.data(),
                                          domain.size(), dns.data(), dns.size()) != 0)
        return now;
    std::string name = host.data();
    if (domain[0] != 0) name += "." + std::string(domain.data());
    if (name.size() >= now.dns_name.size()) name = "domain.name.was.too.long";
    strncpy_term(now.dns_name, name);
    log_printf(LOG_DEBUG, "ZRNET: %s DHCP configuration: %s/%s, gateway %s, name \"%s\", DNS %s\n",
               interface, ip_text(now.address).c_str(), ip_text(now.netmask).c_str(),
               ip_text(now.gateway).c_str(), name.c_str(), dns.data());
    return now;
}

void show(report &each, const given_addresses &now) {
    const sv_guard variables;
    const given_addresses before = std::exchange(each.shown, now);
    for (const reported_address &item : reported) {
        if (before.*item.value == now.*item.value) continue;
        sv_mark_changed((each.prefix + item.name).c_str());
        sv_mark_changed((each.prefix + item.name + "_str").c_str());
    }
    if (before.dns_name != now.dns_name) sv_mark_changed((each.prefix + "dns").c_str());
}

// An address of the unit's own choice is tried first at the next start.
void keep_chosen_address(const char *interface) {
    ip_address now{};
    if (net_autoip_addr_get(interface, &now) != 0 || now == chosen_address) return;
    log_printf(LOG_DEBUG, "ZRNET: Received new AutoIP address %u.%u\n", now[2], now[3]);
    const sv_guard variables;
    chosen_address = now;
    autoip.last_address = std::uint32_t{now[2]} << 8 | now[3];
    sv_mark_changed("autoip_full_addr");
    sv_mark_changed("autoip_last_addr");
}

} // namespace

void create_reports() {
    constexpr int shown = SV_NO_STORE | SV_READ_ONLY;
    for (report &each : reports) {
        for (const reported_address &item : reported) {
            const std::string number = each.prefix + item.name;
            const std::string text = number + "_str";
            auto *const value = (each.shown.*item.value).data();
            const sv_definition table[] = {
                {number.c_str(), SV_IP | shown, value, 4, 1, nullptr, item.help},
                {text.c_str(), SV_IP_STRING | shown, value, 4, 1, nullptr, item.help},
            };
            sv_register(SV_NETWORK, table);
        }
        const std::string dns = each.prefix + "dns";
        const sv_definition name{dns.c_str(),
                                 SV_STRING | shown,
                                 each.shown.dns_name.data(),
                                 static_cast<int>(each.shown.dns_name.size()),
                                 1,
                                 nullptr,
                                 "The unit's name as the network knows it"};
        sv_register(SV_NETWORK, {&name, 1});
    }
    const sv_definition chosen{"autoip_full_addr",
                               SV_IP | shown,
                               chosen_address.data(),
                               4,
                               1,
                               nullptr,
                               "The address of the unit's own choice"};
    sv_register(SV_NETWORK, {&chosen, 1});
}

void update_reports(const char *interface) {
    const auto found = std::ranges::find_if(
        reports, [&](const report &each) { return stricmp(each.interface, interface) == 0; });
    if (found != std::end(reports)) show(*found, ask(interface));
    keep_chosen_address(interface);
}

} // namespace zrnet

std::string zrnet_address_report() {
    using namespace zrnet;
    std::string text;
    for (const char *interface : {"eth0", "eth1"}) {
        bool up = false;
        bool bound = false;
        bool uses_dhcp = false;
        if (net_device_ready(interface) < 0 ||
            net_if_status_get(interface, &up, &bound, &uses_dhcp) != 0)
            continue;
        const std::string name = std::string("Eth") + interface[3];
        const given_addresses now = ask(interface);
        const auto line = [&](const char *what, const std::string &value) {
            text += name + " " + what + value + "<br>\r\n";
        };
        line("IP address: ", ip_text(now.address));
        if (uses_dhcp)
            line(bound ? "DHCP configuration selected" : "DHCP negotiation in progress", "");
        line(uses_dhcp ? "gateway address: " : "Gateway address: ", ip_text(now.gateway));
        line(uses_dhcp ? "subnet mask: " : "Subnet mask: ", ip_text(now.netmask));
        if (uses_dhcp) line("DNS system name: ", now.dns_name.data());
    }
    for (const dialled_link &each : net_links())
        if (each.is_up) text += "PPP IP address : " + ip_text(each.local) + "<br>\r\n";
    return text;
}

// The network's settings. Addresses lie in the boot record, which the unit reads before any drive,
// and hold from the next start on.
#include "net/zrnet/internal.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "sysvars/core/core.h"
#include "sysvars/forms/forms.h"
#include "sysvars/pending/pending.h"
#include "sysvars/registry/sysvars.h"

namespace zrnet {

vlan_settings vlans;
autoip_settings autoip;

namespace {

// ---------------------------------------------------------------- in the boot record

struct stored_address {
    const char *number; // each is there as a number and as a text
    const char *text;
    eeprom_address &value;
    const char *help;
};
const stored_address stored_addresses[] = {
    {"ether_ip", "ether_ip_str", eeprom_boot.eth0_ip,
     "Address of the first port from the next start on; 0.0.0.0: DHCP"},
    {"subnet0", "subnet0_str", eeprom_boot.eth0_mask, "Its netmask; 0.0.0.0: that of its class"},
    {"gateway0", "gateway0_str", eeprom_boot.eth0_gateway, "Its gateway"},
    {"eth1_ip", "eth1_ip_str", eeprom_boot.eth1_ip,
     "Address of the second port from the next start on; 0.0.0.0: DHCP"},
    {"subnet_eth1", "subnet_eth1_str", eeprom_boot.eth1_mask, "Its netmask"},
    {"gateway_eth1", "gateway_eth1_str", eeprom_boot.eth1_gateway, "Its gateway"},
    {"dns_primary", "dns_primary_str", eeprom_boot.dns_primary,
     "DNS server from the next start on; 0.0.0.0: the one that DHCP gives"},
    {"dns_secondary", "dns_secondary_str", eeprom_boot.dns_secondary,
     "DNS server to ask when the first one is silent, from the next start on"},
};

// ---------------------------------------------------------------- others

struct {
    ip_address address{};
    ip_address netmask{};
} additional;

void set_additional(const sv_change &) {
    const ip_address mask =
        additional.netmask != ip_none ? additional.netmask : ip_class_mask(additional.address);
    if (ip_is_netmask(mask))
        net_eth_addrs_additional_set("eth0", additional.address, mask);
    else
        sv_refuse();
}

// A port that this board hasn't got keeps what a form for a larger one says, and one that isn't
// plugged in gets it then.
template <int port> std::uint32_t ask_mtu() {
    return port < hw_config.ethernet_ports ? sys_mtu(port) : 0;
}
template <int port> std::uint32_t give_mtu() {
    const std::uint32_t mtu = ask_mtu<port>();
    return mtu != 0 ? mtu : safe_config.mtu[port].load();
}
template <int port> void take_mtu(const sv_change &change) {
    if (port < hw_config.ethernet_ports &&
        sys_mtu_set(port, static_cast<std::uint32_t>(change.number)) == 0)
        return;
    if (ask_mtu<port>() == 0)
        safe_config.mtu[port] = static_cast<std::uint32_t>(change.number);
    else
        sv_refuse();
}

std::uint32_t vlans_available = most_vlans;

} // namespace

void create_early_settings() {
    constexpr int addresses = SV_IP_STRING | SV_INDEXED;
    constexpr int count = most_vlans;
    const sv_definition table[] = {
        {"autoip_device_override", SV_STRING, autoip.device.data(), autoip.device.size(), 1,
         nullptr, "Port that also gets an address of its own choice: eth0 when empty, eth1, none"},
        {"autoip_last_addr", SV_UNSIGNED, &autoip.last_address, 4, 1, nullptr,
         "Lower half of that address, which is tried first at the next start"},
        {"autoip_conflicts_ignore", SV_UNSIGNED, &autoip.ignores_conflicts, 4, 1, nullptr,
         "1: the address is kept though others have it"},
        {"vlans_available", SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY, &vlans_available, 4, 1,
         nullptr, "Virtual networks that the first port can have"},
        {"vlan_id", SV_USHORT | SV_INDEXED, vlans.id.data(), 2, count, nullptr,
         "Number of each virtual network, 1 to 4094; 0: none. All hold from the next start"},
        {"vlan_ip_str", addresses, vlans.address.data(), 4, count, nullptr,
         "The unit's address there; 0.0.0.0: DHCP"},
        {"vlan_subnet_str", addresses, vlans.netmask.data(), 4, count, nullptr, "Netmask there"},
        {"vlan_gateway_str", addresses, vlans.gateway.data(), 4, count, nullptr, "Gateway there"},
    };
    sv_register(SV_NETWORK, table);
    for (const sv_definition &each : table)
        if ((each.flags & SV_NO_STORE) == 0) sv_load_specific(0, each.name);
}

void create_settings() {
    for (const stored_address &each : stored_addresses) {
        const sv_definition table[] = {
            {each.number, SV_IP | SV_NO_STORE, each.value.data(), 4, 1, pending_store_variable,
             each.help},
            {each.text, SV_IP_STRING | SV_NO_STORE, each.value.data(), 4, 1, pending_store_variable,
             each.help},
        };
        sv_register(SV_NETWORK, table);
    }
    constexpr int from_production = SV_UINT8 | SV_INDEXED | SV_NO_STORE | SV_READ_ONLY;
    const sv_definition table[] = {
        {"eth0_ip_additional_addr", SV_IP_STRING, additional.address.data(), 4, 1, set_additional,
         "One more address of the first port"},
        {"eth0_ip_additional_mask", SV_IP_STRING, additional.netmask.data(), 4, 1, set_additional,
         "Its netmask"},
        {"ether_mtu", SV_F_UINT, sv_function(give_mtu<0>), 4, 1, take_mtu<0>,
         "Largest packet of the first port, 68 to 1500"},
        {"ether1_mtu", SV_F_UINT, sv_function(give_mtu<1>), 4, 1, take_mtu<1>,
         "The same for the second port"},
        {"mac_address", from_production, eeprom_cal.eth0_mac.data(), 1, 6, nullptr,
         "Hardware address of the first port"},
        {"mac_address_eth1", from_production, eeprom_cal.eth1_mac.data(), 1, 6, nullptr,
         "Hardware address of the second port"},
    };
    sv_register(SV_NETWORK, table);
}

} // namespace zrnet

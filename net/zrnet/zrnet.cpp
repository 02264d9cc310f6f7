#include "net/zrnet/zrnet.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "net/hosts/hosts.h"
#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "net/mdns/mdns.h"
#include "net/modem/modem.h"
#include "net/zrnet/internal.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <cstring>

namespace {

using namespace zrnet;

// ---------------------------------------------------------------- names

std::string mac_text(const eeprom_mac &mac) {
    return str_printf("%02X-%02X-%02X-%02X-%02X-%02X", mac[0], mac[1], mac[2], mac[3], mac[4],
                      mac[5]);
}

std::string system_name() {
    const std::string serial = eeprom_cal.machine_serial;
    return serial.empty() ? mac_text(eeprom_cal.eth0_mac) : serial;
}

void set_names() {
    const std::string name = system_name();
    if (net_system_name_set(name.c_str()) != 0)
        log_printf(LOG_DEBUG, "ZRNET: Error setting system name (%s)\n", name.c_str());
    net_hostname_default_set(name.c_str());
}

std::string dhcp_name(const std::string &suffix) {
    constexpr std::size_t longest = 40;
    return system_name().substr(0, longest - suffix.size()) + suffix;
}

// ---------------------------------------------------------------- one interface

void set_address(const interface_plan &plan) {
    const char *const name = plan.name.c_str();
    const ip_address broadcast = ip_broadcast(plan.address, plan.netmask);
    log_printf(LOG_DEBUG, "ZRNET: Stored %s addresses: %s/%s (Gateway: %s, Broadcast: %s)\n", name,
               ip_text(plan.address).c_str(), ip_text(plan.netmask).c_str(),
               ip_text(plan.gateway).c_str(), ip_text(broadcast).c_str());
    if (plan.address == ip_none) {
        if (net_dhcp_enable(name) != 0)
            log_printf(LOG_DEBUG, "ZRNET: Error enabling DHCP on %s\n", name);
    } else if (net_eth_addrs_set(name, plan.address, broadcast, plan.netmask, plan.gateway) != 0) {
        log_printf(LOG_DEBUG, "ZRNET: Error adding %s address\n", name);
    }
}

void configure(interface_plan plan) {
    const char *const name = plan.name.c_str();
    if (net_if_add(name, dhcp_name(plan.suffix).c_str()) != 0)
        log_printf(LOG_DEBUG, "ZRNET: Error adding %s\n", name);
    if (plan.mac != mac_address{} && !net_if_is_host(name) && net_eth_mac_set(name, plan.mac) != 0)
        log_printf(LOG_DEBUG, "ZRNET: Error setting MAC address on %s\n", name);
    if (net_if_up(name) != 0) log_printf(LOG_DEBUG, "ZRNET: Error bringing %s up\n", name);
    check(plan);
    set_address(plan);
    const std::string chosen = autoip.device.data();
    if (plan.address != ip_none || net_if_is_host(name) ||
        plan.name != (chosen.empty() ? "eth0" : chosen))
        return;
    log_printf(LOG_DEBUG, "ZRNET: Enabling AutoIP on %s\n", name);
    ip_address saved{};
    if (autoip.last_address != 0) {
        saved = {169, 254, static_cast<std::uint8_t>(autoip.last_address >> 8),
                 static_cast<std::uint8_t>(autoip.last_address)};
        log_printf(LOG_DEBUG, "ZRNET: Loading saved AutoIP address %u.%u\n", saved[2], saved[3]);
    }
    net_autoip_enable(name, saved, autoip.ignores_conflicts != 0);
}

// ---------------------------------------------------------------- all of them

bool has_port(int port) {
    return eeprom_has_port(eeprom_boot, port);
}

void configure_ports() {
    const eeprom_boot_data &boot = eeprom_boot;
    if (has_port(0))
        configure(
            {"eth0", "-E0", boot.eth0_ip, boot.eth0_mask, boot.eth0_gateway, eeprom_cal.eth0_mac});
    if (has_port(1))
        configure(
            {"eth1", "-E1", boot.eth1_ip, boot.eth1_mask, boot.eth1_gateway, eeprom_cal.eth1_mac});
}

void configure_vlans() {
    if (!has_port(0)) return; // they lie on it
    for (std::size_t i = 0; i < most_vlans; ++i) {
        const int id = vlans.id[i];
        if (id == 0) continue;
        const std::string number = std::to_string(i + 1);
        log_printf(LOG_DEBUG, "ZRNET: setting up vlan%s vid %d\n", number.c_str(), id);
        if (net_vlan_install(("vlan" + number).c_str(), "eth0", id) != 0) {
            log_printf(LOG_DEBUG, "ZRNET: zrk_vlan_install_vid() failed for vlan%s vid %d\n",
                       number.c_str(), id);
            continue;
        }
        configure({"vlan" + number,
                   "-V" + number,
                   vlans.address[i],
                   vlans.netmask[i],
                   vlans.gateway[i],
                   {}});
    }
}

void set_dns_servers() {
    std::vector<ip_address> servers;
    for (const ip_address &each : {eeprom_boot.dns_primary, eeprom_boot.dns_secondary})
        if (each != ip_none) servers.push_back(each);
    net_dns_servers_set(servers);
}

void update_mdns(const char *interface) {
    log_printf(LOG_DEBUG, "ZRNET: Reconfigure mDNS interfaces (%s changed)\n", interface);
    mdns_reconfigure();
}

constexpr sys_network_calls network_calls{
    .set_mtu = [](const char *name,
                  std::uint32_t mtu) { return net_eth_mtu_set(name, static_cast<int>(mtu)); },
    .get_mtu = net_eth_mtu_get,
};

} // namespace

void zrnet::check(interface_plan &plan) {
    if (plan.address == ip_none) return;
    if (plan.netmask == ip_none) plan.netmask = ip_class_mask(plan.address);
    const std::string given = ip_text(plan.address) + "/" + ip_text(plan.netmask) +
                              " (Gateway: " + ip_text(plan.gateway) + ")";
    if (!ip_is_netmask(plan.netmask)) {
        log_printf(LOG_DEBUG, "ZRNET: Error on %s - invalid subnet : %s using DHCP instead\n",
                   plan.name.c_str(), given.c_str());
        plan.address = ip_none;
    } else if (plan.gateway != ip_none &&
               !ip_same_network(plan.gateway, plan.address, plan.netmask)) {
        log_printf(LOG_DEBUG, "ZRNET: Error on %s - invalid gateway : %s disable gateway\n",
                   plan.name.c_str(), given.c_str());
        plan.gateway = ip_none;
    }
}

void zrnet_start() {
    set_names();
    net_hosts_load();
    net_profiles_load();
    create_early_settings();
    const auto used = std::ranges::count_if(vlans.id, [](int id) { return id != 0; });
    if (netmgr_init(hw_config.ethernet_ports + static_cast<int>(used)) != 0) {
        log_printf(LOG_DEBUG, "ZRNET Error initialising NETMGR\n");
        return;
    }
    if (net_loopback_init() != 0) log_printf(LOG_DEBUG, "ZRNET: Error adding lo0\n");
    set_dns_servers();
    create_reports();
    net_on_connect_add(update_reports);
    net_on_disconnect_add(update_reports);
    net_on_connect_add(update_mdns);
    net_on_disconnect_add(update_mdns);
    configure_ports();
    configure_vlans();
    sys_set_network_calls(&network_calls);
    create_settings();
    modem_settings_init();
    if (mdns_start() != 0) log_printf(LOG_DEBUG, "ZRNET: Error starting mDNS\n");
    add_commands();
    netmgr_start(); // last: a lease may be there at once
}

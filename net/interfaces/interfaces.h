// The unit's network interfaces: the Ethernet ports "eth0" and "eth1", virtual networks "vlan1" and
// on, and the loopback "lo0". It keeps their addresses and the unit's routes, and tells who wants
// to know when one of them comes or goes.
//
// An interface may also be called as users know it: "Ether1" is eth0, "Loopback" lo0. A connection
// that is dialled has its serial port's name, "COM1"; the first port that is used for them is also
// "ppp0" and "PPP_Link1". Any thread may call; before the network is up there are no interfaces.
// Results: 0, or -1 with a line in the log.
#pragma once

#include "net/sockets/sockets.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

using mac_address = std::array<std::uint8_t, 6>;

// ---------------------------------------------------------------- asking

std::vector<std::string> net_if_names();
// Whether it's the host machine's, which nobody may change from here.
bool net_if_is_host(const char *name);

// 1 when the interface is ready, 0 when it isn't yet, -1 when there is none. "ethernet" stands for
// any port that the unit has, or the loopback without one. Answers at once.
int net_device_ready(const char *name, const char *file = __builtin_FILE(),
                     int line = __builtin_LINE());

// `enabled` tells whether the interface uses DHCP, `bound` whether it has a lease.
int net_if_status_get(const char *name, bool *up, bool *bound, bool *enabled = nullptr);
// 1 or 0, or -1 when it can't be told.
int net_link_status_get(const char *name);

// Each pointer may be null. An address of the unit's own choice (169.254.x.x) only counts while
// there is no other.
int net_eth_addrs_get(const char *name, ip_address *address, ip_address *netmask,
                      ip_address *gateway);
int net_if_addr_get(const char *name, ip_address *address);
// The one of its own choice, also beside others.
int net_autoip_addr_get(const char *name, ip_address *address);
// What the lease says of names; a missing one is empty. -1 without a lease.
int net_eth_domain_info_get(const char *name, char *host, std::size_t host_size, char *domain,
                            std::size_t domain_size, char *dns, std::size_t dns_size);

// "ETHER" for an Ethernet interface; of a connection that is dialled the name with which its caller
// has logged in; else "".
void net_if_device_name_get(const char *name, char *buffer, std::size_t size);
// The first one that is up, has link and an address; eth0 without any.
std::string net_primary_if_get();

// The port that a connection comes through: 1 for eth0, 2 for eth1, 0 within the unit.
int net_socket_port(int socket);

// ---------------------------------------------------------------- connections that are dialled
//
// Whoever dials them tells of them here.

struct dialled_link {
    std::string name; // of the serial port, "COM1"
    bool is_up = false;
    bool is_ours = false; // the unit has called
    std::string user;
    ip_address local{};
    ip_address remote{};
    ip_address network{}; // behind the other end
    ip_address netmask{}; // 0.0.0.0: there is none
};
std::vector<dialled_link> net_links();

void net_link_add(const std::string &name); // a port that isn't connected yet
// Once packets pass. The unit's default route leads through a connection that it has dialled, and
// through others only where there is no gateway.
void net_link_up(const dialled_link &link);
void net_link_down(const std::string &name);

// ---------------------------------------------------------------- neighbours

struct net_arp_entry {
    ip_address address{};
    mac_address mac{};
    bool is_permanent = false;
    std::uint32_t references = 0;
    std::string interface;
};
std::vector<net_arp_entry> net_arp_list();

// ---------------------------------------------------------------- names

// As DHCP gave it, with its domain, else the unit's own; "TOO.LONG" when it doesn't fit.
void net_hostname_get(char *buffer, std::size_t size);
void net_hostname_default_set(const char *name);
// Up to 40 characters count; -1 when there were more.
int net_system_name_set(const char *name);
// "" when none was set. `size` becomes the length.
void net_system_name_get(char *buffer, std::size_t *size);

// The unit's own DNS servers, in the order in which to ask them: those that were set, else what
// DHCP gave. None for a unit that uses the host's network.
std::vector<ip_address> net_dns_servers();
bool net_dns_is_fixed(); // they were set
// Where those look for names without a full stop; "" when nobody said.
std::string net_dns_domain();
void net_dns_servers_set(const std::vector<ip_address> &servers);

// ---------------------------------------------------------------- setting up

// Room for that many interfaces, and the console's commands.
int netmgr_init(int most_interfaces);
int net_loopback_init();
// `dhcp_name` is what DHCP servers learn.
int net_if_add(const char *name, const char *dhcp_name);
int net_if_up(const char *name);
// A virtual network on that port becomes an interface that can be added. `id` is 1 to 4094.
int net_vlan_install(const char *name, const char *port, int id);
int net_dhcp_enable(const char *name);
// Gives the interface an address of its own choice (169.254.x.x) as well: the saved one, when that
// is free. `keeps_it` holds on to it though others have it, too.
int net_autoip_enable(const char *name, const ip_address &saved, bool keeps_it);

// Called with the interface's name on the thread that saw the change. Handlers come before
// netmgr_start, since an address may be there at once.
using net_handler = void (*)(const char *name);
void net_on_connect_add(net_handler handler);
void net_on_disconnect_add(net_handler handler);
// When a port of the unit has an address and its link again, for whoever waits to get through. One
// of its own choice doesn't count.
void net_on_return_add(net_handler handler);

// Starts a thread for each interface, which keeps its addresses from now on, and brings it up if it
// was plugged in late.
void netmgr_start();

// ---------------------------------------------------------------- changing
//
// The host's network refuses all of it.

// Replaces the interface's address. 0.0.0.0 stands for no gateway.
int net_eth_addrs_set(const char *name, const ip_address &address, const ip_address &broadcast,
                      const ip_address &netmask, const ip_address &gateway);
// One more address beside it, in place of the one that was set before; 0.0.0.0 removes that.
int net_eth_addrs_additional_set(const char *name, const ip_address &address,
                                 const ip_address &netmask);
int net_eth_addrs_del(const char *name, const ip_address &address);

int net_eth_mac_set(const char *name, const mac_address &mac);
int net_eth_mtu_get(const char *name); // -1 with the reason in os_error()
int net_eth_mtu_set(const char *name, int mtu);

int net_route_add(const ip_address &destination, const ip_address &netmask,
                  const ip_address &gateway);
int net_route_del(const ip_address &destination, const ip_address &netmask,
                  const ip_address &gateway);
int net_route_default_add(const ip_address &gateway);
int net_route_default_del();

int net_arp_add(const ip_address &address, const mac_address &mac);
int net_arp_del(const ip_address &address);
int net_arp_flush();

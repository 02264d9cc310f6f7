// The unit's network interfaces: the Ethernet ports "eth0" and "eth1" with their addresses, the
// loopback "lo0", and who has to hear of it when one of them comes or goes.
//
// An interface may also be called as users know it: "Ether1" is eth0, "Loopback" lo0. Any thread may
// call; before the network is up there are no interfaces. Results: 0, or -1 with a line in the log.
#pragma once

#include "net/sockets/sockets.h"

#include <cstddef>

// ---------------------------------------------------------------- asking

// 1 when the interface is ready, 0 when it isn't yet, -1 when there is none. "ethernet" stands for
// the first port that the unit has. Answers at once.
int net_device_ready(const char *name, const char *file = __builtin_FILE(),
                     int line = __builtin_LINE());

// `enabled` tells whether the interface uses DHCP, `bound` whether it has a lease.
int net_if_status_get(const char *name, bool *up, bool *bound, bool *enabled = nullptr);
// 1 or 0, or -1 when it can't be told.
int net_link_status_get(const char *name);

// Each pointer may be null.
int net_eth_addrs_get(const char *name, ip_address *address, ip_address *netmask,
                      ip_address *gateway);
int net_if_addr_get(const char *name, ip_address *address);
// What the lease says of names; a missing one is empty. -1 without a lease.
int net_eth_domain_info_get(const char *name, char *host, std::size_t host_size, char *domain,
                            std::size_t domain_size, char *dns, std::size_t dns_size);

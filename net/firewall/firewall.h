// Whom the unit answers: permitted addresses and subnets, open ports, and how many may use one
// camera port at a time. The daemon manager asks at each connection, whoever receives datagrams at
// each of those.
//
// Ports are the services' own, without the machine's offset. A peer belongs to one or more of 32
// groups, as virtual networks divide them; without those everybody is in the first one. Checks
// return 0 to pass and -1 to drop. Any thread may call. The settings lie in a file of their own
// (docs/formats/firewall.md).
#pragma once

#include "net/sockets/sockets.h"

#include <cstdint>
#include <cstdio>
#include <span>

using firewall_groups = std::uint32_t; // bit g for group g
inline constexpr firewall_groups firewall_first_group = 1;

// Reads the settings; before the network comes up. Until then everything passes.
void firewall_init();
// 0, or -1 when they can't be stored.
int firewall_save();
// The application drive was mounted while the unit runs. One without settings gets the unit's;
// those that couldn't be read at the start hold from now on.
void firewall_drive_arrived();

// ---------------------------------------------------------------- checks

// What a new TCP connection has to pass: the four below, but for the quota.
int firewall_check_connection(const ip_address &peer, int port,
                              firewall_groups groups = firewall_first_group);
int firewall_check_ip(const ip_address &peer);
// Whether somebody who was let in may stay no longer, since the permitted addresses have changed: a
// minute after the last change, or who types them one by one would cut himself off.
bool firewall_shuts_out(const ip_address &peer);
int firewall_check_tcp_port(int port, const ip_address &peer);
int firewall_check_tcp_service(int port, firewall_groups groups);
// UDP.
int firewall_check_port(int port, firewall_groups groups, const ip_address &peer);
// Whether pings get no answer.
int fw_ping_blocked();

// Connections to a camera's port count. `service` is for firewall_quota_close; 0: not counted.
int firewall_quota_open(int port, firewall_groups groups, int *service);
int firewall_quota_close(int service);

// ---------------------------------------------------------------- opened by services

// The slot; -1 when the port is open anyway, -2 when 64 were opened.
int firewall_open_port(int port);
int firewall_open_udp_port(int port);
void firewall_close_port(int port);
void firewall_close_udp_port(int port);

// A group with a list of its own gets nothing but what is on it.
void firewall_add_udp_service(firewall_groups groups, int port);
void firewall_remove_udp_service(firewall_groups groups, int port);
void firewall_set_tcp_services(firewall_groups groups, std::span<const std::uint16_t> ports);
void firewall_set_quota_groups(firewall_groups groups);

// ---------------------------------------------------------------- for people

void firewall_print(std::FILE *stream);
void firewall_print_log(std::FILE *stream); // the latest events, the oldest first

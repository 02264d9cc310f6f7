// Names of other machines: the unit's own table of hosts, the one way to turn a name into an
// address, and the connections that it can dial. Both tables are read once, while the network comes
// up, from "etc/hosts" and "etc/profiles" on the application drive. For threads.
#pragma once

#include "net/sockets/sockets.h"

#include <cstdio>
#include <optional>
#include <string>
#include <string_view>

// ---------------------------------------------------------------- names

// The IPv4 address of a name or a dotted address: from the table of hosts, else from the unit's own
// DNS servers where it has any, else as the host machine knows it. 0; EAI_NONAME when nobody knows
// the name; another EAI_ number when it couldn't be asked for (gai_strerror has its text). It may
// wait for seconds.
int net_resolve(const char *name, ip_address *address);
// The same for services that only need the address: why there is none stands in the log, behind the
// name of who asked.
std::optional<ip_address> net_look_up(const char *who, const std::string &name);

// The table alone, whatever the case: 0, or -1 when it doesn't have the name. "HOME" is the unit
// itself, at its first network port.
int net_host_find(const char *name, ip_address *address);

// ---------------------------------------------------------------- connections to dial

struct net_profile {
    std::string station; // the user's name there
    std::string password;
    std::string port; // "COM2"
    std::string number;
    ip_address lan{}; // a network behind it
    ip_address subnet{};
};
// Whatever the case. The profiles stay as they are until the unit restarts.
const net_profile *net_profile_find(std::string_view station);

// For connections that log in with a name and a password: what a name, exactly as written, has to
// give, and whether it gave that. A profile without a password lets nobody in.
std::optional<std::string> net_pap_secret(std::string_view user);
bool net_pap_check(std::string_view user, std::string_view password);

// ---------------------------------------------------------------- start

// 0, or -1 when the table is there already.
int net_hosts_load();
int net_profiles_load();

// For the console.
void net_hosts_print(std::FILE *stream);
void net_profiles_print(std::FILE *stream);

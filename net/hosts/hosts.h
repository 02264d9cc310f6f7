// Names of other machines: the unit's own table of hosts, and the one way to turn a name into an
// address.
#pragma once

#include "net/sockets/sockets.h"

// The IPv4 address of a name or a dotted address: from the table of hosts, else from the unit's DNS
// server, else as the host machine knows it. 0; EAI_NONAME when nobody knows the name; another
// EAI_ number when it couldn't be asked for (gai_strerror has its text). It may wait for seconds.
int net_resolve(const char *name, ip_address *address);

// The table alone, whatever the case: 0, or -1 when it doesn't have the name.
int net_host_find(const char *name, ip_address *address);

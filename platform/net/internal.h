// What the files of this module share.
#pragma once

#include "platform/net/net.h"

#include <optional>

#include <net/if.h>
#include <sys/socket.h>

namespace lan {

// An ioctl of the TCP/IP stack: 0 or an errno number.
int control(unsigned long request, void *argument);
ifreq request_for(const std::string &interface);

// 0.0.0.0 for what isn't IPv4.
address address_in(const sockaddr *from);

struct host_route {
    std::string interface;
    address gateway;
};
// The one that Linux prefers.
std::optional<host_route> default_route();

} // namespace lan

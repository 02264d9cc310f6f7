#include "net/udp/udp.h"

#include "fs/posix/posix.h"
#include "net/interfaces/interfaces.h"
#include "net/udp/endpoints.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <cerrno>
#include <cstring>
#include <string>

#include <fcntl.h>
#include <sys/socket.h>

using namespace udp;

namespace {

template <typename Value> int give(void *argument, Value value) {
    std::memcpy(argument, &value, sizeof value);
    return 0;
}

int local_port(const endpoint &own, void *argument) {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    if (getsockname(own.socket, reinterpret_cast<sockaddr *>(&address), &size) == 0)
        return give(argument, ntohs(address.sin_port));
    log_printf(LOG_DEBUG, "udp_ioctl: Error on getsockname\n");
    return fail(errno);
}

int set_multicast_interface(const endpoint &own, const char *name) {
    log_printf(LOG_DEBUG, "UDP_DRV: set MCAST IF to %s\n", name);
    ip_address address{};
    if (net_if_addr_get(name, &address) != 0) return fail(OS_ENODEV);
    const in_addr number = sock_place(address, 0).sin_addr;
    if (setsockopt(own.socket, IPPROTO_IP, IP_MULTICAST_IF, &number, sizeof number) == 0) return 0;
    log_printf(LOG_DEBUG, "UDP_DRV: failed to set MCAST interface, %d/%s\n", errno,
               std::strerror(errno));
    return fail(errno);
}

int set_multicast_ttl(const endpoint &own, int hops) {
    if (setsockopt(own.socket, IPPROTO_IP, IP_MULTICAST_TTL, &hops, sizeof hops) == 0) return 0;
    log_printf(LOG_DEBUG, "UDP_DRV: setsockopt IP_MULTICAST_TTLfailed, errno %d\n", errno);
    return fail(errno);
}

int set_blocking(const endpoint &own, bool waits) {
    const int flags = fcntl(own.socket, F_GETFL);
    if (fcntl(own.socket, F_SETFL, waits ? flags & ~O_NONBLOCK : flags | O_NONBLOCK) == 0) return 0;
    log_printf(LOG_DEBUG, "udp_ioctl: Blocking Error errno:%d\n", errno);
    return fail(errno);
}

} // namespace

int udp_close(int socket) {
    const endpoint_ptr closed = remove(socket);
    if (!closed) {
        log_printf(LOG_DEBUG, "UDP_DRV: udp_close, no context for socket %d\n", socket);
        return fail(OS_EBADF);
    }
    closed->is_closed = true;
    shutdown(socket, SHUT_RDWR); // wakes who reads, although it says that nothing is connected
    return 0;
}

int udp_read(int socket, void *buffer, std::size_t length) {
    const endpoint_ptr own = find(socket);
    return own ? receive(*own, buffer, length) : fail(OS_EBADF);
}

int udp_write(int socket, const void *data, std::size_t length) {
    const endpoint_ptr own = find(socket);
    const sock_block whole(data, length);
    return own ? send(*own, {&whole, 1}) : fail(OS_EBADF);
}

int udp_send_once(std::string_view host, int port, const void *data, std::size_t length) {
    const std::string name = str_printf("udp/%d/", port) + std::string(host);
    const int socket = udp_open(name.c_str(), posix::WRONLY);
    if (socket < 0) return -1;
    const int count = udp_write(socket, data, length);
    udp_close(socket);
    return count;
}

int udp_ioctl(int socket, std::uint32_t what, void *argument) {
    const endpoint_ptr own = find(socket);
    if (!own) return fail(OS_EBADF);
    if (argument == nullptr) return fail(OS_EINVAL);
    const auto number = [&] { return *static_cast<const int *>(argument); };
    switch (what) {
    case UDP_GET_ADDRESS: return give(argument, ntohl(own->peer().sin_addr.s_addr));
    case UDP_GET_LOCAL_PORT: return local_port(*own, argument);
    case UDP_GET_SOCKET: return give(argument, socket);
    case UDP_WAIT_READABLE: return give(argument, wait_readable(*own, number()) ? 1 : 0);
    case UDP_GET_PORT: return give(argument, ntohs(own->peer().sin_port));
    case UDP_SET_MULTICAST_TTL: return set_multicast_ttl(*own, number());
    case UDP_SET_MULTICAST_INTERFACE:
        return set_multicast_interface(*own, static_cast<const char *>(argument));
    case UDP_SEND: return send(*own, *static_cast<const udp_datagram *>(argument));
    case UDP_SET_BLOCKING: return set_blocking(*own, number() != 0);
    default: return fail(OS_ENOTSUP);
    }
}

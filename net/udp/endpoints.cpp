#include "net/udp/endpoints.h"

#include "net/firewall/firewall.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <cerrno>
#include <map>
#include <span>
#include <vector>

#include <poll.h>
#include <sys/socket.h>
#include <sys/uio.h>

namespace udp {

namespace {

constexpr std::size_t most_endpoints = 512;
std::mutex changing; // guards the endpoints
std::map<int, endpoint_ptr> endpoints;

bool is_refused(const endpoint &own, const sockaddr_in &sender) {
    const ip_address host = sock_address(sender);
    // A port that Linux chose is on nobody's list, and known only to those who were told.
    return firewall_check_ip(host) != 0 ||
           (own.service_port != 0 &&
            firewall_check_port(own.service_port, firewall_first_group, host) != 0);
}

int receive_any(const endpoint &own, void *buffer, std::size_t length, int flags,
                sockaddr_in &sender) {
    socklen_t size = sizeof sender;
    const kernel::outside_kernel waiting;
    const ssize_t count =
        recvfrom(own.socket, buffer, length, flags, reinterpret_cast<sockaddr *>(&sender), &size);
    if (own.is_closed) return fail(OS_EBADF);
    return count >= 0 ? static_cast<int>(count) : fail(errno);
}

} // namespace

int fail(int error) {
    os_error() = error;
    return -1;
}

// ---------------------------------------------------------------- the table

endpoint_ptr find(int socket) {
    const std::lock_guard hold(changing);
    const auto found = endpoints.find(socket);
    return found != endpoints.end() ? found->second : nullptr;
}

bool add(const endpoint_ptr &made) {
    const std::lock_guard hold(changing);
    return endpoints.size() < most_endpoints && endpoints.emplace(made->socket, made).second;
}

endpoint_ptr remove(int socket) {
    const std::lock_guard hold(changing);
    const auto found = endpoints.extract(socket);
    return found.empty() ? nullptr : found.mapped();
}

// ---------------------------------------------------------------- datagrams

int receive(endpoint &own, void *buffer, std::size_t length) {
    for (;;) {
        sockaddr_in sender{};
        int count = receive_any(own, buffer, length, MSG_DONTWAIT, sender);
        if (count < 0 && os_error() == OS_EAGAIN) {
            sock_await_input(own.socket);
            count = receive_any(own, buffer, length, 0, sender);
        }
        if (count < 0 && os_error() != OS_EAGAIN && !own.is_closed)
            log_printf(LOG_DEBUG, "UDP_DRV: read returned %d, errno %d\n", count, os_error());
        if (count < 0) return -1;
        if (is_refused(own, sender)) continue;
        own.set_peer(sender);
        return count;
    }
}

bool wait_readable(const endpoint &own, int seconds) {
    const std::int64_t until = kernel::now_ms() + std::int64_t{std::max(seconds, 0)} * 1000;
    for (;;) {
        const std::int64_t left = std::max<std::int64_t>(until - kernel::now_ms(), 0);
        pollfd wanted{own.socket, POLLIN, 0};
        {
            const kernel::outside_kernel waiting;
            if (poll(&wanted, 1, static_cast<int>(std::min<std::int64_t>(left, 1 << 30))) <= 0)
                return false;
        }
        sockaddr_in sender{};
        if (receive_any(own, nullptr, 0, MSG_PEEK | MSG_DONTWAIT, sender) < 0) return false;
        if (!is_refused(own, sender)) return true;
        receive_any(own, nullptr, 0, MSG_DONTWAIT, sender);
    }
}

int send(endpoint &own, const udp_datagram &datagram) {
    std::vector<iovec> pieces;
    for (const sock_block &each : std::span(datagram.pieces, datagram.count))
        pieces.push_back({const_cast<void *>(each.data), each.length});
    sockaddr_in peer = own.peer();
    msghdr message{};
    message.msg_name = &peer;
    message.msg_namelen = sizeof peer;
    message.msg_iov = pieces.data();
    message.msg_iovlen = pieces.size();
    const kernel::outside_kernel waiting;
    const ssize_t count = sendmsg(own.socket, &message, MSG_NOSIGNAL);
    if (count >= 0) return static_cast<int>(count);
    log_printf(LOG_DEBUG, "UDP_DRV: write returned %zd, errno %d\n", count, errno);
    return fail(errno);
}

} // namespace udp

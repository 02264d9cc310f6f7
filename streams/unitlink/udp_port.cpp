#include "streams/unitlink/udp_port.h"

#include "board/hwconfig/hwconfig.h"
#include "cmd/daemons/daemons.h"
#include "net/firewall/firewall.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"

#include <cerrno>
#include <cstring>

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace unitlink {

int udp_port::open() {
    constexpr int last_port = 65535;
    if (socket_ >= 0) return 0;
    const int number = port_ + hw_port_offset();
    if (number > last_port || daemon_port_is_blocked(port_)) return -1;
    const int opened = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    const sockaddr_in here = sock_place({}, number);
    if (opened < 0 || bind(opened, reinterpret_cast<const sockaddr *>(&here), sizeof here) != 0) {
        log_printf(LOG_DEBUG, "IP_STREAMS: can't have UDP port %d (%s)\n", number,
                   std::strerror(errno));
        if (opened >= 0) close(opened);
        return -1;
    }
    const int room = 1 << 20; // a picture's datagrams come at once
    setsockopt(opened, SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
    socket_ = opened;
    return 0;
}

int udp_port::receive(std::span<std::uint8_t> into, ip_address *from, int patience_ms) const {
    const std::int64_t until = kernel::now_ms() + patience_ms;
    for (;;) {
        sockaddr_in place{};
        socklen_t size = sizeof place;
        const ssize_t count = recvfrom(socket_, into.data(), into.size(), MSG_TRUNC,
                                       reinterpret_cast<sockaddr *>(&place), &size);
        if (count >= 0) {
            *from = sock_address(place);
            const bool is_whole = count <= std::ssize(into);
            if (is_whole && firewall_check_port(port_, firewall_first_group, *from) == 0)
                return static_cast<int>(count);
            continue;
        }
        const std::int64_t left = until - kernel::now_ms();
        if (left <= 0) return -1;
        kernel::thread_test_cancel();
        const kernel::outside_kernel waiting;
        pollfd news{socket_, POLLIN, 0};
        poll(&news, 1, static_cast<int>(left));
    }
}

void udp_port::send(const ip_address &to, int port, std::span<const std::uint8_t> datagram) const {
    const sockaddr_in place = sock_place(to, port);
    for (int tries = 0; tries < 3; ++tries) {
        if (sendto(socket_, datagram.data(), datagram.size(), MSG_NOSIGNAL,
                   reinterpret_cast<const sockaddr *>(&place), sizeof place) >= 0 ||
            errno != EAGAIN)
            return;
        constexpr int wire_ms = 10;
        const kernel::outside_kernel waiting;
        pollfd line{socket_, POLLOUT, 0};
        poll(&line, 1, wire_ms);
    }
}

} // namespace unitlink

#include "transfer/ftpserver/internal.h"

#include "net/firewall/firewall.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <cerrno>
#include <cstring>
#include <utility>

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace ftpserver {

namespace {

constexpr int patience_ms = 30'000;
constexpr int first_port = 20; // the protocol's own

void close_socket(int &socket) {
    if (socket >= 0) ::close(socket);
    socket = -1;
}

bool wait_for(int socket, short event, std::int64_t until) {
    const kernel::outside_kernel waiting;
    pollfd one{socket, event, 0};
    const std::int64_t left = until - kernel::now_ms();
    return left > 0 && ::poll(&one, 1, static_cast<int>(left)) > 0;
}

} // namespace

void data_line::reset() {
    close_socket(listener_);
    close_socket(socket_);
    port_ = first_port;
}

void data_line::use_port(int port) {
    reset();
    port_ = port;
}

std::string data_line::listen() {
    reset();
    sockaddr_in own{};
    socklen_t size = sizeof own;
    if (::getsockname(control_, reinterpret_cast<sockaddr *>(&own), &size) != 0) return {};
    own.sin_port = 0;
    listener_ = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (listener_ < 0 ||
        ::bind(listener_, reinterpret_cast<const sockaddr *>(&own), sizeof own) != 0 ||
        ::listen(listener_, 2) != 0 ||
        ::getsockname(listener_, reinterpret_cast<sockaddr *>(&own), &size) != 0) {
        log_printf(LOG_DEBUG, "F_SERVER: failed to allocate passive data socket (%d/%s)\n", errno,
                   std::strerror(errno));
        reset();
        return {};
    }
    const ip_address address = sock_address(own);
    const unsigned port = ntohs(own.sin_port);
    return str_printf("%u,%u,%u,%u,%u,%u", address[0], address[1], address[2], address[3],
                      port >> 8, port & 0xff);
}

bool data_line::connect() {
    const std::int64_t until = kernel::now_ms() + patience_ms;
    if (listener_ < 0) {
        const sockaddr_in place = sock_place(peer_, port_);
        socket_ = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
        int error = 0;
        socklen_t size = sizeof error;
        const bool is_connected =
            socket_ >= 0 &&
            (::connect(socket_, reinterpret_cast<const sockaddr *>(&place), sizeof place) == 0 ||
             (errno == EINPROGRESS && wait_for(socket_, POLLOUT, until) &&
              ::getsockopt(socket_, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == 0));
        if (!is_connected) {
            log_printf(LOG_DEBUG, "F_SERVER: failed to connect (%d / %s)\n", error,
                       std::strerror(error));
            close_socket(socket_);
        }
        port_ = first_port;
        return is_connected;
    }
    // Whoever else finds the port first gets nothing and keeps nobody out.
    while (socket_ < 0 && wait_for(listener_, POLLIN, until)) {
        sockaddr_in from{};
        socklen_t size = sizeof from;
        socket_ = ::accept4(listener_, reinterpret_cast<sockaddr *>(&from), &size,
                            SOCK_CLOEXEC | SOCK_NONBLOCK);
        if (socket_ < 0 || sock_address(from) == peer_) continue;
        log_printf(LOG_ERROR, "F_SERVER: data connection of a stranger refused\n");
        close_socket(socket_);
    }
    close_socket(listener_);
    return socket_ >= 0;
}

bool data_line::send(const void *data, std::size_t length) const {
    const sock_block block(data, length);
    return !firewall_shuts_out(peer_) && sock_write(socket_, {&block, 1}, patience_ms) == 0;
}

int data_line::receive(void *buffer, std::size_t size) const {
    return firewall_shuts_out(peer_) ? -1 : sock_read(socket_, buffer, size, patience_ms);
}

void data_line::finish() {
    if (socket_ >= 0) ::shutdown(socket_, SHUT_WR);
    reset();
}

} // namespace ftpserver

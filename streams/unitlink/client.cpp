// Asking other units.
#include "streams/unitlink/client.h"

#include "board/eeprom/eeprom.h"
#include "net/hosts/hosts.h"
#include "net/sntp/sntp.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace unitlink {

namespace {

// A unit that lost its power says no goodbye.
void notice_dead_peer(int socket) {
    // After 5 idle seconds come up to 3 probes, 5 seconds apart: a silent peer is given up after
    // about 20 seconds.
    const int yes = 1, seconds = 5, tries = 3;
    setsockopt(socket, SOL_SOCKET, SO_KEEPALIVE, &yes, sizeof yes);
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPIDLE, &seconds, sizeof seconds);
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPINTVL, &seconds, sizeof seconds);
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPCNT, &tries, sizeof tries);
}

bool connect_within(int socket, const sockaddr_in &place, int patience_ms) {
    if (connect(socket, reinterpret_cast<const sockaddr *>(&place), sizeof place) == 0) return true;
    // The socket doesn't block, so EINPROGRESS is the usual course; any other error is final.
    if (errno != EINPROGRESS) return false;
    const kernel::outside_kernel waiting;
    pollfd ready{socket, POLLOUT, 0};
    int error = 0;
    socklen_t size = sizeof error;
    // A refused connection makes the socket ready as well, so only SO_ERROR tells whether it
    // stands.
    return poll(&ready, 1, patience_ms) == 1 &&
           getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == 0;
}

} // namespace

mac_address own_identity() {
    return eeprom_cal.eth0_mac;
}

std::optional<ip_address> address_of(const std::string &host) {
    // "cam:8080" asks for "cam". Without a colon, find gives npos and substr takes the whole text.
    return net_look_up("IP_STREAMS", host.substr(0, host.find(':'))); // that port is the web's
}

unit_socket::unit_socket(const std::string &host, int port) {
    constexpr int patience_ms = 4000;
    const std::optional<ip_address> address = address_of(host);
    // Each failure leaves socket_ at -1, which is how callers learn of it; nothing is thrown.
    if (!address) return;
    sntp_note_unit(*address);
    const int made = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (made < 0) return;
    notice_dead_peer(made);
    // socket_ takes only a standing connection. Anything else is closed here, as the destructor
    // wouldn't know of it.
    if (connect_within(made, sock_place(*address, sock_port_at(*address, port)), patience_ms))
        socket_ = made;
    else
        close(made);
}

unit_socket::~unit_socket() {
    if (socket_ >= 0) close(socket_);
}

std::size_t read_all(int socket, std::span<std::uint8_t> into, int patience_ms) {
    // One deadline covers all pieces: with 4000 ms and a first piece after 3000, the rest has 1000
    // left.
    const std::int64_t until = kernel::now_ms() + patience_ms;
    std::size_t had = 0;
    while (had < into.size()) {
        const auto left = static_cast<int>(std::max<std::int64_t>(until - kernel::now_ms(), 0));
        const int count = sock_read(socket, &into[had], into.size() - had, left);
        if (count <= 0) break;
        had += static_cast<std::size_t>(count);
    }
    return had;
}

int ask_unit(const std::string &host, command type, std::span<const std::uint8_t> body,
             std::span<std::uint8_t> answer, command_remarks remarks) {
    constexpr int patience_ms = 10'000;
    const unit_socket connection(host, command_port);
    const int socket = connection.number();
    if (socket < 0) return -1;
    const std::vector<std::uint8_t> text = make_command(type, body, own_identity(), remarks);
    const sock_block block(text.data(), text.size());
    if (sock_write(socket, {&block, 1}, patience_ms) != 0) {
        log_printf(LOG_DEBUG, "IP_STREAMS: failed send (line %d) %d / %s\n", __LINE__, errno,
                   std::strerror(errno));
        return -1;
    }
    // The size of `answer` says how much to wait for; an empty one passes here at once.
    if (read_all(socket, answer, patience_ms) != answer.size()) return -1;
    // It is read before this side leaves, or the other one may never see it.
    if (answer.empty()) {
        std::uint8_t end = 0;
        // Tells the peer that nothing more will come, while this side can still read. The read
        // then waits for a byte or for the peer's own end; its result doesn't matter.
        shutdown(socket, SHUT_WR);
        sock_read(socket, &end, 1, patience_ms);
    }
    return 0;
}

} // namespace unitlink

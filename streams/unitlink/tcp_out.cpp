// Packets to whoever connects, if he is the peer.
#include "streams/unitlink/internal.h"

#include "net/ipv4/ipv4.h"
#include "net/sockets/sockets.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/timers/timers.h"
#include "streams/unitlink/peer.h"
#include "streams/unitlink/wire.h"

#include <array>
#include <cerrno>
#include <cstring>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace unitlink {

namespace {

constexpr int patience_ms = 15'000;
constexpr int look_ms = 250;

// The latest connection counts: of a peer who comes back the one before may be dead without a sign.
struct newest_connection {
    int socket = -1;
};
os_guarded<newest_connection> &newest() {
    static os_guarded<newest_connection> one("tcp_str_wr");
    return one;
}
os_mutex sending{"tcp_str_wr_image"}; // held by the one that sends

class served_connection {
  public:
    explicit served_connection(int socket) : socket_(socket) {
        const auto present = newest().lock();
        if (present->socket >= 0) shutdown(present->socket, SHUT_RDWR);
        present->socket = socket;
    }
    // What the peer asked for goes on with the connection that follows, if any.
    ~served_connection() {
        {
            const auto present = newest().lock();
            if (present->socket != socket_) return;
            present->socket = -1;
        }
        withdraw_requests(STREAM_TCP);
    }
    served_connection(const served_connection &) = delete;
    served_connection &operator=(const served_connection &) = delete;

  private:
    const int socket_;
};

// Nobody has anything to say here.
bool has_left(int socket) {
    char said = 0;
    const ssize_t count = recv(socket, &said, 1, MSG_DONTWAIT);
    if (count < 0) return errno != EAGAIN && errno != EINTR;
    if (count > 0)
        log_printf(LOG_DEBUG, "IP_STREAMS: Other end sent unexpected data to socket %d, n=%d\n",
                   socket, static_cast<int>(count));
    return true;
}

// His commands come by another connection, before this one or soon after it.
bool becomes_peer(int socket, const ip_address &from) {
    const std::uint32_t deadline = timer_deadline(20'000);
    while (!is_peer(from)) {
        if (has_left(socket)) return false;
        if (timer_deadline_passed(deadline)) {
            log_printf(LOG_DEBUG, "IP_STREAMS: no command has come from %s\n",
                       ip_text(from).c_str());
            return false;
        }
        kernel::thread_sleep(100);
    }
    return true;
}

} // namespace

void serve_data(int socket, const daemon_entry &) {
    ip_address from{};
    if (sock_getpeername(socket, &from) != 0 || !becomes_peer(socket, from)) return;
    const int little = 65535; // what waits in there is late
    setsockopt(socket, IPPROTO_TCP, TCP_NOTSENT_LOWAT, &little, sizeof little);

    const peer_hold hold;
    const served_connection own(socket);
    const os_mutex_guard turn(sending);
    outlet packets(STREAM_TCP);
    if (!packets.is_open()) return;
    log_printf(LOG_DEBUG, "IP_STREAMS: sending to %s by TCP\n", ip_text(from).c_str());
    tell_of_streams(STREAM_TCP);
    for (std::uint32_t last_look = timer_get_ticks();;) {
        const stream_bytes packet = packets.next(look_ms);
        if (timer_ticks_since(last_look) >= look_ms) {
            if (has_left(socket) || !is_peer(from)) break;
            last_look = timer_get_ticks();
        }
        if (packet == nullptr) continue;
        const auto head = record_head(packet->size());
        const sock_block blocks[] = {{head.data(), head.size()}, {packet->data(), packet->size()}};
        if (sock_write(socket, blocks, patience_ms) != 0) break;
        packets.sent(head.size() + packet->size());
    }
    log_printf(LOG_DEBUG, "IP_STREAMS: %s has left\n", ip_text(from).c_str());
}

} // namespace unitlink

/*
 * Reads from and writes to sockets with a limit on the waiting, whether or not TLS is in between.
 * sock_read and sock_write ask tls::find for a session: with one, with_patience repeats each step
 * while the session wants the socket; without one, recv and sendmsg are called directly. Reading
 * has one deadline for the whole call, while writing goes on as long as reader_watch sees the peer
 * take something. The rest translates addresses and ports.
 */
#include "net/sockets/sockets.h"

#include "board/hwconfig/hwconfig.h"
#include "net/sockets/tls.h"
#include "platform/kernel/kernel.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include <fcntl.h>
#include <linux/sockios.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/uio.h>
#include <unistd.h>

namespace {

// Until the socket is ready, something is wrong with it, or the time is over. False for the last.
bool wait_ready(int socket, short events, std::int64_t until) {
    pollfd wanted{socket, events, 0};
    // poll takes a negative time as no limit, so a deadline that has passed must end here.
    const std::int64_t left = until - kernel::now_ms();
    if (left <= 0) return false;
    kernel::outside_kernel waiting;
    // An interrupted poll gives -1 and counts as ready, as do errors and hang-ups: the caller's
    // next call on the socket sorts them out.
    return poll(&wanted, 1, static_cast<int>(left)) != 0;
}

// Who takes what waits for him is there, though it may be long until there is room for more: a slow
// line needs half a minute for it.
class reader_watch {
  public:
    reader_watch(int socket, int patience_ms) : socket_(socket), patience_ms_(patience_ms) {}
    // Until there may be room. False once he has taken nothing for so long.
    bool wait(short events) const {
        constexpr int look_ms = 250;
        // A patience of 400 makes two looks without progress, at idle 0 and 250, thus about 500
        // ms; one of 20 makes a single look of 20 ms.
        for (int idle_ms = 0; idle_ms < patience_ms_; idle_ms += look_ms) {
            const int before = waiting();
            if (wait_ready(socket_, events, kernel::now_ms() + std::min(look_ms, patience_ms_)))
                return true;
            // The loop's own step brings this back to 0, so the patience begins anew whenever the
            // queue has shrunk.
            if (waiting() < before) idle_ms = -look_ms;
        }
        return false;
    }

  private:
    int waiting() const {
        int bytes = 0;
        return ioctl(socket_, SIOCOUTQ, &bytes) == 0 ? bytes : 0;
    }
    int socket_;
    int patience_ms_;
};

bool would_block() {
    return errno == EAGAIN || errno == EINTR;
}

// ---------------------------------------------------------------- plain sockets

// A run of blocks as one system call takes it.
class gathered {
  public:
    explicit gathered(std::span<const sock_block> blocks) : blocks_(blocks) {}
    bool empty() const { return next_ == blocks_.size(); }

    // The header points into vectors_, so it holds only until the next call and while this object
    // lives. Blocks beyond 16 wait for a later round.
    msghdr message() {
        count_ = 0;
        for (std::size_t i = next_; i < blocks_.size() && count_ < vectors_.size(); ++i) {
            const std::size_t skipped = i == next_ ? sent_ : 0;
            vectors_[count_++] = {const_cast<char *>(static_cast<const char *>(blocks_[i].data)) +
                                      skipped,
                                  blocks_[i].length - skipped};
        }
        msghdr header{};
        header.msg_iov = vectors_.data();
        header.msg_iovlen = count_;
        return header;
    }
    void take_off(std::size_t count) {
        // Steps over empty blocks, too. With blocks of 5, 0 and 4 bytes and a count of 7, next_
        // ends at the third and sent_ at 2.
        for (sent_ += count; next_ < blocks_.size() && sent_ >= blocks_[next_].length; ++next_)
            sent_ -= blocks_[next_].length;
    }

  private:
    std::span<const sock_block> blocks_;
    std::array<iovec, 16> vectors_{};
    std::size_t count_ = 0;
    std::size_t next_ = 0; // the first block that isn't sent whole,
    std::size_t sent_ = 0; // and how much of it is
};

int write_plain(int socket, std::span<const sock_block> blocks, int patience_ms) {
    gathered rest(blocks);
    rest.take_off(0);
    const reader_watch reader(socket, patience_ms);
    while (!rest.empty()) {
        const msghdr message = rest.message();
        const ssize_t count = sendmsg(socket, &message, MSG_NOSIGNAL | MSG_DONTWAIT);
        if (count >= 0)
            rest.take_off(static_cast<std::size_t>(count));
        else if (!would_block() || !reader.wait(POLLOUT))
            return -1;
    }
    return 0;
}

// ---------------------------------------------------------------- TLS

// Does `step` until it stops asking for the socket. Its result, or -1 with errno.
template <typename Step, typename Wait>
int with_patience(const tls::session &session, Step step, Wait wait) {
    for (;;) {
        const int result = step();
        if (result > 0 || !session.wants_retry()) return result;
        // A session may have to read before it can write, and the other way round, so it names the
        // events itself.
        if (!wait(session.wanted_events())) {
            errno = EAGAIN;
            return -1;
        }
    }
}

int write_tls(int socket, const tls::session &session, std::span<const sock_block> blocks,
              int patience_ms) {
    const reader_watch reader(socket, patience_ms);
    const auto wait = [&](short events) { return reader.wait(events); };
    for (const sock_block &block : blocks) {
        const char *at = static_cast<const char *>(block.data);
        for (std::size_t left = block.length; left > 0;) {
            // `at` and `left` change only after success, so a repeated step offers the same bytes
            // again, as OpenSSL demands of a retried write.
            const int count = with_patience(
                session, [&] { return session.write(at, left); }, wait);
            if (count <= 0) return -1;
            at += count;
            left -= static_cast<std::size_t>(count);
        }
    }
    // The blocks may still lie in a buffer of the chain; without this the last of them would stay
    // there.
    const int flushed = with_patience(
        session, [&] { return session.flush(); }, wait);
    return flushed > 0 ? 0 : -1;
}

// Only a machine's own addresses can be bound.
bool is_this_machine(const ip_address &address) {
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (socket < 0) return false;
    // Port 0 lets the system choose one, so that only the address decides whether bind succeeds.
    const sockaddr_in own = sock_place(address, 0);
    const bool is_own = bind(socket, reinterpret_cast<const sockaddr *>(&own), sizeof own) == 0;
    close(socket);
    return is_own;
}

constexpr int console_port = 23;

// The family comes first in each kind of socket address, so it can be read here whatever follows
// it.
bool is_within_unit(const sockaddr_in &place) {
    return place.sin_family == AF_UNIX;
}

} // namespace

sockaddr_in sock_place(const ip_address &host, int port) {
    sockaddr_in place{};
    place.sin_family = AF_INET;
    place.sin_port = htons(static_cast<std::uint16_t>(port));
    std::memcpy(&place.sin_addr, host.data(), host.size());
    return place;
}

ip_address sock_address(const sockaddr_in &place) {
    ip_address address;
    std::memcpy(address.data(), &place.sin_addr, address.size());
    return address;
}

int sock_getpeername(int socket, ip_address *peer) {
    sockaddr_in address{};
    socklen_t length = sizeof address;
    if (getpeername(socket, reinterpret_cast<sockaddr *>(&address), &length) != 0) return -1;
    *peer = is_within_unit(address) ? ip_address{127, 0, 0, 1} : sock_address(address);
    return 0;
}

// Undoes what sock_port_at does: with an offset of 8000, service port 80 is reached at 8080, and a
// connection to 8080 gives 80 here.
int sock_service_port(int socket) {
    sockaddr_in own{};
    socklen_t length = sizeof own;
    if (getsockname(socket, reinterpret_cast<sockaddr *>(&own), &length) != 0) return -1;
    if (is_within_unit(own)) return console_port;
    return ntohs(own.sin_port) - hw_port_offset(); // which this machine adds
}

int sock_port_at(const ip_address &host, int service_port) {
    return service_port + (is_this_machine(host) ? hw_port_offset() : 0);
}

void sock_await_input(int socket) {
    constexpr int look_ms = 250;
    pollfd input{socket, POLLIN, 0};
    // If fcntl fails, its -1 has all bits set, so the loop is skipped as for a socket that doesn't
    // block.
    const bool blocks = (fcntl(socket, F_GETFL) & O_NONBLOCK) == 0;
    for (int ready = 0; blocks && ready == 0;) {
        kernel::thread_test_cancel();
        const kernel::outside_kernel waiting;
        ready = poll(&input, 1, look_ms);
    }
}

int sock_read(int socket, void *buffer, std::size_t length, int patience_ms) {
    const std::int64_t until = kernel::now_ms() + patience_ms;
    if (const auto session = tls::find(socket))
        return with_patience(
            *session, [&] { return session->read(buffer, length); },
            [&](short events) { return wait_ready(socket, events, until); });
    for (;;) {
        // Tried before any waiting, so what has already arrived is returned even when patience_ms
        // is 0 or less, as the rest of a caller's own deadline may be.
        const ssize_t count = recv(socket, buffer, length, MSG_DONTWAIT);
        if (count >= 0) return static_cast<int>(count);
        if (!would_block()) return -1;
        if (!wait_ready(socket, POLLIN, until)) {
            errno = EAGAIN;
            return -1;
        }
    }
}

bool sock_has_left(int socket, std::int64_t idle_ms) {
    constexpr std::int64_t longest_idle_ms = 10'000;
    const bool may_read_on = idle_ms < longest_idle_ms;
    // Without events poll still reports errors and full hang-ups. From 10'000 ms on POLLRDHUP is
    // added, so a peer that has closed only its sending side stays at 9'999 and has left one
    // later.
    pollfd state{socket, static_cast<short>(may_read_on ? 0 : POLLRDHUP), 0};
    return poll(&state, 1, 0) != 0;
}

int sock_write(int socket, std::span<const sock_block> blocks, int patience_ms) {
    if (const auto session = tls::find(socket))
        return write_tls(socket, *session, blocks, patience_ms);
    return write_plain(socket, blocks, patience_ms);
}

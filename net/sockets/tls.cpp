#include "net/sockets/tls.h"

#include "net/sockets/sockets.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>

#include <openssl/bio.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <poll.h>

namespace {

struct sock_ssl_entry {
    int socket = -1;
    tls::session session;
};

// Without sessions nobody looks into it.
struct {
    std::mutex lock;
    std::array<sock_ssl_entry, 128> entries;
    std::atomic<int> used{0};
} sock_ssl_table;

bool assign(int socket, const tls::session &session) {
    const std::lock_guard hold(sock_ssl_table.lock);
    for (sock_ssl_entry &each : sock_ssl_table.entries) {
        if (each.session.ssl != nullptr) continue;
        each = {socket, session};
        ++sock_ssl_table.used;
        return true;
    }
    return false;
}

void remove(int socket) {
    const std::lock_guard hold(sock_ssl_table.lock);
    for (sock_ssl_entry &each : sock_ssl_table.entries) {
        if (each.session.ssl == nullptr || each.socket != socket) continue;
        each = {};
        --sock_ssl_table.used;
        return;
    }
}

int capped(std::size_t length) {
    return static_cast<int>(std::min<std::size_t>(length, 1 << 20));
}

// What the caller of a failed operation should know, once.
int checked(const tls::session &session, int result, const char *what) {
    if (result != -1 || session.wants_retry()) return result;
    std::array<char, 256> text{};
    ERR_error_string_n(ERR_get_error(), text.data(), text.size());
    log_printf(LOG_DEBUG, "ZRSOCK: SSL %s error: %s\n", what, text.data());
    return result;
}

} // namespace

namespace tls {

std::optional<session> find(int socket) {
    if (sock_ssl_table.used == 0) return std::nullopt;
    const std::lock_guard hold(sock_ssl_table.lock);
    for (const sock_ssl_entry &each : sock_ssl_table.entries)
        if (each.session.ssl != nullptr && each.socket == socket) return each.session;
    return std::nullopt;
}

int session::read(void *buffer, std::size_t length) const {
    ERR_clear_error();
    return checked(*this, BIO_read(chain, buffer, capped(length)), "read");
}

int session::write(const void *data, std::size_t length) const {
    ERR_clear_error();
    return checked(*this, BIO_write(chain, data, capped(length)), "write");
}

int session::flush() const {
    ERR_clear_error();
    return checked(*this, static_cast<int>(BIO_flush(chain)), "write");
}

bool session::wants_retry() const {
    return BIO_should_retry(chain) != 0;
}

short session::wanted_events() const {
    return SSL_want_write(ssl) ? POLLOUT : POLLIN;
}

} // namespace tls

sock_ssl_binding::sock_ssl_binding(int socket, ssl_st *session, bio_st *chain)
    : socket_(socket), bound_(assign(socket, {session, chain})) {
    if (!bound_) log_printf(LOG_DEBUG, "ZRSOCK: No free entries in sock_assign_ssl()\n");
}

sock_ssl_binding::~sock_ssl_binding() {
    if (bound_) remove(socket_);
}

bool sock_is_ssl(int socket) {
    return tls::find(socket).has_value();
}

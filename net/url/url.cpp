/*
 * Turns the numbered calls into work on a borrowed connection: each takes a `user` first, which
 * keeps the connection alive until the call returns. An open resolves the host, picks port and
 * login and hands over a request. The reading calls look at the unread bytes and receive more
 * until their end is found; those that copy up to an end take nothing before that, so a failed
 * call can be repeated. Sending bypasses libcurl and writes to the socket itself.
 */
#include "net/url/url.h"

#include "net/hosts/hosts.h"
#include "net/url/handles.h"
#include "net/url/logins.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <charconv>
#include <cstring>
#include <span>
#include <string>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

using namespace url;

namespace {

constexpr int usual_port = 80;

// The port that was written behind the name, 0 without one, -1 when it is none.
int port_of(std::string_view host) {
    const std::size_t colon = host.find(':');
    if (colon == std::string_view::npos) return 0;
    int port = 0;
    const char *const end = host.data() + host.size();
    const auto [rest, error] = std::from_chars(host.data() + colon + 1, end, port);
    // The whole rest must be a number: "cam:80x", "cam:" and "cam:70000" all give -1.
    return error == std::errc() && rest == end && port > 0 && port <= 65535 ? port : -1;
}

int open_url(int handle, std::string_view host, std::string_view path, bool keep_alive) {
    const user connection(handle, "open_url");
    if (!connection) return -1;
    // The lookup gets the name without its port, but find_login gets both, as a login may be
    // stored for one port. A login set on the handle itself goes first.
    request wanted{.host = std::string(host.substr(0, host.find(':'))),
                   .path = std::string(path),
                   .keep_alive = keep_alive,
                   .credentials = connection->own_login ? connection->own_login : find_login(host)};
    const auto address = net_look_up("URL", wanted.host);
    if (!address) return -1;
    wanted.address = *address;
    wanted.port = port_of(host);
    if (wanted.port < 0) {
        log_printf(LOG_DEBUG, "URL: %.*s has no port\n", static_cast<int>(host.size()),
                   host.data());
        return -1;
    }
    if (wanted.port == 0) wanted.port = sock_port_at(wanted.address, usual_port);
    return connection->open(wanted) ? 0 : -1;
}

constexpr std::size_t none = std::string_view::npos;

// Where the two characters end in `text`, of which the first may have been the last one taken.
std::size_t end_of_pair(const connection &from, std::string_view text, char first, char second) {
    // An earlier call may have taken the first character already: after a taken '\r', a text that
    // starts with '\n' ends at 1.
    if (!text.empty() && text[0] == second && from.last_taken() == first) return 1;
    const std::array pair{first, second};
    const std::size_t found = text.find({pair.data(), pair.size()});
    return found == none ? none : found + pair.size();
}

// How much has to be copied until `find_end` finds its place in it, at most `maximum`; 0 when the
// answer ends before. Nothing is taken.
template <typename Find>
std::size_t wait_for_end(connection &from, std::size_t maximum, Find find_end) {
    // The view is fetched anew in each round, because receiving changes the string behind it. The
    // search starts over too, so an end that is split between two arrivals is still found.
    for (;;) {
        const std::string_view text = from.unread().substr(0, maximum);
        // Asked before the length is compared, so that an end exactly at `maximum` counts as
        // found.
        const std::size_t end = find_end(text);
        if (end != none) return end;
        if (text.size() == maximum) return maximum;
        if (!from.receive()) return 0;
    }
}

// `count` must not exceed what is unread. A count of 0 stands for "nothing came" and becomes -1.
// The bytes are copied before `take`, which may change the buffer under the view.
int copy(connection &from, void *buffer, std::size_t count) {
    if (count == 0) return -1;
    std::memcpy(buffer, from.unread().data(), count);
    from.take(count);
    return static_cast<int>(count);
}

int send_bytes(const connection &to, const void *data, std::size_t length) {
    if (to.socket() < 0) return -1;
    // MSG_NOSIGNAL turns a broken connection into -1 instead of a SIGPIPE for the process.
    // MSG_DONTWAIT means that a full send buffer gives -1 or a count below `length`, not a wait.
    return static_cast<int>(send(to.socket(), data, length, MSG_NOSIGNAL | MSG_DONTWAIT));
}

bool probe(const connection &to) {
    // Without TCP_NODELAY the kernel could hold the single byte back to join it with later ones. A
    // failure here is only logged, and the byte is still tried.
    const int on = 1;
    if (setsockopt(to.socket(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on) != 0)
        log_printf(LOG_DEBUG, "URL: error setting TCP_NODELAY (%d)\n", errno);
    // The empty literal still has its closing zero, which is the one byte sent.
    return send_bytes(to, "", 1) == 1;
}

// `value` goes both ways: the getters write it and the setters read it.
int control(connection &which, url_control what, int &value) {
    using enum connection::patience;
    switch (what) {
    case URL_GET_SOCKET: value = which.socket(); return 0;
    case URL_PROBE: return probe(which) ? 1 : 0;
    case URL_ABORT:
        log_printf(LOG_DEBUG, "URL: Aborting socket %d\n", which.socket());
        which.abort(true);
        return 0;
    case URL_CLEAR_ABORT: which.abort(false); return 0;
    case URL_IS_ALIVE: return which.has_more() ? 1 : 0;
    // `none` is the patience here, not the position constant above, which the `using enum` hides
    // within this function.
    case URL_SET_NONBLOCKING: which.how_long = value != 0 ? none : unlimited; return 0;
    case URL_GET_ABORT: value = which.is_aborted() ? 1 : 0; return 0;
    case URL_GET_TIMEOUT: value = which.time_out_ticks; return 0;
    case URL_SET_TIMEOUT: break;
    }
    which.time_out_ticks = value;
    return 0;
}

} // namespace

int url_init() {
    const CURLcode status = curl_global_init(CURL_GLOBAL_DEFAULT);
    if (status != CURLE_OK) {
        log_printf(LOG_ERROR, "URL: %s\n", curl_easy_strerror(status));
        return 0;
    }
    // Logins are loaded only once libcurl is ready; a missing profile file doesn't make the start
    // fail.
    load_logins();
    return 1;
}

int open_url_keepalive(int handle, std::string_view host, std::string_view path) {
    return open_url(handle, host, path, true);
}

int open_url_plain(int handle, std::string_view host, std::string_view path) {
    return open_url(handle, host, path, false);
}

int url_set_login(int handle, std::string_view user, std::string_view password) {
    // Written with its namespace, because the parameter `user` hides the class.
    const url::user connection(handle, "url_set_login");
    if (!connection) return -1;
    // With an empty part an earlier login stays as it was, and the result is still 0.
    if (!user.empty() && !password.empty())
        connection->own_login = {std::string(user), std::string(password)};
    return 0;
}

int url_read(int handle, void *buffer, std::size_t count) {
    const user connection(handle, "url_read");
    if (!connection) return -1;
    const std::span room(static_cast<char *>(buffer), count);
    // What is already unread is copied first; the rest is received straight into the caller's
    // buffer. With a count of 20 and 6 bytes unread, 6 are copied and up to 14 received behind
    // them.
    std::size_t done = std::min(count, connection->unread().size());
    copy(*connection, buffer, done);
    while (done < count) {
        const std::size_t more = connection->receive_into(room.subspan(done));
        if (more == 0) break;
        done += more;
    }
    return done > 0 ? static_cast<int>(done) : -1;
}

int url_read_raw(int handle, void *buffer, std::size_t count) {
    const user connection(handle, "url_read");
    if (!connection || count == 0) return -1;
    // Either the unread bytes or one arrival, never both, so nothing is waited for while something
    // is at hand.
    if (!connection->unread().empty())
        return copy(*connection, buffer, std::min(count, connection->unread().size()));
    const std::size_t came = connection->receive_into({static_cast<char *>(buffer), count});
    return came > 0 ? static_cast<int>(came) : -1;
}

int url_recv_until(int handle, void *buffer, char terminator, std::size_t maximum) {
    const user connection(handle, "url_recv_until");
    if (!connection) return -1;
    return copy(*connection, buffer, wait_for_end(*connection, maximum, [&](std::string_view text) {
        const std::size_t found = text.find(terminator);
        return found == none ? none : found + 1;
    }));
}

int url_recv_header(int handle, void *buffer, std::size_t maximum, char first, char second) {
    const user connection(handle, "url_recv_until");
    if (!connection) return -1;
    return copy(*connection, buffer, wait_for_end(*connection, maximum, [&](std::string_view text) {
        return end_of_pair(*connection, text, first, second);
    }));
}

int url_recv_until_string(int handle, void *buffer, std::size_t maximum, std::string_view text) {
    const user connection(handle, "url_recv_until");
    if (!connection) return -1;
    // wait_for_end returns `maximum` both for a text that ends exactly there and for one that
    // wasn't found; this flag tells them apart.
    bool is_found = false;
    const std::size_t count =
        wait_for_end(*connection, maximum, [&](std::string_view known) -> std::size_t {
            const std::size_t found = known.find(text);
            is_found = found != none;
            return is_found ? found + text.size() : none;
        });
    return count == maximum && !is_found ? -2 : copy(*connection, buffer, count);
}

int url_skip_until_chars(int handle, char first, char second) {
    const user connection(handle, "url_recv_until");
    if (!connection) return -1;
    for (int skipped = 0;;) {
        const std::string_view text = connection->unread();
        const std::size_t end = end_of_pair(*connection, text, first, second);
        // `end` is the largest size_t when the pair isn't there, so the minimum is then the whole
        // text. All of it is taken, and a pair split between two arrivals is recognised by the
        // last character taken.
        const std::size_t count = std::min(end, text.size());
        skipped += static_cast<int>(count);
        connection->take(count);
        if (end != none) return skipped;
        if (!connection->receive()) return -1;
    }
}

int url_send(int handle, const void *data, std::size_t length) {
    const user connection(handle, "url_read");
    return connection ? send_bytes(*connection, data, length) : -1;
}

int url_ioctl(int handle, url_control what, int *value) {
    const user connection(handle, "url_ioctl");
    // Stands in when the caller gives no pointer: a getter's result is dropped, and a setter reads
    // 0, so that URL_SET_NONBLOCKING without a value waits without limit.
    int unused = 0;
    return connection ? control(*connection, what, value != nullptr ? *value : unused) : -1;
}

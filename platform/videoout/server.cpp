// The monitor as a picture on a local port: "/" moves, "/still.png" is one exact picture.
#include "platform/kernel/kernel.h"
#include "platform/machine/machine.h"
#include "platform/videoout/encode.h"
#include "platform/videoout/videoout.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <list>
#include <optional>
#include <string_view>
#include <utility>

#include <netinet/in.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

namespace videoout {

namespace {

constexpr std::size_t most_peers = 16;
constexpr std::size_t longest_request = 8192;
constexpr std::string_view boundary = "--picture\r\n";

constexpr std::string_view moving_header =
    "HTTP/1.0 200 OK\r\nCache-Control: no-store\r\n"
    "Content-Type: multipart/x-mixed-replace;boundary=picture\r\n\r\n";
constexpr std::string_view not_found =
    "HTTP/1.0 404 Not Found\r\nContent-Type: text/plain\r\n\r\n"
    "The monitor is at / and, as one exact picture, at /still.png\r\n";

std::string with_header(std::string_view begin, const char *type, const std::string &file) {
    return std::string(begin) + "Content-Type: " + type +
           "\r\nContent-Length: " + std::to_string(file.size()) + "\r\n\r\n" + file;
}

using shared_text = std::shared_ptr<const std::string>;

// Whoever looks at the monitor.
struct peer {
    enum class wish { unknown, moving, still, nothing_more };

    int socket = -1;
    wish wants = wish::unknown;
    std::string request;
    shared_text output; // what is being sent
    std::size_t sent = 0;
    std::shared_ptr<const picture> seen;

    explicit peer(int connection) : socket(connection) {}
    ~peer() { close(socket); }
    peer(const peer &) = delete;
    peer &operator=(const peer &) = delete;

    void give(shared_text text) {
        output = std::move(text);
        sent = 0;
    }
};

void read_wish(peer &from) {
    std::string_view line = std::string_view(from.request).substr(0, from.request.find("\r\n"));
    const auto asks_for = [line](std::string_view path) {
        return line == "GET " + std::string(path) ||
               line.starts_with("GET " + std::string(path) + " ");
    };
    if (asks_for("/")) {
        from.wants = peer::wish::moving;
        from.give(std::make_shared<std::string>(moving_header));
    } else if (asks_for("/still.png")) {
        from.wants = peer::wish::still;
    } else {
        from.wants = peer::wish::nothing_more;
        from.give(std::make_shared<std::string>(not_found));
    }
}

// False once the peer has gone.
bool receive(peer &from) {
    std::array<char, 2048> bytes;
    const ssize_t count = recv(from.socket, bytes.data(), bytes.size(), MSG_DONTWAIT);
    if (count <= 0) return count < 0 && (errno == EAGAIN || errno == EINTR);
    if (from.wants != peer::wish::unknown) return true;
    from.request.append(bytes.data(), static_cast<std::size_t>(count));
    if (from.request.find("\r\n\r\n") != std::string::npos) read_wish(from);
    return from.request.size() < longest_request;
}

bool send_on(peer &to) {
    if (to.output == nullptr) return true;
    const ssize_t count = send(to.socket, to.output->data() + to.sent, to.output->size() - to.sent,
                               MSG_DONTWAIT | MSG_NOSIGNAL);
    if (count < 0) return errno == EAGAIN || errno == EINTR;
    to.sent += static_cast<std::size_t>(count);
    if (to.sent < to.output->size()) return true;
    to.output.reset();
    return to.wants != peer::wish::nothing_more;
}

class server {
  public:
    explicit server(int listener) : listener_(listener) {}

    [[noreturn]] void run() {
        for (;;) {
            wait();
            eventfd_t ignored = 0;
            eventfd_read(wake_, &ignored);
            accept_peer();
            peers_.remove_if([](peer &each) { return !receive(each); });
            hand_out();
            peers_.remove_if([this](peer &each) {
                const bool was_busy = each.output != nullptr;
                const bool stays = send_on(each);
                // There may be a newer picture than the one that it has now.
                if (was_busy && each.output == nullptr) eventfd_write(wake_, 1);
                return !stays;
            });
        }
    }

  private:
    void wait() {
        std::vector<pollfd> sources = {{wake_, POLLIN, 0}};
        sources.push_back({has_room() ? listener_ : -1, POLLIN, 0});
        for (const peer &each : peers_)
            sources.push_back(
                {each.socket, static_cast<short>(each.output ? POLLIN | POLLOUT : POLLIN), 0});
        kernel::outside_kernel others_need_not_wait;
        poll(sources.data(), sources.size(), -1);
    }

    // Those that haven't asked for anything yet make room: browsers keep connections ready that
    // they may never use.
    std::list<peer>::iterator silent_peer() {
        return std::ranges::find(peers_, peer::wish::unknown, &peer::wants);
    }
    bool has_room() { return peers_.size() < most_peers || silent_peer() != peers_.end(); }

    void accept_peer() {
        if (!has_room()) return;
        const int socket = accept4(listener_, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
        if (socket < 0) return;
        if (peers_.size() >= most_peers) peers_.erase(silent_peer());
        peers_.emplace_back(socket);
    }

    // Whoever hasn't taken the last picture yet misses this one.
    void hand_out() {
        const auto looks = [](const peer &each) {
            return each.wants == peer::wish::moving || each.wants == peer::wish::still;
        };
        if (std::ranges::none_of(peers_, looks)) return viewer_.reset();
        if (!viewer_) viewer_.emplace([this] { eventfd_write(wake_, 1); });
        const std::shared_ptr<const picture> now = viewer_->latest();
        if (now == nullptr) return;
        shared_text moving;
        for (peer &each : peers_) {
            if (!looks(each) || each.output != nullptr || each.seen == now) continue;
            each.seen = now;
            if (each.wants == peer::wish::still) {
                each.wants = peer::wish::nothing_more;
                each.give(std::make_shared<std::string>(with_header(
                    "HTTP/1.0 200 OK\r\nCache-Control: no-store\r\n", "image/png", as_png(*now))));
                continue;
            }
            if (moving == nullptr)
                moving = std::make_shared<std::string>(
                    with_header(boundary, "image/jpeg", as_jpeg(*now)) + "\r\n");
            each.give(moving);
        }
    }

    const int listener_;
    const int wake_ = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
    std::list<peer> peers_;
    std::optional<viewer> viewer_;
};

// For this host only: nobody asks who looks at a monitor.
int listen_on(int port) {
    const int listener = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    const int on = 1;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    if (listener >= 0 && setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) == 0 &&
        bind(listener, reinterpret_cast<sockaddr *>(&address), sizeof address) == 0 &&
        listen(listener, most_peers) == 0)
        return listener;
    if (listener >= 0) close(listener);
    return -1;
}

} // namespace

void serve() {
    const int port = machine::monitor_port();
    if (port == 0) return;
    const int listener = listen_on(port);
    if (listener < 0) {
        std::fprintf(stderr, "karto: the monitor can't be shown on port %d: %s\n", port,
                     std::strerror(errno));
        return;
    }
    kernel::thread_create(
        "monitor", [](void *self) { static_cast<server *>(self)->run(); }, new server(listener), 0,
        1);
}

} // namespace videoout

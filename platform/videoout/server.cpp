// The monitor as a picture on a local port: "/" moves, "/still.png" is one exact picture. What the
// unit's sound outputs play is heard there, too: "/sound1.wav" and "/sound2.wav" never end.
#include "platform/kernel/kernel.h"
#include "platform/machine/machine.h"
#include "platform/soundchip/soundchip.h"
#include "platform/videoout/encode.h"
#include "platform/videoout/videoout.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <list>
#include <optional>
#include <span>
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
    "The monitor is at / and, as one exact picture, at /still.png; the sound of the unit's outputs "
    "at /sound1.wav and /sound2.wav\r\n";

constexpr int sound_piece_ms = 40;

std::string with_header(std::string_view begin, const char *type, const std::string &file) {
    return std::string(begin) + "Content-Type: " + type +
           "\r\nContent-Length: " + std::to_string(file.size()) + "\r\n\r\n" + file;
}

// Of a sound that goes on for ever: 16 bits, one channel.
std::string sound_header() {
    constexpr std::uint32_t endless = 0xffffffff, format_size = 16, rate = soundchip::hertz;
    std::string header = "HTTP/1.0 200 OK\r\nCache-Control: no-store\r\n"
                         "Content-Type: audio/wav\r\n\r\n";
    const auto number = [&](std::uint32_t value, int size) {
        for (int byte = 0; byte < size; ++byte) header += static_cast<char>(value >> 8 * byte);
    };
    header += "RIFF";
    number(endless, 4);
    header += "WAVEfmt ";
    number(format_size, 4);
    number(1, 2); // plain samples
    number(1, 2); // channels
    number(rate, 4);
    number(2 * rate, 4); // bytes a second
    number(2, 2);        // bytes a sample
    number(16, 2);
    header += "data";
    number(endless, 4);
    return header;
}

std::string as_bytes(std::span<const std::int16_t> samples) {
    std::string bytes;
    bytes.reserve(2 * samples.size());
    for (const std::int16_t each : samples) {
        bytes += static_cast<char>(each);
        bytes += static_cast<char>(each >> 8);
    }
    return bytes;
}

using shared_text = std::shared_ptr<const std::string>;

// Whoever looks at the monitor or hears an output.
struct peer {
    enum class wish { unknown, moving, still, sound, nothing_more };

    int socket = -1;
    wish wants = wish::unknown;
    std::string request;
    shared_text output; // what is being sent
    std::size_t sent = 0;
    std::shared_ptr<const picture> seen;
    int sound_output = 0;
    std::int64_t heard = 0; // up to this sample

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
    } else if (asks_for("/sound1.wav") || asks_for("/sound2.wav")) {
        from.wants = peer::wish::sound;
        from.sound_output = asks_for("/sound2.wav") ? 1 : 0;
        from.heard = soundchip::now() - soundchip::hertz; // players want some before they begin
        from.give(std::make_shared<std::string>(sound_header()));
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

bool looks(const peer &who) {
    return who.wants == peer::wish::moving || who.wants == peer::wish::still;
}
bool hears(const peer &who) {
    return who.wants == peer::wish::sound;
}

// What was played since the last piece. Whoever is slow misses some.
void give_sound(peer &who) {
    const std::int64_t now = soundchip::now();
    who.heard = std::max(who.heard, now - 2 * soundchip::hertz);
    std::vector<std::int16_t> samples(static_cast<std::size_t>(now - who.heard));
    if (samples.empty()) return;
    soundchip::hear(who.sound_output, who.heard, samples);
    who.heard = now;
    who.give(std::make_shared<std::string>(as_bytes(samples)));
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
            for (peer &each : peers_)
                if (hears(each) && each.output == nullptr) give_sound(each);
            peers_.remove_if([this](peer &each) {
                const bool was_busy = each.output != nullptr;
                const bool stays = send_on(each);
                // There may be a newer picture than the one that it has now.
                if (was_busy && each.output == nullptr && looks(each)) eventfd_write(wake_, 1);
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
        poll(sources.data(), sources.size(),
             std::ranges::any_of(peers_, hears) ? sound_piece_ms : -1);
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

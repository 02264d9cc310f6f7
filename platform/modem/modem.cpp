#include "platform/modem/modem.h"

#include "platform/kernel/kernel.h"
#include "platform/modem/commands.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>
#include <utility>

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

namespace modem {

namespace {

using chip::uart;
using steady = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr milliseconds ring_time{1000}; // and as long a pause
constexpr milliseconds busy_time{300};  // in which whoever can't take a call ends it

sockaddr_in place(int number) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(static_cast<std::uint16_t>(number));
    return address;
}

class telephone_modem {
  public:
    telephone_modem(uart &port, int number) : port_(port) {
        wake_ = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
        port.connect([this] { eventfd_write(wake_, 1); });
        is_there_ = wake_ >= 0 && listen(number);
        if (is_there_) show_lines();
    }
    bool is_there() const { return is_there_; }
    [[noreturn]] void run() {
        for (;;) {
            wait();
            eventfd_t ignored = 0;
            eventfd_read(wake_, &ignored);
            look_at_unit();
            look_at_line();
            listen_to_unit();
            speak_to_unit();
        }
    }

  private:
    enum class call { none, rings, is_dialled, stands };

    bool listen(int number);
    void wait();
    void look_at_unit();
    void look_at_line();
    void ring();
    void hang_up(const char *result);
    void answer();
    void obey(const std::string &line);
    void dial(int number);
    void listen_to_unit();
    void speak_to_unit();
    void say(const std::string &result) { to_unit_ += "\r\n" + result + "\r\n"; }
    void show_lines() {
        int levels = uart::cts | uart::dsr;
        if (call_ == call::stands) levels |= uart::carrier;
        if (call_ == call::rings && rings_now_) levels |= uart::ring;
        port_.set_inputs(static_cast<std::uint8_t>(levels));
    }

    uart &port_;
    int wake_ = -1;
    int listener_ = -1;
    bool is_there_ = false;

    int line_ = -1;
    call call_ = call::none;
    steady::time_point next_{}; // ring or pause; the end of dialling
    bool rings_now_ = false;
    int rings_ = 0;

    settings settings_;
    std::string command_;
    std::string to_line_;
    std::string to_unit_;
    steady::time_point next_arrival_{};
};

bool telephone_modem::listen(int number) {
    listener_ = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    const int on = 1;
    const sockaddr_in address = place(number);
    return listener_ >= 0 && setsockopt(listener_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) == 0 &&
           bind(listener_, reinterpret_cast<const sockaddr *>(&address), sizeof address) == 0 &&
           ::listen(listener_, 4) == 0;
}

void telephone_modem::wait() {
    std::array<pollfd, 3> sources = {{{wake_, POLLIN, 0}, {listener_, POLLIN, 0}, {-1, 0, 0}}};
    auto until = steady::time_point::max();
    if (call_ == call::rings || call_ == call::is_dialled) until = next_;
    if (!to_unit_.empty()) until = std::min(until, std::max(next_arrival_, steady::now()));
    if (line_ >= 0 && call_ != call::rings) sources[2] = {line_, 0, 0};
    if (to_unit_.empty()) sources[2].events = POLLIN;
    if (!to_line_.empty()) sources[2].events |= POLLOUT;
    const auto left = until == steady::time_point::max()
                          ? milliseconds(-1)
                          : std::chrono::ceil<milliseconds>(until - steady::now());
    kernel::outside_kernel others_need_not_wait;
    poll(sources.data(), sources.size(), static_cast<int>(std::max<long>(left.count(), -1)));
}

// ---------------------------------------------------------------- the telephone line

void telephone_modem::hang_up(const char *result) {
    if (line_ >= 0) ::close(std::exchange(line_, -1));
    call_ = call::none;
    to_line_.clear();
    show_lines();
    if (result != nullptr) say(result);
}

void telephone_modem::answer() {
    call_ = call::stands;
    say("CONNECT");
    show_lines();
}

void telephone_modem::ring() {
    if (steady::now() < next_) return;
    next_ = steady::now() + ring_time;
    rings_now_ = !rings_now_;
    if (rings_now_) {
        ++rings_;
        say("RING");
    } else if (settings_.answers_after > 0 && rings_ >= settings_.answers_after) {
        return answer();
    }
    show_lines();
}

void telephone_modem::look_at_line() {
    const int caller = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
    bool ignored = false;
    if (caller >= 0 && (call_ != call::none || !port_.is_unit_ready(&ignored))) {
        ::close(caller); // busy
    } else if (caller >= 0) {
        line_ = caller;
        call_ = call::rings;
        rings_now_ = false;
        rings_ = 0;
        next_ = steady::now();
    }
    if (line_ < 0) return;
    const int on = 1;
    setsockopt(line_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);

    char first = 0;
    const ssize_t peeked = recv(line_, &first, 1, MSG_PEEK | MSG_DONTWAIT);
    const bool is_gone = peeked == 0 || (peeked < 0 && errno != EAGAIN && errno != EINTR);
    if (is_gone)
        return hang_up(call_ == call::is_dialled ? "BUSY"
                       : call_ == call::stands   ? "NO CARRIER"
                                                 : nullptr);
    if (call_ == call::rings) return ring();
    if (call_ == call::is_dialled && (peeked > 0 || steady::now() >= next_)) answer();
    if (call_ != call::stands || !to_unit_.empty()) return;
    std::array<char, 256> heard;
    const ssize_t count = recv(line_, heard.data(), heard.size(), MSG_DONTWAIT);
    if (count > 0) to_unit_.assign(heard.data(), static_cast<std::size_t>(count));
}

// Whoever rings meanwhile finds the line busy.
void telephone_modem::dial(int number) {
    hang_up(nullptr);
    line_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in address = place(number);
    if (connect(line_, reinterpret_cast<const sockaddr *>(&address), sizeof address) != 0)
        return hang_up("NO ANSWER");
    call_ = call::is_dialled;
    next_ = steady::now() + busy_time;
}

// ---------------------------------------------------------------- the unit

// Whoever drops his ready signal wants to be left alone.
void telephone_modem::look_at_unit() {
    bool was_dropped = false;
    const bool is_ready = port_.is_unit_ready(&was_dropped);
    if ((was_dropped || !is_ready) && line_ >= 0)
        hang_up(call_ == call::rings ? nullptr : "NO CARRIER");
}

void telephone_modem::obey(const std::string &line) {
    const order wanted = understand(line, settings_);
    switch (wanted.what) {
    case order::nothing: break;
    case order::refuse: say("ERROR"); break;
    case order::done: say("OK"); break;
    case order::tell: say(wanted.text + "\r\n\r\nOK"); break;
    case order::dial: dial(wanted.number); break;
    case order::answer:
        if (call_ == call::rings)
            answer();
        else
            say("NO CARRIER");
        break;
    case order::hang_up:
        hang_up(nullptr);
        say("OK");
        break;
    }
}

void telephone_modem::listen_to_unit() {
    std::array<std::uint8_t, 4096> bytes;
    for (;;) {
        if (!to_line_.empty()) {
            const ssize_t count =
                send(line_, to_line_.data(), to_line_.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
            if (count > 0) to_line_.erase(0, static_cast<std::size_t>(count));
            if (!to_line_.empty()) return; // the unit waits, too
        }
        const std::size_t count = port_.take(bytes);
        if (count == 0) return;
        port_.sent();
        const std::string_view text(reinterpret_cast<const char *>(bytes.data()), count);
        if (call_ == call::stands) {
            to_line_ = text;
            continue;
        }
        for (const char each : text) {
            if (settings_.echoes) to_unit_ += each;
            if (each == '\r')
                obey(std::exchange(command_, {}));
            else if (each != '\n' && command_.size() < 255)
                command_ += each;
        }
    }
}

// No faster than the port's speed.
void telephone_modem::speak_to_unit() {
    if (to_unit_.empty() || steady::now() < next_arrival_) return;
    const std::size_t piece = std::min<std::size_t>(to_unit_.size(), uart::fifo_size);
    const std::size_t count =
        port_.give({reinterpret_cast<const std::uint8_t *>(to_unit_.data()), piece});
    to_unit_.erase(0, count);
    next_arrival_ =
        steady::now() +
        (count > 0
             ? std::chrono::microseconds(1'000'000 * count / std::max(port_.bytes_per_second(), 1U))
             : std::chrono::microseconds(100'000)); // it wakes us earlier
}

} // namespace

void connect(uart &port, int number, const char *name) {
    auto modem = std::make_unique<telephone_modem>(port, number);
    if (!modem->is_there()) {
        std::fprintf(stderr, "karto: the modem at %s can't have the number %d: %s\n", name, number,
                     std::strerror(errno));
        return;
    }
    kernel::thread_create(
        name, [](void *argument) { static_cast<telephone_modem *>(argument)->run(); },
        modem.release(), 0, 31);
}

} // namespace modem

/*
 * Carries bytes between a UART of the chip and a pseudo-terminal, a TCP port of this host or the
 * standard streams. Each line has a thread that sleeps in `wait` until the port, a peer or input
 * wakes it, then accepts, sends and receives in turn. The port's callback does no more than signal
 * an eventfd, which leaves the transfer itself to that thread. Output is dropped when nobody reads
 * it for a while; input is paced to the port's speed and kept until the port takes it.
 */
#include "platform/chip/serial_line.h"

#include "platform/kernel/kernel.h"
#include "platform/kernel/process.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>
#include <utility>

#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <termios.h>
#include <unistd.h>

namespace chip {

namespace {

using machine::line_kind;
using steady = std::chrono::steady_clock;

// The modem inputs of a line with somebody at the other end. A TCP line shows them from accepting
// a peer until it hangs up, the other kinds from the start.
constexpr std::uint8_t plugged_in = uart::cts | uart::dsr | uart::carrier;

// ---------------------------------------------------------------- the terminal of the program

termios terminal_before;

// The console edits its lines itself; Ctrl-C still ends the program.
void take_over_terminal() {
    std::signal(SIGTTIN, SIG_IGN); // in the background a read fails, and the unit goes on
    // Without a terminal, or in the background, there is nothing to change and so nothing to
    // restore.
    if (isatty(STDIN_FILENO) == 0 || tcgetpgrp(STDIN_FILENO) != getpgrp()) return;
    if (tcgetattr(STDIN_FILENO, &terminal_before) != 0) return;
    // Registered before the change, so that no exit falls between the two. The function captures
    // nothing and therefore needs the old settings in a global.
    kernel::process_on_leave([] { tcsetattr(STDIN_FILENO, TCSANOW, &terminal_before); });
    termios raw = terminal_before;
    // ISIG stays set, which is what keeps Ctrl-C working. Without ICRNL, Enter arrives as a
    // carriage return, not as a newline.
    raw.c_lflag &= ~static_cast<tcflag_t>(ICANON | ECHO | IEXTEN);
    raw.c_iflag &= ~static_cast<tcflag_t>(ICRNL);
    tcsetattr(STDIN_FILENO, TCSANOW, &raw);
}

// A way to standard output that never waits, and doesn't change how others use it. A file keeps
// its place only through the original.
int open_standard_output() {
    struct stat kind {};
    if (fstat(STDOUT_FILENO, &kind) == 0 && (S_ISCHR(kind.st_mode) || S_ISFIFO(kind.st_mode))) {
        // Non-blocking mode belongs to the open file description, which a shell may share. Opening
        // it anew gives the line its own.
        const int own = open("/proc/self/fd/1", O_WRONLY | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
        if (own >= 0) return own;
    }
    return STDOUT_FILENO;
}

// ---------------------------------------------------------------- the line

class line_end {
  public:
    line_end(uart &port, const machine::serial_line &line, serial_listener overhears)
        : port_(port), kind_(line.kind), overhears_(std::move(overhears)) {
        wake_ = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
        // Several calls before the thread wakes add up in the counter and cost one round.
        port.connect([this] { eventfd_write(wake_, 1); });
        ready_ = wake_ >= 0 && open_line(line);
    }
    bool is_ready() const { return ready_; }
    [[noreturn]] void run();

  private:
    bool open_line(const machine::serial_line &line);
    bool open_pseudo_terminal(const std::string &link);
    bool listen(int number);

    void send();
    void write_out(const std::uint8_t *bytes, std::size_t count);
    void receive();
    void accept_peer();
    void end_input();
    int wait();

    uart &port_;
    const line_kind kind_;
    const serial_listener overhears_;
    int wake_ = -1;
    int listener_ = -1;
    // Below 0 while no peer is connected or after the input has ended. For TCP and
    // pseudo-terminals `output_` is the same descriptor.
    int input_ = -1;
    int output_ = -1;
    int far_side_ = -1; // of the pseudo-terminal, kept open so that users may come and go
    bool ready_ = false;
    bool ignored_ = false; // nobody took what was sent last

    // What lies between `arrived_begin_` and `arrived_end_` has been read but not yet taken by the
    // port.
    std::array<std::uint8_t, uart::fifo_size> arrived_{};
    std::size_t arrived_begin_ = 0;
    std::size_t arrived_end_ = 0;
    steady::time_point next_arrival_{};
};

bool line_end::open_pseudo_terminal(const std::string &link) {
    // The far side can be opened only after it has been granted and unlocked, hence the order of
    // the calls.
    input_ = output_ = posix_openpt(O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
    std::array<char, 64> path{};
    if (input_ < 0 || grantpt(input_) != 0 || unlockpt(input_) != 0 ||
        ptsname_r(input_, path.data(), path.size()) != 0)
        return false;
    far_side_ = open(path.data(), O_RDWR | O_NOCTTY | O_CLOEXEC);
    termios raw{};
    if (far_side_ < 0 || tcgetattr(far_side_, &raw) != 0) return false;
    // Otherwise the terminal layer would echo and translate bytes on their way through.
    cfmakeraw(&raw);
    tcsetattr(far_side_, TCSANOW, &raw);
    unlink(link.c_str()); // of an earlier run
    return symlink(path.data(), link.c_str()) == 0;
}

// For this host only: nobody asks for a password on a serial line.
bool line_end::listen(int number) {
    listener_ = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    const int on = 1;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(static_cast<std::uint16_t>(number));
    // The option has to precede `bind`; it lets a restarted program have the port while old
    // connections are still winding down.
    return listener_ >= 0 && setsockopt(listener_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) == 0 &&
           bind(listener_, reinterpret_cast<sockaddr *>(&address), sizeof address) == 0 &&
           ::listen(listener_, 1) == 0;
}

bool line_end::open_line(const machine::serial_line &line) {
    switch (kind_) {
    // Returns before the inputs are set, since nobody is connected yet.
    case line_kind::tcp: return listen(line.port);
    case line_kind::pseudo_terminal:
        if (!open_pseudo_terminal(line.link)) return false;
        break;
    case line_kind::standard:
        take_over_terminal();
        input_ = STDIN_FILENO;
        output_ = open_standard_output();
        break;
    case line_kind::modem:
    case line_kind::none: return false;
    }
    port_.set_inputs(plugged_in);
    return true;
}

void line_end::accept_peer() {
    input_ = output_ = accept4(listener_, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
    // The listener doesn't block, so without a caller this fails and the next round tries again.
    if (input_ < 0) return;
    const int on = 1;
    // Small pieces such as single echoed keys go out at once instead of being gathered.
    setsockopt(input_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    port_.set_inputs(plugged_in);
}

void line_end::end_input() {
    // Closing the peer lets `wait` watch the listener again. On the other kinds output goes on
    // after the input has ended.
    if (kind_ == line_kind::tcp) {
        close(input_);
        output_ = -1;
        port_.set_inputs(0);
    }
    input_ = -1;
}

// A reader gets a moment to make room. After that the line doesn't wait until somebody reads again.
void line_end::write_out(const std::uint8_t *bytes, std::size_t count) {
    constexpr int patience_ms = 50;
    while (count > 0 && output_ >= 0) {
        const ssize_t written = write(output_, bytes, count);
        if (written > 0) {
            bytes += written;
            count -= static_cast<std::size_t>(written);
            ignored_ = false;
            continue;
        }
        if (written < 0 && errno == EINTR) continue;
        // After any other error the rest is dropped.
        if (written < 0 && errno != EAGAIN) return;
        pollfd room{output_, POLLOUT, 0};
        // Once a wait has been in vain, later calls don't wait at all until a write succeeds. A
        // dead reader thus costs 50 ms once, not for each piece.
        if (!ignored_ && poll(&room, 1, patience_ms) > 0) continue;
        // Whoever opens the terminal later finds what was said last, not what was said first.
        if (far_side_ >= 0) tcflush(far_side_, TCIFLUSH);
        // A pseudo-terminal, just flushed, gets one more try; a second failure in a row, or any on
        // the other kinds, drops the rest.
        if (std::exchange(ignored_, true) || far_side_ < 0) return;
    }
}

void line_end::send() {
    std::array<std::uint8_t, 4096> bytes;
    for (;;) {
        std::size_t count = 0;
        // Taking some makes the driver send more.
        while (const std::size_t more = port_.take({&bytes[count], bytes.size() - count}))
            count += more;
        if (count == 0) return;
        // Comes before writing, so the listener also hears what no peer receives.
        if (overhears_) overhears_({bytes.data(), count});
        write_out(bytes.data(), count);
        port_.sent();
    }
}

void line_end::receive() {
    // Nothing new is read until the port has taken all of the last piece, so the rest waits with
    // the sender.
    if (arrived_begin_ == arrived_end_) {
        if (input_ < 0 || steady::now() < next_arrival_) return;
        pollfd there{input_, POLLIN, 0};
        // Standard input is left in blocking mode, and a read without this check could hold up the
        // output too.
        if (poll(&there, 1, 0) <= 0) return;
        const ssize_t count = read(input_, arrived_.data(), arrived_.size());
        if (count == 0) return end_input();
        if (count < 0) {
            // Another program has the terminal now.
            next_arrival_ = steady::now() + std::chrono::seconds(1);
            if (errno != EIO && errno != EAGAIN && errno != EINTR) end_input();
            return;
        }
        arrived_begin_ = 0;
        arrived_end_ = static_cast<std::size_t>(count);
        // At 960 bytes per second, 16 bytes put the next read off by 16,666 microseconds. The
        // lower bound of 1 avoids a division by zero.
        next_arrival_ =
            steady::now() +
            std::chrono::microseconds(1'000'000 * count / std::max(port_.bytes_per_second(), 1U));
    }
    // What the port doesn't take stays, and the next call offers it again.
    arrived_begin_ += port_.give({&arrived_[arrived_begin_], arrived_end_ - arrived_begin_});
}

// Sleeps until there is something to do.
int line_end::wait() {
    // `poll` passes over negative descriptors, so unused places stay -1.
    std::array<pollfd, 3> sources = {{{wake_, POLLIN, 0}, {-1, POLLIN, 0}, {-1, POLLIN, 0}}};
    int timeout = -1;
    // While a peer is connected the listener isn't watched, so a second caller waits.
    if (input_ < 0) sources[1].fd = listener_;
    if (arrived_begin_ == arrived_end_ && input_ >= 0) {
        // Rounded up: 300 microseconds cut down to 0 would have the input watched too early, and
        // the thread would spin until the time came.
        const auto left =
            std::chrono::ceil<std::chrono::milliseconds>(next_arrival_ - steady::now());
        if (left.count() > 0)
            timeout = static_cast<int>(left.count());
        else
            sources[2].fd = input_;
    }
    kernel::outside_kernel others_need_not_wait;
    return poll(sources.data(), sources.size(), timeout);
}

void line_end::run() {
    for (;;) {
        // The result doesn't matter, as each step below finds out for itself whether it has work.
        wait();
        eventfd_t ignored = 0;
        // Has to come before `send`: a signal that arrives during sending then stays in the
        // counter and ends the next wait. Read afterwards, it would be swallowed and its bytes
        // left lying.
        eventfd_read(wake_, &ignored);
        if (listener_ >= 0 && input_ < 0) accept_peer();
        send();
        receive();
    }
}

} // namespace

void connect_serial_line(uart &port, const machine::serial_line &line, const char *name,
                         serial_listener overhears) {
    if (line.kind == line_kind::none) return;
    auto end = std::make_unique<line_end>(port, line, std::move(overhears));
    if (!end->is_ready()) {
        std::fprintf(stderr, "karto: %s can't be connected: %s\n", name, std::strerror(errno));
        return;
    }
    // The thread takes the object over and, as `run` doesn't return, never deletes it.
    kernel::thread_create(
        name, [](void *argument) { static_cast<line_end *>(argument)->run(); }, end.release(), 0,
        31);
}

} // namespace chip

#include "cmd/ssh/channels.h"

#include "cmd/daemons/handlers.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <array>
#include <cerrno>

#include <sys/socket.h>
#include <unistd.h>

#include <libssh/server.h>

namespace {

constexpr std::size_t most_channels = 10;
constexpr std::size_t longest_typed = 4096; // that waits for a busy console
constexpr int slow_user_ms = 30'000;        // as by telnet

void console_task(std::intptr_t socket, void *) {
    const struct closer {
        int socket;
        ~closer() { close(socket); }
    } own{static_cast<int>(socket)};
    telnet_server(own.socket, {});
}

} // namespace

// ---------------------------------------------------------------- what the client asks for

ssh_channels::~ssh_channels() = default;

ssh_channel ssh_channels::open(ssh_session session) {
    if (channels_.size() == most_channels) {
        log_printf(LOG_ERROR, "SSHD: Error: no more sessions\n");
        return nullptr;
    }
    ssh_channel handle = ssh_channel_new(session);
    if (handle == nullptr) return nullptr;
    channel &made = channels_.emplace_back();
    had_any_ = true;
    made.handle = handle;
    made.callbacks.userdata = &made;
    // Commands, subsystems and all the rest have no function here, and are refused.
    made.callbacks.channel_pty_request_function = [](ssh_session, ssh_channel, const char *terminal,
                                                     int, int, int, int, void *self) {
        return static_cast<channel *>(self)->take_terminal(terminal);
    };
    made.callbacks.channel_shell_request_function = [](ssh_session, ssh_channel, void *self) {
        return static_cast<channel *>(self)->start_console();
    };
    ssh_callbacks_init(&made.callbacks);
    ssh_set_channel_callbacks(handle, &made.callbacks);
    return handle;
}

bool ssh_channels::has_console() const {
    return std::ranges::any_of(channels_,
                               [](const channel &each) { return each.client.has_value(); });
}

ssh_channels::channel::~channel() {
    if (console >= 0) close(console);
    ssh_remove_channel_callbacks(handle, &callbacks);
    ssh_channel_free(handle);
}

int ssh_channels::channel::take_terminal(const char *name) {
    constexpr std::size_t longest = 40; // of what a console takes
    if (client) return SSH_ERROR;
    terminal = std::string(name).substr(0, longest);
    return SSH_OK;
}

int ssh_channels::channel::start_console() {
    std::array<int, 2> ends{};
    if (client || socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.data()) != 0)
        return SSH_ERROR;
    constexpr std::size_t stack = 128 * 1024;
    constexpr int priority = 10;
    if (create_task("srv22-console", console_task, ends[1], nullptr, stack, priority) == nullptr) {
        log_printf(LOG_ERROR, "SSHD: Error: no thread for a console\n");
        close(ends[0]);
        close(ends[1]);
        return SSH_ERROR;
    }
    console = ends[0];
    client.emplace(terminal.has_value(), terminal.value_or(""));
    typed = telnet_client::greeting();
    return SSH_OK;
}

// ---------------------------------------------------------------- between user and console

bool ssh_channels::channel::has_room() const {
    return shown.empty() && !has_ended && ssh_channel_window_size(handle) > 0;
}

// What the console hasn't taken yet waits with the connection, which then wakes nobody.
void ssh_channels::channel::take_typed() {
    do {
        read_user();
        write_console();
    } while (typed.empty() && ssh_channel_poll(handle, 0) > 0);
}

void ssh_channels::channel::read_user() {
    constexpr char control_d = 4;
    std::array<char, 4096> text;
    while (typed.size() < longest_typed) {
        const int count = ssh_channel_read_nonblocking(handle, text.data(), text.size(), 0);
        if (count <= 0) break;
        typed += telnet_client::say({text.data(), static_cast<std::size_t>(count)});
    }
    // A file of commands is at its end. The console first does what stands before it.
    if (!has_ended_typing && ssh_channel_is_eof(handle) != 0) {
        has_ended_typing = true;
        typed += control_d;
    }
}

void ssh_channels::channel::write_console() {
    if (has_ended) typed.clear();
    if (typed.empty()) return;
    const ssize_t count = send(console, typed.data(), typed.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    if (count > 0) typed.erase(0, static_cast<std::size_t>(count));
}

void ssh_channels::channel::read_console() {
    std::array<char, 32 * 1024> text;
    const ssize_t count = recv(console, text.data(), text.size(), MSG_DONTWAIT);
    if (count > 0) {
        shown = client->hear({text.data(), static_cast<std::size_t>(count)}, typed);
        last_taken_ms = kernel::now_ms();
    } else if (count == 0 || errno != EAGAIN) {
        has_ended = true;
    }
}

void ssh_channels::channel::write_user() {
    const std::size_t length = std::min<std::size_t>(shown.size(), ssh_channel_window_size(handle));
    if (length == 0) return;
    const int count = ssh_channel_write(handle, shown.data(), static_cast<std::uint32_t>(length));
    if (count <= 0) return;
    shown.erase(0, static_cast<std::size_t>(count));
    last_taken_ms = kernel::now_ms();
}

bool ssh_channels::channel::is_over() {
    if (ssh_channel_is_closed(handle) != 0) return true;
    if (!has_ended) return false;
    if (!shown.empty()) return kernel::now_ms() - last_taken_ms > slow_user_ms;
    ssh_channel_request_send_exit_status(handle, 0);
    ssh_channel_send_eof(handle);
    return true; // which closes it
}

std::vector<pollfd> ssh_channels::awaited(bool connection_is_busy) const {
    std::vector<pollfd> consoles;
    for (const channel &each : channels_) {
        short events = 0;
        if (!connection_is_busy && each.has_room()) events |= POLLIN;
        if (!each.typed.empty() && !each.has_ended) events |= POLLOUT;
        if (each.console >= 0 && events != 0) consoles.push_back({each.console, events, 0});
    }
    return consoles;
}

void ssh_channels::carry(bool connection_is_busy) {
    for (auto each = channels_.begin(); each != channels_.end();) {
        if (each->client) {
            if (!connection_is_busy && each->has_room()) each->read_console();
            each->write_user();
            each->take_typed();
        }
        each = each->is_over() ? channels_.erase(each) : std::next(each);
    }
}

#include "net/telnet/telnet.h"

#include "fs/posix/posix.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/terminal/terminal.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <cstdio>
#include <initializer_list>
#include <string>

namespace {

constexpr std::size_t longest_suboption = 64;
constexpr int suboption_wait_ticks = 10;

// What was printed before goes out as a text, and the command as it is.
void send(const telnet_state &state, std::initializer_list<int> bytes) {
    std::FILE *output = OS_THREAD_STDOUT_GET();
    if (!state.network || output == nullptr) return;
    const bool is_spoken = *state.is_spoken;
    if (is_spoken) std::fflush(output);
    *state.is_spoken = false;
    for (const int each : bytes) std::fputc(each, output);
    if (is_spoken) std::fflush(output);
    *state.is_spoken = is_spoken;
}

option_state *known_option(telnet_state &state, int option) {
    switch (option) {
    case TELNET_BINARY: return &state.binary;
    case TELNET_ECHO: return &state.echo;
    case TELNET_SUPPRESS_GO_AHEAD: return &state.suppress_go_ahead;
    case TELNET_TERMINAL_TYPE: return &state.terminal_type;
    case TELNET_LINEMODE: return &state.linemode;
    default: return nullptr;
    }
}

// -1 when the rest doesn't come.
int awaited_byte() {
    for (int waited = 0; waited < suboption_wait_ticks; ++waited) {
        const int byte = tn_getc();
        if (byte != tn_nothing) return byte;
        OS_SLEEP(1);
    }
    return -1;
}

// ---------------------------------------------------------------- what a console prints

struct console_output {
    std::FILE *connection;
    std::shared_ptr<const std::atomic<bool>> is_spoken;
};

ssize_t write_output(void *cookie, const char *printed, std::size_t length) {
    const auto &own = *static_cast<const console_output *>(cookie);
    const std::string_view text(printed, length);
    const std::string sent = *own.is_spoken ? telnet_text(text) : std::string(text);
    const bool is_sent = std::fwrite(sent.data(), 1, sent.size(), own.connection) == sent.size();
    return is_sent ? static_cast<ssize_t>(length) : 0;
}

int close_output(void *cookie) {
    const std::unique_ptr<console_output> own(static_cast<console_output *>(cookie));
    return std::fclose(own->connection);
}

std::FILE *open_output(std::FILE *connection, const telnet_state &console) {
    std::setvbuf(connection, nullptr, _IONBF, 0);
    auto own = std::make_unique<console_output>(console_output{connection, console.is_spoken});
    std::FILE *const output =
        fopencookie(own.get(), "w", {nullptr, write_output, nullptr, close_output});
    if (output == nullptr) return nullptr;
    static_cast<void>(own.release()); // the stream's own
    std::setvbuf(output, nullptr, _IOLBF, BUFSIZ);
    return output;
}

} // namespace

std::string telnet_text(std::string_view text) {
    constexpr char command = static_cast<char>(TELNET_IAC);
    std::string sent;
    for (const char each : text) sent.append(each == command ? 2 : 1, each);
    return sent;
}

int t_server_open_streams(int socket, const telnet_state *console) {
    const std::string path = "/tool/telnet/" + std::to_string(socket);
    std::FILE *input = posix::fopen(path.c_str(), "rb");
    if (input == nullptr) {
        log_printf(LOG_DEBUG, "T_SERVER: Error opening %s for read (errno=%d/%s)\n", path.c_str(),
                   os_error(), os_error_text(os_error()));
        return -1;
    }
    std::setvbuf(input, nullptr, _IOFBF, 1024);
    std::FILE *output = posix::fopen(path.c_str(), "w");
    if (output == nullptr) {
        log_printf(LOG_DEBUG, "T_SERVER: Error opening %s for write (errno=%d/%s)\n", path.c_str(),
                   os_error(), os_error_text(os_error()));
        std::fclose(input);
        return -1;
    }
    if (console != nullptr)
        if (std::FILE *const own = open_output(output, *console)) output = own;
    OS_THREAD_STDIN_SET(input);
    OS_THREAD_STDOUT_SET(output);
    return 0;
}

void t_server_close_streams() {
    std::fclose(OS_THREAD_STDIN_GET());
    std::fclose(OS_THREAD_STDOUT_GET());
}

void t_server_start(telnet_state &state) {
    t_server_send_option(state, TELNET_TERMINAL_TYPE, TELNET_DO, false);
    // Otherwise clients keep a line until Enter, and nobody sees what he types.
    t_server_send_option(state, TELNET_SUPPRESS_GO_AHEAD, TELNET_WILL, false);
    t_server_set_echo(state, echo_mode::plain);
    if (std::FILE *output = OS_THREAD_STDOUT_GET()) std::fflush(output);
}

void t_server_send_option(telnet_state &state, int option, int verb, bool agreed) {
    if (option_state *known = known_option(state, option)) {
        const bool on = verb == TELNET_WILL || verb == TELNET_DO;
        *known = !on ? option_state::off : agreed ? option_state::agreed : option_state::requested;
    }
    send(state, {TELNET_IAC, verb, option});
}

void t_server_set_echo(telnet_state &state, echo_mode mode) {
    if (state.mode == mode) return;
    state.mode = mode;
    const int verb = mode == echo_mode::plain && state.linemode_offered ? TELNET_WONT : TELNET_WILL;
    // An echo that the peer agreed to already needs no second offer.
    if (verb == TELNET_WILL && state.echo == option_state::agreed) return;
    t_server_send_option(state, TELNET_ECHO, verb, false);
}

void t_server_answer(telnet_state &state, int verb, int option) {
    *state.is_spoken = true;
    const bool peer_offers = verb == TELNET_WILL || verb == TELNET_WONT;
    const bool on = verb == TELNET_WILL || verb == TELNET_DO;
    option_state *known = known_option(state, option);
    if (known == nullptr) {
        if (on) send(state, {TELNET_IAC, peer_offers ? TELNET_DONT : TELNET_WONT, option});
        return;
    }
    if (option == TELNET_LINEMODE) {
        const echo_mode before = state.mode;
        state.linemode_offered = true;
        state.mode = echo_mode::off;
        t_server_set_echo(state, before);
    }
    const option_state old = *known;
    if (on) {
        *known = option_state::agreed;
        if (old == option_state::off)
            send(state, {TELNET_IAC, peer_offers ? TELNET_DO : TELNET_WILL, option});
        if (option == TELNET_TERMINAL_TYPE && old != option_state::agreed)
            send(state, {TELNET_IAC, TELNET_SB, TELNET_TERMINAL_TYPE, 1, TELNET_IAC, TELNET_SE});
    } else {
        *known = option_state::off;
        if (old == option_state::agreed)
            send(state, {TELNET_IAC, peer_offers ? TELNET_DONT : TELNET_WONT, option});
    }
}

void t_server_suboption(telnet_state &state) {
    std::string text;
    for (bool escaped = false;;) {
        const int byte = awaited_byte();
        if (byte < 0 || text.size() == longest_suboption) {
            log_printf(LOG_DEBUG, "T_SERVER: error processing suboption (%d) (%zu)\n", byte,
                       text.size());
            return;
        }
        if (escaped && byte == TELNET_SE) break;
        escaped = !escaped && byte == TELNET_IAC;
        if (!escaped) text += static_cast<char>(byte);
    }
    if (text.size() < 2 || text[0] != TELNET_TERMINAL_TYPE || text[1] != 0) {
        log_printf(LOG_DEBUG, "T_SERVER: Unexpected suboption %d\n",
                   text.empty() ? -1 : static_cast<unsigned char>(text[0]));
        return;
    }
    const std::string name = text.substr(2, 3);
    state.kind = name == "tty" || name == "TTY" ? telnet_state::terminal::tty
                                                : telnet_state::terminal::other;
}

void t_server_negotiate(telnet_state &state) {
    for (int round = 0; round < os_ticks_per_second() / 2; ++round) {
        const int key = tn_getc();
        if (key == tn_gone) return;
        if (key == tn_nothing) OS_SLEEP(1);
        if (key != TELNET_IAC) continue;
        const int verb = awaited_byte();
        if (verb >= TELNET_WILL && verb <= TELNET_DONT)
            t_server_answer(state, verb, awaited_byte());
        else if (verb == TELNET_SB)
            t_server_suboption(state);
        std::fflush(OS_THREAD_STDOUT_GET());
    }
}

void t_server_rubout(const telnet_state &state) {
    std::FILE *output = OS_THREAD_STDOUT_GET();
    if (state.mode == echo_mode::off || output == nullptr) return;
    switch (state.kind) {
    case telnet_state::terminal::unknown:
    case telnet_state::terminal::tty: std::fputs("\b \b", output); break;
    case telnet_state::terminal::other: std::fputs("\x1b[D \x1b[D", output); break;
    }
}

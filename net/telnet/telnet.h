// The telnet protocol of a console: options, echo and rubbing out, on the calling thread's streams.
//
// A serial console uses the same calls; nothing is negotiated there.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <string_view>

enum telnet_byte : int {
    TELNET_SE = 240,
    TELNET_SB = 250,
    TELNET_WILL = 251,
    TELNET_WONT = 252,
    TELNET_DO = 253,
    TELNET_DONT = 254,
    TELNET_IAC = 255,
};

enum telnet_option : int {
    TELNET_BINARY = 0,
    TELNET_ECHO = 1,
    TELNET_SUPPRESS_GO_AHEAD = 3,
    TELNET_TERMINAL_TYPE = 24,
    TELNET_LINEMODE = 34,
};

enum class option_state { off, requested, agreed };

// Who shows what is typed: nobody, the unit, or the unit with a "*" for each character.
enum class echo_mode : int { off = 0, plain = 1, masked = 2 };

struct telnet_state {
    bool network = false; // false: a serial console
    option_state echo = option_state::off;
    option_state binary = option_state::off;
    option_state linemode = option_state::off;
    option_state suppress_go_ahead = option_state::off;
    option_state terminal_type = option_state::off;
    echo_mode mode = echo_mode::off;
    bool linemode_offered = false;
    enum class terminal { unknown, tty, other } kind = terminal::unknown;
    // The peer has answered an option, so he takes a 0xFF in a text for the beginning of a command
    // unless it comes twice. Others get a text as it is.
    std::shared_ptr<std::atomic<bool>> is_spoken = std::make_shared<std::atomic<bool>>(false);
};

// Makes the connected socket the calling thread's input and output; what a console prints follows
// its state. 0 or -1.
int t_server_open_streams(int socket, const telnet_state *console = nullptr);
void t_server_close_streams();

// The first requests of a session.
void t_server_start(telnet_state &state);

void t_server_send_option(telnet_state &state, int option, int verb, bool agreed);
void t_server_set_echo(telnet_state &state, echo_mode mode);

// The peer's WILL, WONT, DO or DONT.
void t_server_answer(telnet_state &state, int verb, int option);
// Reads what follows IAC SB.
void t_server_suboption(telnet_state &state);

// Reads and answers what the peer negotiates in the next half second; what else it sends is
// dropped.
void t_server_negotiate(telnet_state &state);

// A text as those get it who speak the protocol.
std::string telnet_text(std::string_view text);

// Takes the last character off the peer's screen.
void t_server_rubout(const telnet_state &state);

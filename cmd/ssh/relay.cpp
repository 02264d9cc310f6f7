#include "cmd/ssh/relay.h"

#include "net/telnet/telnet.h"

#include <algorithm>

namespace {

constexpr std::size_t longest_suboption = 64;
constexpr char iac = static_cast<char>(TELNET_IAC);

std::string command(int verb, int option) {
    return {iac, static_cast<char>(verb), static_cast<char>(option)};
}

} // namespace

std::string telnet_client::greeting() {
    return command(TELNET_DO, TELNET_SUPPRESS_GO_AHEAD);
}

std::string telnet_client::hear(std::string_view written, std::string &reply) {
    std::string shown;
    while (!written.empty()) {
        if (state_ == state::text) {
            const std::size_t length = std::min(written.find(iac), written.size());
            shown += written.substr(0, length);
            written.remove_prefix(length);
            if (written.empty()) break;
        }
        const int byte = static_cast<std::uint8_t>(written.front());
        written.remove_prefix(1);
        switch (state_) {
        case state::text: state_ = state::command; break;
        case state::command:
            state_ = state::text;
            if (byte == TELNET_IAC) shown += iac;
            if (byte >= TELNET_WILL && byte <= TELNET_DONT) state_ = state::option;
            if (byte == TELNET_SB) state_ = state::suboption;
            verb_ = byte;
            suboption_.clear();
            break;
        case state::option:
            state_ = state::text;
            answer(verb_, byte, reply);
            break;
        case state::suboption:
            if (byte == TELNET_IAC)
                state_ = state::suboption_command;
            else if (suboption_.size() < longest_suboption)
                suboption_ += static_cast<char>(byte);
            break;
        case state::suboption_command:
            state_ = byte == TELNET_SE ? state::text : state::suboption;
            if (state_ == state::text &&
                suboption_ == std::string{static_cast<char>(TELNET_TERMINAL_TYPE), 1})
                reply += command(TELNET_SB, TELNET_TERMINAL_TYPE) + '\0' + say(terminal_) + iac +
                         static_cast<char>(TELNET_SE);
            break;
        }
    }
    return shown;
}

// Only changes are answered, or both sides would go on for ever.
void telnet_client::answer(int verb, int option, std::string &reply) {
    const bool is_consoles = verb == TELNET_WILL || verb == TELNET_WONT;
    const bool on = verb == TELNET_WILL || verb == TELNET_DO;
    const bool is_wanted = is_consoles
                               ? option == TELNET_SUPPRESS_GO_AHEAD || option == TELNET_BINARY ||
                                     (option == TELNET_ECHO && has_terminal_)
                               : option == TELNET_SUPPRESS_GO_AHEAD || option == TELNET_BINARY ||
                                     (option == TELNET_TERMINAL_TYPE && !terminal_.empty());
    if (!is_wanted) {
        if (on) reply += command(is_consoles ? TELNET_DONT : TELNET_WONT, option);
        return;
    }
    std::uint64_t &agreed = is_consoles ? console_does_ : user_does_;
    const std::uint64_t bit = std::uint64_t{1} << option;
    if (((agreed & bit) != 0) == on) return;
    agreed ^= bit;
    if (is_consoles)
        reply += command(on ? TELNET_DO : TELNET_DONT, option);
    else
        reply += command(on ? TELNET_WILL : TELNET_WONT, option);
}

std::string telnet_client::say(std::string_view typed) {
    return telnet_text(typed);
}

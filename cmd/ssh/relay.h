// Inside SSH: a console behind a channel. To the console it is a telnet client, which answers the
// options so that neither side of the channel sees any of them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

class telnet_client {
  public:
    // Without a terminal the user's program shows what is typed, and the console doesn't.
    explicit telnet_client(bool has_terminal, std::string terminal)
        : has_terminal_(has_terminal), terminal_(std::move(terminal)) {}

    // What the console gets before all else: a file of commands comes before any answer, and what
    // they print is already meant for a telnet client.
    static std::string greeting();
    // What the user sees of what the console wrote; answers go to `reply`.
    std::string hear(std::string_view written, std::string &reply);
    // What the console gets for what the user typed.
    static std::string say(std::string_view typed);

  private:
    void answer(int verb, int option, std::string &reply);

    enum class state { text, command, option, suboption, suboption_command };

    bool has_terminal_;
    std::string terminal_;
    state state_ = state::text;
    int verb_ = 0;
    std::string suboption_;
    std::uint64_t console_does_ = 0; // bit n: option n, agreed to
    std::uint64_t user_does_ = 0;
};

#include "net/telnet/telnet.h"

#include "board/tooldev/tooldev.h"
#include "runtime/interrupts/interrupts.h"
#include "tests/support/converse.h"
#include "tests/support/in_task.h"
#include "tests/support/printed.h"
#include "tests/support/tcp_pair.h"

#include <cstdio>
#include <functional>
#include <string>

#include <gtest/gtest.h>

namespace {

// What the peer receives.
std::string sent(const std::function<void()> &work) {
    return printed([&](std::FILE *output) {
        in_task([&] {
            OS_THREAD_STDOUT_SET(output);
            work();
        });
    });
}

TEST(Telnet, AgreesOnOptionsWithoutLoops) {
    telnet_state state;
    state.network = true;
    // Without both WILLs a client keeps the line to itself until Enter.
    EXPECT_EQ(sent([&] { t_server_start(state); }), "\xff\xfd\x18\xff\xfb\x03\xff\xfb\x01");
    struct {
        int verb;
        int option;
        std::string answer;
    } const steps[] = {
        {TELNET_DO, TELNET_ECHO, ""}, // agrees to what was offered
        {TELNET_DO, TELNET_ECHO, ""},
        {TELNET_DO, TELNET_SUPPRESS_GO_AHEAD, ""},
        {TELNET_WILL, TELNET_TERMINAL_TYPE, "\xff\xfa\x18\x01\xff\xf0"},
        {TELNET_WILL, 31, "\xff\xfe\x1f"}, // unknown: refused
        {TELNET_DO, 5, "\xff\xfc\x05"},
        {TELNET_WONT, 31, ""},
        {TELNET_DONT, TELNET_ECHO, "\xff\xfc\x01"},
        {TELNET_DONT, TELNET_ECHO, ""},
    };
    for (const auto &each : steps)
        EXPECT_EQ(sent([&] { t_server_answer(state, each.verb, each.option); }), each.answer)
            << each.verb << " " << each.option;
}

TEST(Telnet, NegotiatesForHalfASecond) {
    telnet_state state;
    state.network = true;
    const std::string answer = converse("x\xff\xfb\x1fy\xff\xfb\x18", [&] {
        const std::int64_t begin = os_current_time();
        t_server_negotiate(state);
        EXPECT_LE(os_current_time() - begin, 50);
    });
    EXPECT_EQ(answer, "\xff\xfe\x1f\xff\xfd\x18\xff\xfa\x18\x01\xff\xf0");
}

// Or a file that somebody lists would leave his client waiting for the end of a command.
TEST(Telnet, ATextHoldsNoCommandsForWhoeverSpeaksTheProtocol) {
    tool_mount();
    const tcp_pair peers;
    in_task([&] {
        telnet_state state;
        state.network = true;
        ASSERT_EQ(t_server_open_streams(peers.server, &state), 0);
        const auto print = [] { std::fputs("\xff\xfa.", OS_THREAD_STDOUT_GET()); };
        print();
        std::fflush(OS_THREAD_STDOUT_GET());
        t_server_answer(state, TELNET_WONT, TELNET_TERMINAL_TYPE);
        print();
        t_server_answer(state, TELNET_DO, 5);
        t_server_close_streams();
    });
    const std::string wanted = "\xff\xfa."
                               "\xff\xff\xfa."
                               "\xff\xfc\x05";
    EXPECT_EQ(peers.heard(wanted.size()), wanted);
}

} // namespace

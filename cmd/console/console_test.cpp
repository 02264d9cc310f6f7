#include "cmd/console/console.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/terminal/terminal.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "tests/support/converse.h"
#include "web/users/state.h"
#include "web/users/users.h"

#include <cstdio>
#include <memory>
#include <string>

#include <gtest/gtest.h>

namespace {

// What the unit answers to a serial operator who types this.
std::string converse(const std::string &typed) {
    return ::converse(typed, [] {
        const auto session = std::make_unique<console_session>();
        process_telnet_requests(*session);
    });
}

int shout(tn_session *session) {
    std::fprintf(OS_THREAD_STDOUT_GET(), "HEARD <%s>\r\n", session->line);
    return 0;
}

class Console : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        timer_init();
        console_init();
        tn_cmd_add("SHOUT", shout, "says it back\r\n");
        tn_cmd_add(
            "SHOUT-LOUD", [](tn_session *) { return std::fprintf(OS_THREAD_STDOUT_GET(), "LOUD"); },
            nullptr);
        hw_config.console_prompt = "> ";
    }
    void SetUp() override { forget_accounts(true); }

    static void forget_accounts(bool loaded) {
        const accounts held;
        account_data(held).realms.clear();
        account_data(held).loaded = loaded;
    }
};

TEST_F(Console, RunsCommandsOfEveryLanguage) {
    const std::string answer =
        converse("shout it\r\nshout-loud\rx\b\bhelp shout\r$X\\Y\rnonsense\rQuit\r");
    EXPECT_NE(answer.find("Welcome to the"), std::string::npos);
    EXPECT_NE(answer.find("HEARD <shout it>"), std::string::npos);
    EXPECT_NE(answer.find("LOUD"), std::string::npos); // though SHOUT begins it
    EXPECT_NE(answer.find("   shout                           says it back\r\n"),
              std::string::npos);
    EXPECT_EQ(answer.find("Lists help"), std::string::npos); // filtered
    EXPECT_NE(answer.find("\x1bP\\NOK\\NOT LOCAL COMMAND\r\n"), std::string::npos);
    EXPECT_NE(answer.find("===> nonsense\r\n"), std::string::npos);
}

TEST_F(Console, AsksForALoginWhereThereAreUsers) {
    ASSERT_TRUE(add_upw("Serial", "ann = secret"));
    const std::string answer = converse("ann\rwrong\rann\rsecret\rshout in\rquit\r");
    EXPECT_NE(answer.find("HEARD <shout in>"), std::string::npos);
    EXPECT_EQ(answer.find("secret"), std::string::npos); // never echoed

    // Four names that don't lead anywhere end the session, and nothing was run.
    EXPECT_EQ(converse("a\rb\ra\rb\ra\rb\ra\rshout\rquit\r").find("HEARD"), std::string::npos);
}

TEST_F(Console, ObeysNobodyWhoseAccountIsGone) {
    tn_cmd_add(
        "DISMISS", [](tn_session *) { return forget_accounts(true), 0; }, nullptr);
    ASSERT_TRUE(add_upw("Serial", "ann = secret"));
    const std::string answer = converse("ann\rsecret\rshout in\rdismiss\rshout out\rquit\r");
    EXPECT_NE(answer.find("HEARD <shout in>"), std::string::npos);
    EXPECT_EQ(answer.find("HEARD <shout out>"), std::string::npos);

    // Nor within a command that takes keys.
    tn_cmd_add(
        "STEER",
        [](tn_session *) {
            for (int key = 0; key >= 0; key = tn_getc()) {
                tn_printf("<%c>", key);
                if (key == 'x') forget_accounts(true);
            }
            return 0;
        },
        nullptr);
    ASSERT_TRUE(add_upw("Serial", "ann = secret"));
    const std::string steered = converse("ann\rsecret\rsteer\rlrxud\rquit\r");
    EXPECT_NE(steered.find("<l><r><x>"), std::string::npos) << steered;
    EXPECT_EQ(steered.find("<u>"), std::string::npos) << steered;
}

TEST_F(Console, ObeysNoPageThatABrowserShows) {
    for (const std::string &path : {std::string("/"), "/" + std::string(200, 'a')}) {
        const std::string request = "POST " + path + " HTTP/1.1\r\nHost: localhost:8023\r\n\r\n";
        EXPECT_EQ(converse(request + "shout\r\nquit\r\n").find("HEARD"), std::string::npos);
    }
}

TEST_F(Console, IsClosedUntilTheAccountsAreLoaded) {
    forget_accounts(false);
    const std::string answer = converse("shout\rx\rshout\rx\rshout\rx\rshout\r");
    EXPECT_NE(answer.find("Username: "), std::string::npos);
    EXPECT_EQ(answer.find("HEARD"), std::string::npos);
}

TEST_F(Console, KeepsLongLinesAndOddBytesInBounds) {
    std::string noise;
    for (int i = 0; i < 20'000; ++i) {
        const char byte = static_cast<char>(i * 7919 >> 3);
        if (byte != 4 && byte != '\r' && byte != '\n') noise += byte;
    }
    const std::string answer =
        converse("shout " + std::string(500, 'a') + "\r" + noise + "\rquit\r");
    EXPECT_NE(answer.find("HEARD <shout " + std::string(120, 'a') + ">"), std::string::npos);
}

} // namespace

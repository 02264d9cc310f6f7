#include "alarms/status/status.h"

#include "alarms/status/internal.h"
#include "platform/kernel/kernel.h"

#include <string>

#include <gtest/gtest.h>

using namespace status;

namespace {

std::string with_sum(std::string text) {
    unsigned sum = 0;
    for (const char each : text) sum += static_cast<std::uint8_t>(each);
    std::array<char, 8> number;
    std::snprintf(number.data(), number.size(), "%05u\t", sum & 0xffff);
    return text + number.data();
}

TEST(StatusPackets, ArriveAsTheyWereSent) {
    const packet sent{"STATUS", "1.0", "20261231235959", "UNIT", "DEV_ID=1\tFREE_TEXT=\t"};
    const std::string text = compile(sent);
    EXPECT_EQ(text, with_sum("STATUS\t1.0\t20261231235959\tUNIT\t00063\tDEV_ID=1\tFREE_TEXT=\t"));
    packet received;
    EXPECT_EQ(parse(text, &received), nullptr);
    EXPECT_EQ(received.content, sent.content);

    // What is too long loses whole pairs.
    std::string content;
    for (int n = 100; n < 200; ++n) content += "KEY=" + std::to_string(n) + "\t";
    ASSERT_EQ(parse(compile({"a", "b", "c", "d", content}), &received), nullptr);
    EXPECT_EQ(received.content, content.substr(0, 504));
    EXPECT_EQ(parse(compile({"a", "b", "c", "d", std::string(2000, 'x')}), &received), nullptr);
}

TEST(StatusPackets, BrokenOnesAreRefused) {
    const std::string good = compile({"a", "1.0", "", "QUERY", "QUERY=UNIT\t"});
    std::string changed = good;
    changed[20] ^= 1;
    const struct {
        std::string text;
        const char *reason;
    } cases[] = {
        {"", "FIELD TOO LONG"},
        {std::string(1500, 'x'), "FIELD TOO LONG"},
        {std::string(1500, '\t'), "LENGTH INCORRECT"},
        {good.substr(0, good.size() - 1), "LENGTH INCORRECT"},
        {good + "\t", "LENGTH INCORRECT"},
        {changed, "CHECKSUM INCORRECT"},
        {with_sum("a\tb\tc\td\t00620\t" + std::string(600, 'x')), "exceeds maximum"},
    };
    for (const auto &each : cases) {
        packet received;
        const char *const reason = parse(each.text, &received);
        ASSERT_NE(reason, nullptr) << each.text;
        EXPECT_NE(std::string(reason).find(each.reason), std::string::npos) << reason;
    }
}

} // namespace

#include "analytics/vmdserv/vmdserv.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

namespace {

std::string heard;

std::span<const std::byte> bytes_of(const std::string &text) {
    return std::as_bytes(std::span(text));
}

std::string word(std::uint32_t value) {
    return {reinterpret_cast<const char *>(&value), sizeof value};
}

TEST(MotionServices, PassOnWholeMessagesOnly) {
    vmd_serv_register_analytics_handler(VA_TEXT, [](int, std::span<const std::byte> text) {
        heard.assign(reinterpret_cast<const char *>(text.data()), text.size());
    });
    vmd_serv_register_analytics_handler(VA_PLATE, [](int, std::span<const std::byte> record) {
        heard = std::to_string(record.size()) + std::to_string(std::to_integer<int>(record.back()));
    });
    const std::string longest(4095, 'x');
    const struct {
        std::string message, result;
    } cases[] = {
        {word(1) + word(3) + "abc", "abc"},
        {word(5) + "abcde", "abcde"}, // without its type
        {word(1) + word(4095) + longest, longest},
        {word(1) + word(4096) + longest + "x", ""},
        {word(1) + word(0), ""},
        {word(1) + word(100) + "abc", "abc"}, // cut off
        {word(1), ""},
        {"ab", ""},
        {word(2) + word(4) + "abcd", "41440"},
        {word(2) + word(4096) + longest, ""},
    };
    for (const auto &each : cases) {
        heard.clear();
        analytics_results_dispatcher(2, bytes_of(each.message));
        EXPECT_EQ(heard, "") << "nobody watches the camera";
        const vmd_zone_configs zones{};
        vmd_serv_set_vmd(2, &zones);
        analytics_results_dispatcher(2, bytes_of(each.message));
        EXPECT_EQ(heard, each.result);
        vmd_serv_set_vmd(2, nullptr);
    }
    analytics_results_dispatcher(33, bytes_of(cases[0].message));
    EXPECT_EQ(vmd_serv_set_mode(0, 2), -2);
    EXPECT_EQ(vmd_serv_set_vmd(33, nullptr), -2);
    const auto add = [] {
        return vmd_serv_register_zone_handler([](int, const vmd_zone_results &) {});
    };
    for (int i = 0; i < 10; ++i) EXPECT_EQ(add(), 0);
    EXPECT_EQ(add(), -3);
}

// It writes down what it is told, in place of its own zones.
TEST(MotionServices, TellAnotherUnitOfZonesThatHaveWork) {
    static std::string told;
    vmd_stream_calls.want_results = [](int camera, bool wanted) {
        told += std::to_string(camera) + (wanted ? "+" : "-");
    };
    vmd_zone_configs zones{};
    zones[3] = {.x1 = 9, .y1 = 9, .type = VMD_MOVES};
    const auto set = [&](const vmd_zone_configs *now) {
        told.clear();
        vmd_serv_set_vmd(4, now);
        return told;
    };
    EXPECT_EQ(set(&zones), "4-");
    zones[3].enabled = 1;
    EXPECT_EQ(set(&zones), "4+");
    EXPECT_EQ(set(&zones), "");
    zones[3].x1 = 19;
    EXPECT_EQ(set(&zones), "4+");
    EXPECT_EQ(set(nullptr), "4-");
    vmd_stream_calls = {};
}

} // namespace

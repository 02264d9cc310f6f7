#include "vehicle/microbus/codes.h"

#include <vector>

#include <gtest/gtest.h>

namespace {

using data = std::vector<std::uint8_t>;
using events = std::vector<std::pair<int, std::uint32_t>>;

TEST(Microbus, CodesBecomeEvents) {
    microbus_codes codes;
    events told;
    const struct {
        const char *what;
        std::int64_t at_ms;
        data bytes;
        events told;
        bool is_heard = true;
    } cases[] = {
        {"x", 1000, {0x2C, 1, 8, 0}, {{17, 300}}},
        {"again", 1010, {0x2C, 1, 11, 0}, {}},
        {"while nobody listens", 1015, {0x2D, 1, 8, 0}, {}, false},
        {"the same for whoever comes", 1016, {0x2D, 1, 8, 0}, {{17, 301}}},
        {"back", 1017, {0x2C, 1, 8, 0}, {{17, 300}}},
        {"y, and half of a key", 1020, {5, 0, 9, 0, 1, 0}, {{17, 5U << 16 | 300}}},
        {"its other half", 1030, {17, 0}, {{50, 1}}},
        {"movements", 1040, {0, 0, 1, 0, 7, 0, 2, 0}, {{1, 7U << 16}}},
        {"a byte was lost", 1050, {0, 16, 0}, {}},
        {"after a pause", 1250, {1, 0, 16, 0}, {{49, 1}}},
        {"what means nothing", 1260, {1, 0, 19, 0, 1, 0, 0, 0}, {}},
    };
    for (const auto &each : cases) {
        told.clear();
        codes.is_heard = each.is_heard;
        codes.add(each.bytes, each.at_ms,
                  [&](int event, std::uint32_t value) { told.emplace_back(event, value); });
        EXPECT_EQ(told, each.told) << each.what;
    }
}

} // namespace

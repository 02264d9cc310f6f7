#include "platform/chip/clock_chip.h"

#include <cstring>

#include <gtest/gtest.h>

namespace {

struct {
    std::array<std::uint8_t, 256> battery{};
    std::int64_t clock = 0;
} host;

const chip::clock_chip::wiring wires{
    .read = [](std::uint32_t offset, void *data,
               std::size_t length) { std::memcpy(data, &host.battery.at(offset), length); },
    .write = [](std::uint32_t offset, const void *data,
                std::size_t length) { std::memcpy(&host.battery.at(offset), data, length); },
    .milliseconds = [] { return host.clock; },
    .uptime = [] { return std::int64_t{0}; },
};

TEST(ClockChip, DoesNotLeapWhenTheHostsClockIsPutRight) {
    constexpr std::int64_t hour = 3'600'000;
    constexpr std::int64_t year = 8'766 * hour;
    struct {
        const char *what;
        std::int64_t lead; // over the host's, as set or as an earlier run left it
        std::int64_t step;
        std::int64_t lead_after;
    } const cases[] = {
        {"nobody has set it", 0, 57 * year, 0},
        {"the host began in 1970, the unit with its last recording", 57 * year, 57 * year + hour,
         0},
        {"satellites set it, then the network the host", 8 * hour, 8 * hour + 300, 0},
        {"the other way round", -year, -year - 300, 0},
        {"somebody wants another time", year, 0, year},
        {"and the host was paused", hour, 9 * hour, hour},
        {"or corrected a little", hour, -500, hour},
    };
    for (const auto &each : cases) {
        chip::clock_chip chip(wires);
        std::int64_t lead = each.lead; // as the battery keeps it
        wires.write(0, &lead, sizeof lead);
        chip.start(false);
        host.clock += each.step;
        chip.start(false);
        wires.read(0, &lead, sizeof lead);
        EXPECT_EQ(lead, each.lead_after) << each.what;
    }
}

} // namespace

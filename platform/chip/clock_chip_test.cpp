/*
 * Checks what becomes of the chip's lead over the host's clock when that clock is changed between
 * two transfers. Each case stores a lead in the first eight bytes of a battery held in memory,
 * starts a transfer, changes the clock, starts another and reads the lead back. The wiring reaches
 * battery and clock through the one global `host`, so both are set anew for each case.
 */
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
    constexpr std::int64_t now = 57 * year;
    // With satellites first, the chip shows now - 8 h + 8 h = now. Once the host stands at now +
    // 300 ms, a lead kept at 8 h would put the chip eight hours ahead, so 0 is expected.
    struct {
        const char *what;
        std::int64_t lead; // over the host's, as set or as an earlier run left it
        std::int64_t host_before;
        std::int64_t host_after;
        std::int64_t lead_after;
        bool was_off = false; // in between
    } const cases[] = {
        {"nobody has set it", 0, 0, now, 0},
        {"the host began in 1970, the unit with its last recording", now - hour, 0, now, 0},
        {"and the next start was right", now - hour, 0, now, 0, true},
        {"or wrong again", now - hour, 0, hour, now - hour, true},
        {"satellites set it, then the network the host", 8 * hour, now - 8 * hour, now + 300, 0},
        {"the other way round", -year, now + year, now - 300, 0},
        {"somebody wants another time", year, now, now, year},
        {"and the next day, too", year, now, now + 24 * hour, year, true},
        {"and the host was paused", hour, now, now + 9 * hour, hour},
        {"or corrected a little", hour, now, now - 500, hour},
    };
    for (const auto &each : cases) {
        std::int64_t lead = each.lead; // as the battery keeps it
        wires.write(0, &lead, sizeof lead);
        chip::clock_chip chip(wires);
        host.clock = each.host_before;
        chip.start(false);
        host.clock = each.host_after;
        // Shares the battery with the first chip but none of its members, as after a restart.
        chip::clock_chip next(wires);
        (each.was_off ? next : chip).start(false);
        wires.read(0, &lead, sizeof lead);
        EXPECT_EQ(lead, each.lead_after) << each.what;
    }
}

} // namespace

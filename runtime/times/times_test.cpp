/*
 * Checks the packed offset against known dates, the offset texts, and that seconds and
 * milliseconds joined into one time run on evenly while the clock advances.
 */
#include "runtime/times/times.h"

#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"

#include <gtest/gtest.h>

namespace {

TEST(TimeRecord, ShowsTheLocalTimeOfThen) {
    // Covers half hours in both directions, the step back over 1970, a leap day, and a sum that no
    // longer fits 32 bits.
    const struct {
        std::uint32_t seconds;
        int offset;
        const char *shown; // weekday, date, day of the year, time
    } cases[] = {
        {0, 0, "Thu 1970-01-01 001 00:00:00"},
        {0, 19800, "Thu 1970-01-01 001 05:30:00"},
        {0, -12600, "Wed 1969-12-31 365 20:30:00"},
        {951'782'400, 0, "Tue 2000-02-29 060 00:00:00"},
        {4'294'967'295, 50400, "Sun 2106-02-07 038 20:28:15"},
    };
    for (const auto &each : cases) {
        // The zone starts with its bits all set, so old offset bits that survived would show.
        time_record record{.user = 5, .zone = 0xFFFF};
        time_record_set(&record, each.seconds, each.offset);
        EXPECT_EQ(record.zone & 0xFF80, 0xFE00) << "only the two flags are cleared";
        std::tm local{};
        time_record_to_tm(&local, &record);
        char text[64];
        std::strftime(text, sizeof text, "%a %Y-%m-%d %j %H:%M:%S", &local);
        EXPECT_STREQ(text, each.shown);
    }
}

TEST(Time, OffsetsAreHoursAndMinutes) {
    EXPECT_EQ(utc_offset_text(19'800), "+0530");
    EXPECT_EQ(utc_offset_text(-12'600), "-0330");
}

TEST(Time, NeverJumpsWithinASecond) {
    timer_init();
    kernel::advance(777);
    timer_set_wall_seconds(1'000'000);
    std::uint64_t before = 0;
    for (int i = 0; i < 250; ++i) {
        std::uint32_t seconds = 0;
        std::uint32_t milliseconds = 0;
        time_ms(&seconds, &milliseconds);
        const std::uint64_t now = std::uint64_t{seconds} * 1000 + milliseconds % 1000;
        EXPECT_TRUE(i == 0 || now == before + 10) << before << ", then " << now;
        before = now;
        kernel::advance(10);
    }
    // The last of 250 readings comes 249 steps of 10 ms after the setting, so 2490 ms; the 500
    // allow for seconds that begin with the count's thousands.
    EXPECT_NEAR(static_cast<double>(before), 1'000'002'490.0, 500);
    timer_set_wall_seconds(0);
}

} // namespace

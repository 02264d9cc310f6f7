#include "cameras/sunrise/sunrise.h"

#include <gtest/gtest.h>

namespace {

constexpr std::int64_t at(int days_since_1970) {
    return std::int64_t{days_since_1970} * 86400 + 43200;
}
constexpr int june_2024 = 19895;     // the 21st
constexpr int december_2024 = 20078; // the 21st

// Almanac times; the formulas are good to a few minutes.
TEST(Sunrise, AgreesWithTheAlmanac) {
    const struct {
        const char *where;
        sun_place place;
        int day;
        double zone;
        int rise, set;
    } cases[] = {
        {"Manchester", {}, june_2024, 1, 4 * 60 + 40, 21 * 60 + 41},
        {"Manchester", {}, december_2024, 0, 8 * 60 + 22, 15 * 60 + 51},
        {"Delhi", {77.2, 28.6}, june_2024, 5.5, 5 * 60 + 24, 19 * 60 + 22},
        {"Sydney", {151.2, -33.9}, december_2024, 11, 5 * 60 + 41, 20 * 60 + 5},
        {"earlier and later", {-2.2, 53.5, -30, 15}, december_2024, 0, 7 * 60 + 52, 16 * 60 + 6},
    };
    for (const auto &each : cases) {
        const sun_times times =
            sunrise_compute(each.place, at(each.day), static_cast<int>(each.zone * 3600));
        EXPECT_NEAR(times.rise, each.rise, 6) << each.where;
        EXPECT_NEAR(times.set, each.set, 6) << each.where;
        EXPECT_TRUE(times.is_day(12 * 60));
        EXPECT_FALSE(times.is_day(0));
        EXPECT_TRUE(times.is_day(times.rise));
        EXPECT_FALSE(times.is_day(times.set));
    }
}

TEST(Sunrise, ThePolarSunStaysUpOrAway) {
    const sun_place tromso = {19, 69.6};
    EXPECT_TRUE(sunrise_compute(tromso, at(june_2024), 7200).is_day(0));
    EXPECT_FALSE(sunrise_compute(tromso, at(december_2024), 3600).is_day(12 * 60));
    // In another zone's time the sun sets after midnight.
    const sun_times far = sunrise_compute({}, at(june_2024), 9 * 3600);
    EXPECT_GT(far.rise, far.set);
    EXPECT_TRUE(far.is_day(0));
    EXPECT_FALSE(far.is_day(far.set + 60));
}

} // namespace

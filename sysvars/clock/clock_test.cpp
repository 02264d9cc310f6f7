#include "sysvars/clock/clock.h"

#include "board/rtc/rtc.h"
#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

#include <ctime>

#include <gtest/gtest.h>

namespace {

std::uint32_t chip_seconds = 1'700'000'000;

const rtc_ops test_chip{
    .init = [] { return 0; },
    .set =
        [](int year, int month, int day, int hour, int minute, int second) {
            std::tm time{};
            time.tm_year = year - 1900;
            time.tm_mon = month - 1;
            time.tm_mday = day;
            time.tm_hour = hour;
            time.tm_min = minute;
            time.tm_sec = second;
            chip_seconds = static_cast<std::uint32_t>(timegm(&time));
        },
    .get = [](int *, int *, int *, int *, int *, int *) {},
    .seconds = [](std::uint32_t *) { return chip_seconds; },
};

TEST(Clock, FollowsTheRealTimeClock) {
    rtc_install_ops(&test_chip);
    timer_init();
    clock_start();
    EXPECT_EQ(timer_wall_seconds(), 1'700'000'000U);
    kernel::advance(10'500);
    EXPECT_EQ(timer_wall_seconds(), 1'700'000'010U);
    EXPECT_EQ(safe_config.run_secs, 10U);

    chip_seconds += 3600; // the host slept for an hour
    kernel::advance(60'000);
    EXPECT_NEAR(timer_wall_seconds(), chip_seconds, 60);

    clock_set(1'800'000'000);
    EXPECT_EQ(chip_seconds, 1'800'000'000U);
    EXPECT_EQ(timer_wall_seconds(), 1'800'000'000U);
}

} // namespace

#include "sysvars/clock/clock.h"

#include "board/i2c/i2c.h"
#include "board/rtc/rtc.h"
#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"
#include "tests/support/clock.h"
#include "tests/support/home.h"

#include <ctime>

#include <gtest/gtest.h>

namespace {

std::uint32_t chip_seconds = 1'700'000'000;
std::uint32_t chip_ms = 0;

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
    .seconds =
        [](std::uint32_t *ms) {
            if (ms != nullptr) *ms = chip_ms;
            return chip_seconds;
        },
};

TEST(Clock, CountsTheSecondsOfAllRuns) {
    test_clock::install();
    boot_word_write(BOOT_WORD_TOTAL_SECS, 1000);
    timer_init();
    clock_start();
    kernel::advance(130'500);
    EXPECT_EQ(safe_config.total_secs, kernel::first_ms() / 1000 + 1130);
    EXPECT_GE(boot_word_read(BOOT_WORD_TOTAL_SECS), 1120U); // for the next run
    clock_clear_running_time();
    kernel::advance(70'000);
    EXPECT_EQ(safe_config.total_secs, 70U);
    EXPECT_LE(boot_word_read(BOOT_WORD_TOTAL_SECS), 70U);
}

TEST(Clock, FollowsTheRealTimeClock) {
    rtc_install_ops(&test_chip);
    timer_init();
    clock_start();
    EXPECT_EQ(timer_wall_seconds(), 1'700'000'000U);
    kernel::advance(10'500);
    EXPECT_EQ(timer_wall_seconds(), 1'700'000'010U);

    chip_seconds += 3600; // the host slept for an hour
    kernel::advance(60'000);
    EXPECT_NEAR(timer_wall_seconds(), chip_seconds, 60);

    clock_set(1'800'000'000);
    EXPECT_EQ(chip_seconds, 1'800'000'000U);
    EXPECT_EQ(timer_wall_seconds(), 1'800'000'000U);
}

// As a time server tells it.
TEST(Clock, IsRightToHalfASecondAfterItWasMoved) {
    rtc_install_ops(&test_chip);
    chip_ms = 900;
    clock_set(1'800'000'000);
    clock_move(5.4);
    EXPECT_EQ(chip_seconds, 1'800'000'006U);
    clock_move(-7.3);
    EXPECT_EQ(timer_wall_seconds(), 1'800'000'000U);
    chip_ms = 0;
}

// Which may be the one that is wrong.
TEST(Clock, FollowsAnotherUnitWithCare) {
    constexpr std::uint32_t now = 1'800'000'000;
    constexpr int month = 30 * 86'400;
    test_clock::install();
    test_clock::seconds = now;
    const auto after = [](double ahead) {
        timer_set_wall_seconds(now);
        clock_follow_unit(ahead);
        return static_cast<int>(timer_wall_seconds() - now);
    };
    clock_set(now); // no source has
    clock_guess(now);
    EXPECT_FALSE(clock_is_set());
    EXPECT_EQ(after(month), month);
    EXPECT_TRUE(clock_is_set());
    EXPECT_EQ(after(month), 0);
    EXPECT_EQ(after(-50), -50);

    clock_note_source();
    EXPECT_EQ(after(-50), 0);
}

TEST(Clock, RunsWithoutARealTimeClock) {
    static constexpr rtc_ops dead{.init = [] { return -1; },
                                  .set = test_chip.set,
                                  .get = test_chip.get,
                                  .seconds = [](std::uint32_t *) { return 0U; }};
    rtc_install_ops(&dead);
    clock_start();
    static int calls = 0;
    timer_add_second_callback([](std::uint32_t, void *) { ++calls; }, nullptr, 0, "test");
    kernel::advance(120'000);
    EXPECT_GE(calls, 119);
    EXPECT_EQ(timer_wall_seconds(), rtc_earliest + 120);
    clock_set(1'800'000'000);
    EXPECT_EQ(timer_wall_seconds(), 1'800'000'000U);
}

TEST(Clock, FollowsTheZoneOfTheHostUntilAnotherIsChosen) {
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
    rtc_install_ops(&test_chip);
    clock_start();
    clock_zone_init();
    struct {
        std::uint32_t now;
        int offset;
        int daylight_saving;
    } const cases[] = {{1'700'000'000, 3600, 0}, {1'720'000'000, 7200, 3600}};
    for (const auto &each : cases) {
        clock_set(each.now);
        kernel::advance(1'100);
        EXPECT_EQ(sys_utc_offset(), each.offset);
        EXPECT_EQ(safe_config.current_dst, each.daylight_saving);
    }
    EXPECT_EQ(sys_set_zone(86'400, "nowhere"), -1);
    EXPECT_EQ(sys_set_zone(-18'000, "Lima"), 0);
    EXPECT_EQ(sys_utc_offset(), -18'000);
    EXPECT_EQ(safe_config.current_dst, 0);
    EXPECT_STREQ(sys_locale(), "Lima");
    EXPECT_EQ(set_sysvar_changed("time_zone", ""), 0);
    EXPECT_EQ(sys_utc_offset(), 7200);
}

// The host slept, or got its time only now: its clock chip knows, the kernel's clock doesn't.
TEST(Clock, LooksAtItsChip) {
    const test_home home;
    chip::power_on();
    i2c_setup(1);
    ASSERT_EQ(rtc_install_clock_chip(), 0);
    rtc_var_partition(BOOT_WORDS);
    clock_start();
    const std::uint32_t before = timer_wall_seconds();
    clock_guess(before);
    constexpr std::int64_t an_hour = 3'600'000;
    machine::battery_write(0, &an_hour, sizeof an_hour);
    kernel::advance(61'000);
    EXPECT_NEAR(timer_wall_seconds() - before, 3661, 2);
    EXPECT_TRUE(clock_is_set());

    // The power fails before the host has got its time; the next start has it.
    clock_guess(before + 10 * 365 * 86'400);
    clock_start();
    EXPECT_NEAR(timer_wall_seconds(), kernel::wall_ms() / 1000, 1);
    EXPECT_TRUE(clock_is_set());
}

} // namespace

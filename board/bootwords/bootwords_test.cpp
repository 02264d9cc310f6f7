#include "board/bootwords/bootwords.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "tests/support/clock.h"

#include <cstring>
#include <string>

#include <gtest/gtest.h>

namespace {

constexpr std::uint32_t hour = 3600;

class BootWords : public testing::Test {
  protected:
    void SetUp() override {
        test_clock::install();
        eeprom_cal.max_reboots = 0;
        ASSERT_EQ(check_reboot(), SAFE_MODE_INIT); // blank memory
        ASSERT_EQ(boot_word_read(0), 0U);
        ASSERT_EQ(check_reboot(), SAFE_MODE_NONE);
        boot_counter_take(BOOT_COUNTER_REBOOTS);
    }

    static int restart_after(std::uint32_t seconds) {
        test_clock::seconds += seconds;
        return check_reboot();
    }
};

TEST_F(BootWords, TooManyQuickRestartsOnce) {
    const struct {
        std::uint8_t limit;
        int restarts;
    } cases[] = {{0, 15}, {3, 3}, {1, 1}};
    for (const auto &each : cases) {
        eeprom_cal.max_reboots = each.limit;
        for (int restart = 1; restart < each.restarts; ++restart)
            ASSERT_EQ(restart_after(hour), SAFE_MODE_NONE) << restart;
        EXPECT_EQ(restart_after(hour), SAFE_MODE_REBOOTS);
        EXPECT_EQ(boot_word_read(BOOT_WORD_BOOT_COUNT), 0U);
    }
}

TEST_F(BootWords, AQuietHourForgetsTheRestarts) {
    for (int restart = 0; restart < 10; ++restart) restart_after(1);
    EXPECT_EQ(boot_word_read(BOOT_WORD_BOOT_COUNT), 10U);
    EXPECT_EQ(restart_after(hour + 1), SAFE_MODE_NONE);
    EXPECT_EQ(boot_word_read(BOOT_WORD_BOOT_COUNT), 0U);
    test_clock::seconds -= 2 * hour; // a clock that went backwards is no quiet hour
    restart_after(0);
    EXPECT_EQ(boot_word_read(BOOT_WORD_BOOT_COUNT), 1U);
}

TEST_F(BootWords, ANewUnitHasNotStartedBefore) {
    boot_word_write(BOOT_WORD_LAST_BOOT_TIME, 0);
    test_clock::seconds = 2'300'000'000; // 2042
    EXPECT_EQ(check_reboot(), SAFE_MODE_NONE);
    EXPECT_EQ(boot_word_read(BOOT_WORD_BOOT_COUNT), 0U);
}

TEST_F(BootWords, AnOperatorForcesSafeModeOnce) {
    boot_force_safe_mode();
    EXPECT_EQ(restart_after(1), SAFE_MODE_USER);
    EXPECT_EQ(restart_after(1), SAFE_MODE_NONE);
}

TEST_F(BootWords, CountingCanBeSwitchedOff) {
    const std::uint32_t last = boot_word_read(BOOT_WORD_LAST_BOOT_TIME);
    boot_word_write(BOOT_WORD_GEN_FLAGS, 1);
    for (int restart = 0; restart < 20; ++restart) ASSERT_EQ(restart_after(1), SAFE_MODE_NONE);
    EXPECT_EQ(boot_word_read(BOOT_WORD_LAST_BOOT_TIME), last);
    EXPECT_EQ(boot_counter_take(BOOT_COUNTER_REBOOTS), 0);
}

TEST_F(BootWords, CountersShareAWordAndSaturate) {
    boot_counter_decrement(BOOT_COUNTER_EVENTS);
    for (int n = 0; n < 300; ++n) boot_counter_increment(BOOT_COUNTER_REBOOTS);
    boot_counter_increment(BOOT_COUNTER_EVENTS);
    EXPECT_EQ(boot_counter_take(BOOT_COUNTER_REBOOTS), 255);
    EXPECT_EQ(boot_counter_take(BOOT_COUNTER_REBOOTS), 0);
    EXPECT_EQ(boot_counter_take(BOOT_COUNTER_EVENTS), 1);
}

TEST_F(BootWords, TellsTheLastHaltAndAssertion) {
    std::uint32_t reason = 9;
    std::uint32_t time = 9;
    rtc_nv_get_halt_info(&reason, &time);
    EXPECT_EQ(reason, 0U);
    EXPECT_EQ(time, test_clock::seconds);
    boot_store_halt(201, 77);
    rtc_nv_get_halt_info(&reason, &time);
    EXPECT_EQ(reason, 201U);
    EXPECT_EQ(time, 77U);

    char file[17];
    int line = 0;
    boot_store_assertion("a_long_file_name.cpp", 12);
    boot_read_assertion(file, &line);
    EXPECT_EQ(std::string(file), "a_long_file_name");
    boot_store_assertion("short.cpp", 12);
    boot_read_assertion(file, &line);
    EXPECT_EQ(std::string(file), "short.cpp");
    EXPECT_EQ(line, 12);
}

} // namespace

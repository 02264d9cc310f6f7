#include "sysvars/pending/pending.h"

#include "board/eeprom/internal.h"
#include "runtime/servant/servant.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"
#include "tests/support/clock.h"
#include "tests/support/home.h"

#include <cstring>

#include <gtest/gtest.h>

namespace {

class Pending : public testing::Test {
  protected:
    void SetUp() override {
        static const bool has_begun = [] {
            test_clock::install();
            pending_init();
            return true;
        }();
        ASSERT_TRUE(has_begun);
        timer_set_wall_seconds(test_clock::seconds);
        eeprom_forget();
        eeprom_default_boot(&eeprom_boot);
        eeprom_default_cal(&eeprom_cal);
        eeprom_boot_pending = eeprom_boot;
        eeprom_cal_pending = eeprom_cal;
    }

    static std::string stored_site() {
        eeprom_boot_data boot;
        return eeprom_load() < 0 || eeprom_read_boot(&boot) < 0 ? "none" : boot.site_name;
    }

    void open_with_flash_of(const std::string &size) {
        std::ofstream(home.path() + "/machine.ini")
            << "[flash]\ncalibration = " << size << "\ncalibration2 = " << size << "\n";
        ASSERT_TRUE(home.reopen());
    }

    test_home home;
};

TEST_F(Pending, AChangeHoldsAndIsStoredAfterASecond) {
    pending_set_unit_name("my unit_1");
    pending_set_text(&eeprom_boot_data::arc_id, "A text that is much longer than its field");
    EXPECT_TRUE(pending_exists());
    EXPECT_STREQ(eeprom_boot.site_name, "");
    kernel::advance(1100);
    EXPECT_FALSE(pending_exists());
    EXPECT_FALSE(pending_save());
    EXPECT_STREQ(sys_unit_name(), "my-unit-1");
    EXPECT_STREQ(eeprom_boot.arc_id, "A text that is much longer than");
    EXPECT_EQ(stored_site(), "my-unit-1");
}

TEST_F(Pending, WhatFlashRefusesIsTriedAgain) {
    open_with_flash_of("8K"); // too small
    pending_set_unit_name("Depot");
    pending_change_cal([](eeprom_cal_data &cal) { cal.cameras = 2; });
    EXPECT_TRUE(pending_save());
    kernel::settle();
    EXPECT_TRUE(pending_exists());
    open_with_flash_of("16K");
    kernel::advance(61'000);
    EXPECT_FALSE(pending_exists());
    EXPECT_EQ(stored_site(), "Depot");
    EXPECT_EQ(eeprom_cal.calibrations, 1);
    EXPECT_STREQ(eeprom_cal.first_calibration, "14112023");
}

TEST_F(Pending, AnOrderlyEndSavesTheRestAndForgetsQuickRestarts) {
    pending_set_unit_name("Last");
    boot_word_write(BOOT_WORD_BOOT_COUNT, 7);
    shutdown_hooks_run(0);
    EXPECT_EQ(stored_site(), "Last");
    EXPECT_EQ(boot_word_read(BOOT_WORD_BOOT_COUNT), 0U);
    boot_force_safe_mode();
    const std::uint32_t asked = boot_word_read(BOOT_WORD_BOOT_COUNT);
    shutdown_hooks_run(0);
    EXPECT_EQ(boot_word_read(BOOT_WORD_BOOT_COUNT), asked);
}

} // namespace

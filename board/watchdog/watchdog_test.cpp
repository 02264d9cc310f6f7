#include "board/watchdog/watchdog.h"

#include "board/bootwords/bootwords.h"
#include "board/i2c/i2c.h"
#include "board/rtc/rtc.h"
#include "platform/chip/map.h"
#include "platform/chip/watchdog.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/timers/timers.h"
#include "tests/support/home.h"

#include <gtest/gtest.h>

namespace {

int bites = 0;
int restarts = 0;
bool has_bitten = true; // the last time the unit ran

TEST(Watchdog, RestartsWithAReasonWhenThreadsNoLongerRun) {
    const test_home home;
    chip::power_on();
    static chip::watchdog hardware(
        {[] { ++bites; }, [] { return has_bitten; }, [](bool yes) { has_bitten = yes; }});
    chip::attach_device(chip::watchdog_base, 0x10, hardware);
    i2c_setup(1);
    ASSERT_EQ(rtc_install_clock_chip(), 0);
    rtc_var_partition(BOOT_WORDS);
    os_set_board_restart(nullptr, [] {
        ++restarts;
        kernel::thread_exit();
    });

    timer_init();
    timer_set_wall_seconds(1'700'000'000);
    wdog_start();
    std::uint32_t reason = 0;
    std::uint32_t time = 0;
    rtc_nv_get_halt_info(&reason, &time);
    EXPECT_EQ(reason, 201U);
    EXPECT_FALSE(has_bitten);

    // Ten minutes, with the count topped up every second and the hardware fed.
    kernel::advance(600'000);
    EXPECT_EQ(bites + restarts, 0);

    // The clock runs on, the once-a-second thread doesn't.
    kernel::semaphore release{0};
    static kernel::semaphore *gate;
    gate = &release;
    timer_add_second_callback([](std::uint32_t, void *) { gate->wait(); }, nullptr, 0, "stuck");
    kernel::advance(1000);
    wdog_set_countdown_15000();
    kernel::advance(14'000);
    EXPECT_EQ(boot_word_read(BOOT_WORD_SHUTDOWN_CODE), 201U);
    boot_word_write(BOOT_WORD_SHUTDOWN_CODE, 0);
    kernel::advance(1001);
    EXPECT_EQ(boot_word_read(BOOT_WORD_SHUTDOWN_CODE), 201U);
    EXPECT_EQ(restarts, 0); // the word has a second to reach the clock chip
    kernel::advance(1000);
    EXPECT_EQ(restarts, 1);
}

} // namespace

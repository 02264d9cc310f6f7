/*
 * Runs the clock and its stored words on a simulated board whose time moves by kernel::advance. To
 * see what outlasts a restart, tests reopen their home and install the driver again, which makes
 * it read the chip afresh. The last test installs operations of its own over a plain array, to
 * check how the words are laid out without the chip.
 */
#include "board/rtc/rtc.h"

#include "board/i2c/i2c.h"
#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"
#include "runtime/threads/errors.h"
#include "tests/support/home.h"

#include <array>
#include <csignal>

#include <gtest/gtest.h>
#include <sys/wait.h>

namespace {

using moment = std::array<int, 6>;

moment now() {
    moment read{};
    rtc_get_date_time(&read[0], &read[1], &read[2], &read[3], &read[4], &read[5]);
    return read;
}

// The board's clock chip on a machine of its own, as after power-on.
class Rtc : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        // The machine needs power before the bus is set up, and the bus must be ready before SetUp
        // installs the clock.
        chip::power_on();
        i2c_setup(1);
    }
    // Installing also forgets the words set aside, so each test that uses them calls
    // rtc_var_partition itself.
    void SetUp() override { ASSERT_EQ(rtc_install_clock_chip(), 0); }
    test_home home_;
};

TEST_F(Rtc, KeepsTheTimeItWasSetTo) {
    rtc_set_date_time(2031, 2, 28, 23, 59, 58);
    // Setting the time began a second, so 1999 ms end at 23:59:59.999. One more millisecond turns
    // the day, and with it the month, since 2031 is no leap year.
    kernel::advance(1999);
    EXPECT_EQ(now(), (moment{2031, 2, 28, 23, 59, 59}));
    kernel::advance(1);
    EXPECT_EQ(now(), (moment{2031, 3, 1, 0, 0, 0}));
    rtc_set_time(12, 30, 15);
    EXPECT_EQ(now(), (moment{2031, 3, 1, 12, 30, 15}));
    // The fields of the time are -1 here and stay as they were, as the date did above.
    rtc_set_date(1999, 12, 31);
    EXPECT_EQ(now(), (moment{1999, 12, 31, 12, 30, 15}));

    // The time was set on a whole second and setting the date kept its milliseconds, so exactly
    // 250 are due.
    kernel::advance(250);
    std::uint32_t ms = 0;
    EXPECT_EQ(rtc_read_secs_ms(&ms), 946643415u);
    EXPECT_EQ(ms, 250u);

    ASSERT_TRUE(home_.reopen());
    ASSERT_EQ(rtc_install_clock_chip(), 0);
    EXPECT_EQ(now(), (moment{1999, 12, 31, 12, 30, 15}));
}

TEST_F(Rtc, AnIllegalDateBeginsAgain) {
    rtc_set_date_time(2031, 2, 28, 23, 59, 58);
    constexpr std::int64_t far_away = 1LL << 50;
    // Changes the battery-backed contents behind the driver's back, so that the chip tells a date
    // the driver refuses.
    machine::battery_write(0, &far_away, sizeof far_away);
    EXPECT_EQ(now(), (moment{1980, 1, 1, 0, 0, 0}));
    // The new beginning was written to the chip too: a fresh start finds 1980 and not the illegal
    // date.
    ASSERT_EQ(rtc_install_clock_chip(), 0);
    EXPECT_EQ(rtc_read_secs_ms(nullptr), rtc_earliest);
}

TEST_F(Rtc, WordsAreStoredTheMomentTheyAreWritten) {
    ASSERT_EQ(rtc_var_partition(48), 0);
    std::uint32_t word = 0;
    EXPECT_EQ(rtc_var_read(45, &word), 0);
    EXPECT_EQ(word, 0x12345678u); // as delivered
    // SIGKILL lets no exit handler or destructor run, so only what the writes themselves stored
    // can survive. The child's words don't reach the parent's memory; the parent has to read them
    // from the reopened home.
    const pid_t child = fork();
    if (child == 0) {
        rtc_var_write(0, 11);
        rtc_var_write(47, 0xcafef00d);
        raise(SIGKILL);
    }
    waitpid(child, nullptr, 0);
    ASSERT_TRUE(home_.reopen());
    ASSERT_EQ(rtc_install_clock_chip(), 0);
    ASSERT_EQ(rtc_var_partition(48), 0);
    EXPECT_EQ(rtc_var_read(0, &word), 0);
    EXPECT_EQ(word, 11u);
    EXPECT_EQ(rtc_var_read(47, &word), 0);
    EXPECT_EQ(word, 0xcafef00d);
    EXPECT_EQ(rtc_var_read(48, &word), OS_EINVAL);
    // The old value doesn't stay behind: a read clears the word before it checks the number.
    EXPECT_EQ(word, 0u);
    EXPECT_EQ(rtc_var_write(48, 1), OS_EINVAL);
}

// As an assertion does it in the middle of something.
TEST_F(Rtc, WordsCanBeWrittenWhereNobodyMayWait) {
    ASSERT_EQ(i2c_start_queue(1), 0);
    ASSERT_EQ(rtc_var_partition(48), 0);
    {
        // With interrupts masked, and again in the deferred routine below, the driver may not wait
        // and starts the transfer with i2c_put_nowait.
        kernel::interrupt_mask masked;
        EXPECT_EQ(rtc_var_write(7, 77), 0);
    }
    kernel::deferred_routine routine{[](std::uint32_t, void *) { rtc_var_write(8, 88); }};
    kernel::deferred_post(routine);
    // Lets the routine and the transfers finish; otherwise the chip could be read before the words
    // have reached it.
    kernel::settle();
    ASSERT_EQ(rtc_install_clock_chip(), 0); // reads the chip again
    ASSERT_EQ(rtc_var_partition(48), 0);
    std::uint32_t word = 0;
    rtc_var_read(7, &word);
    EXPECT_EQ(word, 77u);
    rtc_var_read(8, &word);
    EXPECT_EQ(word, 88u);
}

TEST_F(Rtc, AClockWithLittleMemoryHasFewerWords) {
    // Static, because the operations are plain function pointers and their lambdas can't capture.
    static std::array<std::uint32_t, 32> memory{};
    static constexpr rtc_ops ops = {
        .init = [] { return 0; },
        .memory_size = sizeof memory,
        .reserve =
            [](std::uint32_t offset, std::uint32_t length) {
                // 128 bytes hold 32 words, so asking for 64 must reserve the whole memory from
                // offset 0.
                return offset == 0 && length == sizeof memory ? 0 : -1;
            },
        .set = [](int, int, int, int, int, int) {},
        .get = [](int *, int *, int *, int *, int *, int *) {},
        .write_memory =
            [](std::uint32_t offset, const void *data, std::uint32_t) {
                memory.at(offset / 4) = *static_cast<const std::uint32_t *>(data);
                return 0;
            },
    };
    EXPECT_EQ(rtc_install_ops(nullptr), OS_EINVAL);
    ASSERT_EQ(rtc_install_ops(&ops), 0);
    EXPECT_EQ(rtc_var_write(31, 5), OS_EINVAL); // nothing set aside yet
    EXPECT_EQ(rtc_var_partition(64), 0);
    EXPECT_EQ(rtc_var_write(31, 5), 0);
    EXPECT_EQ(memory[31], 5u);
    // Word 31, at offset 124, is the last; 32 is refused before the driver is called.
    EXPECT_EQ(rtc_var_write(32, 5), OS_EINVAL);
}

} // namespace

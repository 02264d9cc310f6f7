/*
 * Takes one watchdog through being off, fed, starved and restarted on purpose by advancing the
 * kernel's time, with counters in place of the reset line.
 */
#include "platform/chip/watchdog.h"

#include <gtest/gtest.h>

namespace {

int resets = 0;
bool bitten = false;

// Gives the key each time, because a single write uses it up.
void write(chip::watchdog &dog, std::uint32_t offset, std::uint32_t value) {
    dog.write(0, 0xaacc, 2);
    dog.write(offset, value, 4);
}

} // namespace

TEST(Watchdog, BitesOnlyWhenItIsNotFed) {
    static chip::watchdog dog(
        {[] { ++resets; }, [] { return bitten; }, [](bool yes) { bitten = yes; }});
    constexpr std::uint32_t four_seconds = 48 * 4000;
    dog.write(8, 48, 4); // without the key
    write(dog, 8, four_seconds);
    kernel::advance(10'000); // off
    write(dog, 4, 14);
    // 25 seconds in all, but never more than 2.5 between two feeds.
    for (int n = 0; n < 10; ++n) {
        kernel::advance(2500);
        write(dog, 8, four_seconds);
    }
    EXPECT_EQ(resets, 0);
    write(dog, 4, 4);
    kernel::advance(10'000);
    EXPECT_EQ(resets, 0);
    write(dog, 4, 14);
    kernel::advance(3000);
    EXPECT_EQ(resets, 0);
    // 4.5 seconds since the switching on, past the 4 that were loaded.
    kernel::advance(1500);
    EXPECT_EQ(resets, 1);
    EXPECT_EQ(dog.read(12, 4), 1U);
    write(dog, 12, 0);

    write(dog, 8, 0); // how the unit restarts itself
    write(dog, 4, 14);
    kernel::advance(1);
    EXPECT_EQ(resets, 2);
    EXPECT_EQ(dog.read(12, 4), 0U);
    write(dog, 4, 4);
}

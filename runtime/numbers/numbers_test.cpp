#include "runtime/numbers/numbers.h"

#include <vector>

#include <gtest/gtest.h>

namespace {

TEST(Numbers, BitsAndSets) {
    EXPECT_EQ(bit_lowest_set(0x26), 1);
    EXPECT_EQ(bit_lowest_set(0), -1);
    EXPECT_EQ(bit_lowest_clear(0xFFFFFFFF), -1);
    EXPECT_EQ(bit_highest_set(0x80000000), 31);
    EXPECT_EQ(bit_highest_set(0), -1);
    mask64 set = 0;
    mask64_set_bit(set, 63);
    mask64_set_bit(set, 64);
    EXPECT_EQ(set, mask64_from_hex("8000000000000000F"));
    EXPECT_EQ(set, mask64_from_hex("0x8000000000000000"));
    EXPECT_FALSE(mask64_test_bit(set, 64));
}

TEST(Numbers, ClocksOfATime) {
    EXPECT_EQ(usec_to_clocks(4.7, 48'000'000), 225U);
    EXPECT_EQ(usec_to_clocks(-1, 1'000'000), 0U);
    EXPECT_EQ(usec_to_clocks(1e9, 48'000'000), 0xFFFF'FFFFU);
}

TEST(Numbers, Checksums) {
    EXPECT_EQ(crc32_buf("123456789", 9), 0xCBF43926U);
    EXPECT_EQ(crc32_buf(nullptr, 0), 0U);
    EXPECT_EQ(checksum16_bytes("\xFF\xFF\x02", 3), 0x200);
}

TEST(Numbers, Random15GivesEveryValueOnce) {
    std::vector<int> seen(0x8000);
    std::vector<int> first;
    for (int i = 0; i < 0x8000; ++i) {
        const int value = random15();
        if (i < 4) first.push_back(value);
        ++seen.at(static_cast<std::size_t>(value));
    }
    EXPECT_EQ(first, (std::vector{0x0FED, 0x1FDB, 0x3FB7, 0x7F6F}));
    EXPECT_EQ(seen, std::vector<int>(0x8000, 1));
    random32_seed(0);
    EXPECT_EQ(random32(), 0x0FEDAAA8U);
    EXPECT_EQ(random32(), 0x1FDB5551U);
}

TEST(Numbers, MovingAverage) {
    stat_window window(3);
    EXPECT_EQ(window.mean(), 0);
    for (const int value : {100, 1, 2, 4}) window.add(value);
    EXPECT_EQ(window.mean(), 2);
    window.add(9);
    EXPECT_EQ(window.mean(), 5);
}

} // namespace

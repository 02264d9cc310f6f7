#include "board/auxflash/auxflash.h"

#include "platform/machine/machine.h"
#include "tests/support/home.h"

#include <gtest/gtest.h>

namespace {

using value = std::vector<std::uint8_t>;

TEST(AuxFlash, TheLatestWholeValueCounts) {
    const test_home home("[flash]\naux = 40\n");
    EXPECT_EQ(aux_read(), value());
    for (std::uint8_t i = 1; i < 20; ++i) {
        ASSERT_TRUE(aux_write(value(i, i))) << int{i};
        EXPECT_EQ(aux_read(), value(i, i)) << int{i};
    }
    EXPECT_FALSE(aux_write(value(37, 1)));
    EXPECT_EQ(aux_read(), value(19, 19));
    ASSERT_TRUE(aux_erase());
    ASSERT_TRUE(aux_write(value{1, 2, 3, 4}));
    ASSERT_TRUE(aux_write(value{5}));
    // A power cut in the middle of the last entry's header.
    ASSERT_EQ(machine::flash_write("aux", 9, "\xff", 1), 1);
    EXPECT_EQ(aux_read(), (value{1, 2, 3, 4}));
}

} // namespace

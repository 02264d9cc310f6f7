#include "store/writeonce/writeonce.h"

#include "board/bootwords/bootwords.h"
#include "fs/testing/cut_disk.h"
#include "store/record/record.h"
#include "store/services/services.h"
#include "store/testing/recording.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/clock.h"

#include <gtest/gtest.h>

namespace {

using namespace testing_store;

std::string inputs; // of the zones, in the order of their changes

std::uint32_t next = 0;

// A picture a second until the recording pauses, as the record task does it.
int fill(fs_write_control *wc) {
    int written = 0;
    for (; !record_is_paused() && written < 1000; ++written) {
        EXPECT_EQ(fs_write_pic(wc, make_picture(next, start + next)), FS_WRITTEN);
        ++next;
        kernel::advance(1000);
    }
    return written;
}

TEST(WriteOnce, AFullStoreIsKeptUntilItIsReleased) {
    test_clock::install();
    testing_fat::cut_disk disk(8 << 20);
    ASSERT_TRUE(start_new_store());
    store_calls.set_zone_input = [](int input, bool on) {
        inputs += (on ? '+' : '-') + std::to_string(input);
    };
    wonce_vars_create();
    set_sysvar("wo_mode", "3");
    set_sysvar("wo_warning_percent", "40"); // two of five partitions

    // It was full and paused when the power failed.
    boot_word_write(BOOT_WORD_RECORD_FLAGS, 1);
    boot_word_write(BOOT_WORD_34, 1);
    wonce_init();
    EXPECT_TRUE(record_is_paused()) << "before anything is recorded";
    fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    kernel::advance(5000);
    EXPECT_TRUE(record_is_paused());
    EXPECT_EQ(inputs, "+1");

    set_sysvar("wo_reset", "1");
    kernel::settle();
    EXPECT_FALSE(record_is_paused());
    const int written = fill(wc);
    EXPECT_GE(written, 3 * 51) << "of five partitions with 51 pictures";
    EXPECT_EQ(inputs, "+1-1+0-0+1");
    EXPECT_EQ(read_all(), numbers(0, written - 1));

    set_sysvar("wo_mode", "0");
    kernel::settle();
    EXPECT_FALSE(record_is_paused());
    EXPECT_EQ(inputs, "+1-1+0-0+1-1");
    fs_close_write(wc);
    fs_umount("/HDD0");
}

} // namespace

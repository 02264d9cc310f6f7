/*
 * Runs the write-once task against a small store on a disk in memory and compares what can be read
 * back with the numbers of the pictures that were written. The fixture records a picture a second
 * on a simulated clock and collects the changes of the zone inputs as text. Settings and task are
 * set up in the first test only, and the later ones rely on it having run.
 */
#include "store/writeonce/writeonce.h"

#include "board/bootwords/bootwords.h"
#include "fs/testing/cut_disk.h"
#include "store/protect/protect.h"
#include "store/record/record.h"
#include "store/services/services.h"
#include "store/testing/recording.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/clock.h"
#include "tests/support/in_task.h"

#include <algorithm>

#include <gtest/gtest.h>

namespace {

using namespace testing_store;

// "+0" means that the input for low space went on, "-1" that the one for a full store went off.
std::string inputs; // of the zones, in the order of their changes

class WriteOnce : public testing::Test {
  protected:
    void SetUp() override {
        test_clock::install();
        ASSERT_TRUE(start_new_store());
        store_calls.set_zone_input = [](int input, bool on) {
            inputs += (on ? '+' : '-') + std::to_string(input);
        };
    }
    void TearDown() override {
        // The writer is closed while its drive is still there.
        fs_close_write(wc_);
        fs_umount("/HDD0");
    }
    void open() { wc_ = fs_open_write(true, REC_DOMAIN_PRIMARY); }

    // A picture a second, as the record task does it, until the recording pauses or so many are
    // written.
    int fill(int most = 1000) {
        int written = 0;
        for (; !record_is_paused() && written < most; ++written) {
            EXPECT_EQ(fs_write_pic(wc_, make_picture(next_++, timer_wall_seconds())), FS_WRITTEN);
            // This second also gives the task time to pause the recording.
            kernel::advance(1000);
        }
        return written;
    }

    // Room for the five partitions of 1 MiB and the files beside them.
    testing_fat::cut_disk disk_{8 << 20};
    fs_write_control *wc_ = nullptr;
    std::uint32_t next_ = 0;
};

TEST_F(WriteOnce, AFullStoreIsKeptUntilItIsReleased) {
    wonce_vars_create();
    set_sysvar("wo_mode", "3");
    set_sysvar("wo_warning_percent", "40"); // two of five partitions

    // It was full and paused when the power failed.
    open();
    // A run that has begun no partition yet, so writing goes on until each is used and the next
    // picture is refused.
    fs_set_write_once(start, 0);
    in_task([&] {
        while (fs_write_pic(wc_, make_picture(next_, start)) == FS_WRITTEN) ++next_;
    });
    const int before = static_cast<int>(next_);
    // Only the flag for full is set and the one for recording isn't, which means paused.
    boot_word_write(BOOT_WORD_RECORD_FLAGS, 1);
    // There is a run, but its first partition isn't known.
    boot_word_write(BOOT_WORD_RUN_START, 1);
    wonce_init();
    EXPECT_TRUE(record_is_paused()) << "before anything is recorded";
    kernel::advance(5000);
    EXPECT_TRUE(record_is_paused());
    // The task has raised the input again after the restart, and judging the full store changed
    // nothing.
    EXPECT_EQ(inputs, "+1");

    set_sysvar("wo_reset", "1");
    kernel::advance(10'000);
    EXPECT_FALSE(record_is_paused());
    const int written = fill();
    EXPECT_GE(written, 3 * 51) << "of five partitions with 51 pictures";
    // The reset takes the full input back, then the warning comes, and the full store replaces it.
    EXPECT_EQ(inputs, "+1-1+0-0+1");
    const std::vector<int> found = read_all();
    // With 255 pictures from before and 200 new ones the last is number 454. What is found must
    // end there and have no gap.
    const int last = before + written - 1;
    EXPECT_EQ(found, numbers(last + 1 - static_cast<int>(found.size()), last));

    set_sysvar("wo_mode", "0");
    kernel::settle();
    EXPECT_FALSE(record_is_paused());
    // Switching the mode off ends the run, and its input goes with it.
    EXPECT_EQ(inputs, "+1-1+0-0+1-1");
}

// As a form with all settings does it.
TEST_F(WriteOnce, GoesRoundAfterAResetWithoutTheMode) {
    open();
    set_sysvar("wo_mode", "0");
    set_sysvar("wo_reset", "0");
    kernel::settle();
    // 408 pictures don't fit into a store for 255, so the oldest must have been overwritten.
    EXPECT_EQ(fill(8 * 51), 8 * 51) << "of five partitions with 51 pictures";
}

// "wo_mode" 1 goes on over the oldest, 3 pauses.
TEST_F(WriteOnce, GoesOnByItselfWhenADriveBringsRoom) {
    open();
    for (const std::string mode : {"3", "1"}) {
        SCOPED_TRACE(mode);
        set_sysvar("wo_mode", mode.c_str());
        set_sysvar("wo_reset", "1");
        kernel::settle();
        inputs.clear();
        // More than the store holds: mode 3 stops before that, mode 1 goes on over the oldest.
        fill(6 * 51);
        EXPECT_EQ(inputs, "+0-0+1");

        fs_umount("/HDD0");
        // A full store is looked at every two seconds, so the task surely notices that the drive
        // is gone.
        kernel::advance(10'000);
        ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
        kernel::advance(10'000);
        EXPECT_EQ(inputs, "+0-0+1") << "the full one came back";
        EXPECT_EQ(record_is_paused(), mode == "3");

        fs_umount("/HDD0");
        kernel::advance(10'000);
        // Formatting makes the same disk pass for an empty one of another unit.
        ASSERT_TRUE(mount_new_drive());
        kernel::advance(10'000);
        EXPECT_EQ(inputs, "+0-0+1-1") << "an empty one came";
        EXPECT_FALSE(record_is_paused());
        const int first = static_cast<int>(next_);
        // No more than five partitions hold, so that even mode 1 has no need to overwrite
        // anything.
        const int written = fill(5 * 51);
        EXPECT_GE(written, 3 * 51);
        EXPECT_EQ(read_all(), numbers(first, first + written - 1));
    }
}

struct happening {
    const char *what;
    void (*let_happen)();
    // How many pictures are missing at the beginning of the run.
    int erased; // pictures
};
TEST_F(WriteOnce, KeepsAllOfItsRunWhateverHappens) {
    constexpr happening cases[]{
        {"nothing", [] {}, 0},
        {"the clock is set back", [] { set_clock(timer_wall_seconds() - 250); }, 0},
        {"the clock is set far back", [] { set_clock(start - 1'000'000); }, 0},
        {"an age limit erases its first partition",
         [] {
             // The 120 pictures of the run began about 120 seconds ago, so the list from 121
             // seconds back starts with its first partition.
             const auto all = fs_list_partitions(timer_wall_seconds() - 121, ~0U, 1);
             ASSERT_EQ(fs_erase_partition(all.at(0).id, true), FS_ERASED);
         },
         51},
    };
    open();
    set_sysvar("wo_mode", "3");
    for (const happening &each : cases) {
        SCOPED_TRACE(each.what);
        // The run shall begin with a partition that holds none of the earlier pictures.
        fs_move_to_next_write_partition(wc_);
        set_sysvar("wo_reset", "1");
        kernel::advance(2000);
        const int first = static_cast<int>(next_);
        fill(120);
        each.let_happen();
        fill();
        std::vector<int> found = read_all();
        // A clock that was set back changes the order in which pictures are read, but not which
        // ones are there.
        std::ranges::sort(found);
        std::erase_if(found, [&](int number) { return number < first; });
        EXPECT_EQ(found, numbers(first + each.erased, static_cast<int>(next_) - 1));
        EXPECT_GE(found.size(), 3U * 51);
    }
}

TEST_F(WriteOnce, KeepsItsRunWhenPicturesComeFasterThanThePause) {
    open();
    set_sysvar("wo_mode", "3");
    set_sysvar("wo_reset", "1");
    kernel::settle();
    // All in one go and without the clock moving on, so the task can't pause in time: the store
    // itself must refuse to overwrite the run.
    in_task([&] {
        while (fs_write_pic(wc_, make_picture(next_, start)) == FS_WRITTEN) ++next_;
    });
    kernel::advance(10'000);
    // Five partitions with 51 pictures, numbers 0 to 254, and none of them lost.
    EXPECT_EQ(read_all(), numbers(0, 5 * 51 - 1));
    EXPECT_TRUE(record_is_paused());
}

} // namespace

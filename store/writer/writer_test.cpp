/*
 * Records numbered pictures on a test disk and reads them back, to check what survives when
 * partitions are overwritten, the clock jumps, or a drive is pulled, slow or refusing. The fixture
 * holds one write control and the number of the next picture, which is also its second after
 * `start`, so number, time stamp and clock go forward together. Calls that may wait long run in a
 * task while the test moves the clock. The derived fixture adds a larger disk to the same domain,
 * and its tests ask which realm is in use.
 */
#include "store/writer/writer.h"

#include "board/hwconfig/hwconfig.h"
#include "capture/pretrig/pretrig.h"
#include "fs/testing/cut_disk.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "store/partition/partition.h"
#include "store/protect/protect.h"
#include "store/realms/settings.h"
#include "store/services/services.h"
#include "store/testing/recording.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/in_task.h"

#include <gtest/gtest.h>

namespace {

using namespace testing_store;

class Writer : public testing::Test {
  protected:
    void SetUp() override {
        // Set before the store starts, or claims made while it starts would be missing from the
        // balance that TearDown checks.
        store_calls.drive_access = [](const char *, bool in_use) { claims += in_use ? 1 : -1; };
        ASSERT_TRUE(start_new_store());
        open();
    }
    void TearDown() override {
        // The writer is closed before its drive is unmounted, and only after both is the count of
        // claims final.
        close();
        fs_umount("/HDD0");
        EXPECT_EQ(claims, 0) << "the drive never sleeps again";
    }
    static void mount() { ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0); }

    void open() { wc_ = fs_open_write(true, REC_DOMAIN_PRIMARY); }
    // Leaves wc_ null, so a test may close early: TearDown then closes once more, with nullptr.
    void close() { fs_close_write(std::exchange(wc_, nullptr)); }

    // So many pictures, one a second.
    void write_pictures(int count) {
        // The stamp is start + next_ and the clock moves a second with each picture, so both stay
        // in step until a test sets the clock. Tests that write by hand must bring next_ forward
        // themselves.
        for (; count > 0; --count) {
            EXPECT_EQ(fs_write_pic(wc_, make_picture(next_, start + next_)), FS_WRITTEN);
            ++next_;
            kernel::advance(1000);
        }
    }
    // So many pictures of the usual size fill a partition. In a new store number n stands in
    // partition n / 51, counted from 0: 60 is in partition 1, with 51 to 101.
    static int per_partition() { return 51; }

    // The hook in SetUp captures nothing, so it can reach only a static member.
    static inline std::atomic<int> claims{0};
    testing_fat::cut_disk disk_{8 << 20};
    fs_write_control *wc_ = nullptr;
    std::uint32_t next_ = 0;
};

TEST_F(Writer, GoesRoundAndKeepsWhatIsProtected) {
    write_pictures(20);
    EXPECT_EQ(read_all(), numbers(0, 19));
    write_pictures(180);
    EXPECT_EQ(read_all(), numbers(0, 199));
    // Two pictures are named, but their whole partition is kept, 51 to 101.
    ASSERT_EQ(fs_protect(start + 60, start + 61, fs_protect_for_ever), 0);
    write_pictures(200);
    const std::vector<int> found = read_all();
    EXPECT_EQ(found.front(), per_partition());
    // Index 51 is the first behind the protected partition. The disk has five partitions and one
    // is kept, so the last four begun remain: 400 pictures reach into the eighth, and 4 * 51 = 204
    // begins the fifth.
    EXPECT_EQ(found[static_cast<std::size_t>(per_partition())], 204);
    EXPECT_EQ(found.back(), 399);
}

// As in a store that has no other one.
TEST_F(Writer, GoesRoundInOnePartitionWhenAllOthersAreProtected) {
    write_pictures(4 * per_partition() + 10);
    // Four of five partitions are to be protected, so the limit is lifted. store_set outlives the
    // test, hence the 25 at the end.
    store_set.max_prot_part_percent = 100;
    EXPECT_EQ(fs_protect(start, start + 4 * 51 - 1, fs_protect_for_ever), 0);
    // Only the fifth partition is free, so 214 to 413 all go through it, over and over, while 0 to
    // 203 stay.
    write_pictures(200);
    const std::vector<int> found = read_all();
    EXPECT_EQ(std::vector(found.begin(), found.begin() + 204), numbers(0, 203));
    EXPECT_EQ(found.back(), 413);
    store_set.max_prot_part_percent = 25;
}

// Small pictures fill a partition to its last bytes.
TEST_F(Writer, DescribesAllCamerasInAFullPartition) {
    // hw_config is shared with the other tests, so the old count is kept and put back.
    const int cameras = std::exchange(hw_config.cameras, 32);
    // One picture short of full: the small ones take up the space that a usual one would leave
    // unused.
    write_pictures(per_partition() - 1);
    // next_ isn't raised here, so all of these bear the same number and time.
    for (int i = 0; i < 100; ++i)
        EXPECT_EQ(fs_write_pic(wc_, make_picture(next_, start + next_, 1, 300)), FS_WRITTEN);
    kernel::settle();
    int status = 0;
    const auto first =
        partition_file::open("/hdd0/video/DIR00000/VID00000.PAR", posix::RDONLY, &status);
    ASSERT_NE(first, nullptr);
    EXPECT_GT(partition_read_block(*first, PAR_XML).size(), 10'240U);
    hw_config.cameras = cameras;
}

TEST_F(Writer, GoesOnInTheSamePartition) {
    write_pictures(20);
    close();
    EXPECT_EQ(read_all(), numbers(0, 19));
    open();
    write_pictures(20);
    EXPECT_EQ(read_all(), numbers(0, 39));
    // A writer that began a new partition when opened again would make this 2.
    EXPECT_EQ(fs_list_partitions(1, ~0U, 10).size(), 1U);
}

TEST_F(Writer, PicturesFromBeforeAnAlarmDontWait) {
    write_pictures(3);
    disk_.record();
    std::vector<std::uint8_t> picture = make_picture(next_, start + next_);
    constexpr std::size_t second_byte_of_flags = 41;
    for (const bool is_last : {false, true}) {
        // The flag lies above the low byte, so it is shifted down by 8 to fit the single byte at
        // 41. Without it nothing may have reached the disk after settling; with it the disk must
        // have been written.
        if (is_last) picture[second_byte_of_flags] |= pretrig_last >> 8;
        EXPECT_EQ(fs_write_pic(wc_, picture), FS_WRITTEN);
        kernel::settle();
        EXPECT_EQ(disk_.written() != 0, is_last);
    }
}

TEST_F(Writer, RecordsOnWhenACardIsPulledAndPutBack) {
    write_pictures(20);
    fs_umount("/HDD0");
    set_clock(timer_wall_seconds() - 10); // which may be put right meanwhile
    int result = 0;                       // the first one waits a while for another partition
    // The call waits, and only this test moves the clock, so it must run in a task. Six seconds
    // are enough for it to give up.
    in_task([&] { result = fs_write_pic(wc_, make_picture(99, start + 20)); });
    kernel::advance(6000);
    EXPECT_EQ(result, FS_WRITE_FAILED);
    mount();
    kernel::advance(2000);
    write_pictures(20);
    // Picture 99 was refused, so it must not turn up between the others.
    EXPECT_EQ(read_all(), numbers(0, 39));
}

// What waited for the card doesn't stand in one partition with what is recorded since: replay would
// look for that behind its beginning.
TEST_F(Writer, BeginsAnewAlsoWhereTheClockWasSetBackWhileACardWasOut) {
    std::size_t partitions = 1;
    for (const bool one_waits : {false, true}) {
        write_pictures(20);
        fs_umount("/HDD0");
        const std::uint32_t before = timer_wall_seconds();
        int result = FS_WRITE_FAILED;
        const auto write = [&] { result = fs_write_pic(wc_, make_picture(next_++, before)); };
        // The picture bears the time from before the clock was set back. In the second pass its
        // call already waits when the card returns; in the first it is made only after the mount.
        if (one_waits) in_task(write);
        set_clock(before - 50);
        mount();
        kernel::advance(2000);
        if (!one_waits) write();
        EXPECT_EQ(result, FS_WRITTEN);
        for (int i = 0; i < 5; ++i) {
            EXPECT_EQ(fs_write_pic(wc_, make_picture(next_++, timer_wall_seconds())), FS_WRITTEN);
            kernel::advance(1000);
        }
        // Each pass adds two partitions, which gives 3 and then 5; the expected count is raised
        // within the comparison.
        EXPECT_EQ(fs_list_partitions(1, ~0U, 10).size(), partitions += 2) << one_waits;
        // Puts the clock in step with next_ again, as write_pictures needs it in the next pass.
        set_clock(start + next_);
    }
}

TEST_F(Writer, OverwritesTheOldestAfterTheClockWasSetBack) {
    write_pictures(230); // every partition holds something
    set_clock(start - 86'400);
    for (std::uint32_t number = 1000; number < 1150; ++number) {
        EXPECT_EQ(fs_write_pic(wc_, make_picture(number, start - 86'400 + number)), FS_WRITTEN);
        kernel::advance(1000);
    }
    const std::vector<int> found = read_all();
    // Earlier times are read first, so the new pictures lead. They fill 51 + 51 + 48, three
    // partitions; a writer that chose the lowest times to overwrite would have destroyed its own
    // new ones.
    EXPECT_EQ(std::vector<int>(found.begin(), found.begin() + 150), numbers(1000, 1149));
    EXPECT_EQ(found.back(), 229);
}

// New recordings bear the times of old ones, also behind a restart.
TEST_F(Writer, KnowsOldFromNewWhenTheirTimesAreTheSame) {
    write_pictures(230);
    set_clock(start + 10);
    for (std::uint32_t number = 1000; number < 1150; ++number) {
        // The restart comes 45 pictures into a partition of 51, so the writer must also find its
        // way back into a partition that is begun.
        if (number == 1045) {
            close();
            fs_umount("/HDD0");
            mount();
            kernel::settle();
            open();
        }
        EXPECT_EQ(fs_write_pic(wc_, make_picture(number, timer_wall_seconds())), FS_WRITTEN);
        kernel::advance(1000);
    }
    std::vector<int> found = read_all();
    // Stamps of old and new pictures overlap, so the order in which they are read says nothing
    // here; only the set counts.
    std::ranges::sort(found);
    // The 150 new ones take three partitions, so the oldest 3 * 51 = 153 pictures are gone, 0 to
    // 152.
    std::vector<int> expected = numbers(153, 229);
    std::ranges::copy(numbers(1000, 1149), std::back_inserter(expected));
    EXPECT_EQ(found, expected);
}

// A card at its end refuses whatever is written, and still has what was recorded.
TEST_F(Writer, KeepsItsVideoWhileTheDriveRefusesWrites) {
    write_pictures(230);
    log_init("/tool/nil");
    log_enable_output(1);
    log_reader *const errors = logger_attach(LOG_ERROR);
    // 0 lets no further write through, and -1 below takes the limit away.
    disk_.writes_left = 0;
    in_task([&] {
        for (std::uint32_t number = 0; number < 300; ++number) {
            fs_write_pic(wc_, make_picture(number, start + next_ + number));
            OS_SLEEP(100);
        }
    });
    // 300 pictures with a sleep of a second each need 300 seconds; the rest is for calls that
    // wait.
    kernel::advance(400'000);
    EXPECT_TRUE(fs_find_partitions(REC_DOMAIN_PRIMARY, start + 230, ~0U).empty());
    store_vars_create();
    EXPECT_GT(std::stoi(ssi_var_text("realm_errors[0]")), 2);
    std::string told(4096, '\0');
    told.resize(static_cast<std::size_t>(logger_try_read(errors, told.data(), told.size())));
    logger_detach(errors);
    const std::size_t warning = told.find("Drive refuses recordings, /hdd0/video");
    EXPECT_NE(warning, told.npos) << "an operator must hear of it";
    EXPECT_EQ(warning, told.rfind("Drive refuses")) << "once";
    close();
    std::vector<int> found = read_all();
    ASSERT_GE(found.size(), 230U);
    // Refused pictures may still be read behind the old ones, so only the first 230 are compared.
    found.resize(230);
    EXPECT_EQ(found, numbers(0, 229));
    disk_.writes_left = -1;
    // The task has used the numbers 230 to 529, so the next picture is 530.
    next_ += 300;
    open();
    write_pictures(20);
    EXPECT_EQ(read_all().back(), static_cast<int>(next_) - 1);
}

TEST_F(Writer, RecordsOnWhenPartitionsCouldNotBeOpenedForAWhile) {
    write_pictures(20);
    ASSERT_EQ(posix::rename("/hdd0/video/DIR00000", "/hdd0/video/AWAY"), 0);
    in_task([&] {
        // There is no sleep between the pictures: time passes only where a call itself waits.
        for (std::uint32_t number = 20; number < 300; ++number)
            fs_write_pic(wc_, make_picture(number, start + number));
    });
    kernel::advance(60'000);
    ASSERT_EQ(posix::rename("/hdd0/video/AWAY", "/hdd0/video/DIR00000"), 0);
    kernel::advance(5000);
    next_ = 300;
    // 60 pictures are more than the 51 of a partition, so a change to another one must work again
    // too.
    write_pictures(60);
    EXPECT_EQ(read_all().back(), 359);
}

// Two seconds of an alarm, say. An archive takes only what is closed. Who watches goes on with what
// was recorded since.
TEST_F(Writer, StoresLaterWhatADriveRefusesForAWhile) {
    write_pictures(20);
    disk_.writes_left = 0;
    // write_pictures expects FS_WRITTEN, so these four must be accepted although the disk takes
    // nothing.
    write_pictures(4);
    disk_.writes_left = -1;
    write_pictures(10);
    EXPECT_EQ(read_all().back(), 33);
    write_pictures(50);
    EXPECT_EQ(read_all(), numbers(0, 83));
    // 84 pictures go past the first 51, so the first partition has been left and must count as
    // closed, in spite of the refused writes.
    EXPECT_FALSE(fs_is_being_written({0, 0}));
}

// Realm 0 is disk_ and realm 1 is other_, both in the primary domain, so the writer may change
// between them.
class WriterOnTwoDisks : public Writer {
  protected:
    void SetUp() override {
        Writer::SetUp();
        ASSERT_EQ(fs_format("DC1", "FAT", "") + fs_mount("DC1", "/HDD1", "FAT"), 0);
        ASSERT_TRUE(fs_add_realm("/hdd1/video", REC_DOMAIN_PRIMARY));
        kernel::settle();
        // Until the new realm's partitions are counted in the domain, the writer would have
        // nowhere else to go.
        ASSERT_GT(fs_domain_partitions(REC_DOMAIN_PRIMARY), static_cast<unsigned>(partitions));
    }
    void TearDown() override {
        // The writer may be on the second disk, so it is closed before that realm and drive go.
        // Writer::TearDown closes again, with nullptr.
        close();
        fs_update_realm("/hdd1/video", true);
        fs_umount("/HDD1");
        Writer::TearDown();
    }

    // A picture a second, and how many of them were written in time.
    int record_for(int seconds) {
        // Static, since on a slow disk the task may still run when this function has returned.
        static std::atomic<int> written;
        written = 0;
        in_task([=, this] {
            for (int i = 0; i < seconds; ++i) {
                const record picture = make_picture(next_, timer_wall_seconds());
                written += fs_write_pic(wc_, picture) == FS_WRITTEN ? 1 : 0;
                ++next_;
                OS_SLEEP(100);
            }
        });
        // Ten seconds of grace; a picture written later than that isn't in the result.
        kernel::advance((seconds + 10) * 1000);
        return written;
    }
    int disk_in_use() { return fs_write_partition(wc_).realm; }

    testing_fat::cut_disk other_{128 << 20, "DC1"};
};

// Each of its commands takes 30 seconds, and fails in the end or not.
TEST_F(WriterOnTwoDisks, GoesOnElsewhereWhileOneTakesTooLong) {
    write_pictures(20);
    for (const bool fails : {false, true}) {
        const int slow = disk_in_use();
        testing_fat::cut_disk &dying = slow == 0 ? disk_ : other_;
        dying.command_ms = 30'000;
        if (fails) dying.writes_left = 0;
        // A single command takes longer than these 15 seconds, so all can be in time only if the
        // writer leaves the disk.
        EXPECT_EQ(record_for(15), 15);
        EXPECT_NE(disk_in_use(), slow);
        EXPECT_EQ(record_for(300), 300);
        dying.command_ms = 0;
        dying.writes_left = -1;
        // Long enough for the commands still under way to end before anything is read.
        kernel::advance(700'000);
        // What a failing disk had accepted may be lost, so only the slow one must give back every
        // picture.
        if (fails) continue;
        EXPECT_EQ(read_all(), numbers(0, static_cast<int>(next_) - 1));
    }
    // Also when it begins while a partition is left.
    (disk_in_use() == 0 ? disk_ : other_).command_ms = 30'000;
    static std::atomic<bool> has_moved;
    in_task([&] {
        fs_move_to_next_write_partition(wc_);
        has_moved = true;
    });
    // Less than one command of 30 seconds, so the move can't have waited for the old disk.
    kernel::advance(10'000);
    EXPECT_TRUE(has_moved) << "nothing is recorded meanwhile";
    kernel::advance(400'000);
}

// The disk answers after more than five seconds, just when another one is looked for.
TEST_F(WriterOnTwoDisks, StaysOnOneThatAnswersInTime) {
    write_pictures(20);
    const int before = disk_in_use();
    const auto write = [this] { fs_write_pic(wc_, make_picture(next_++, timer_wall_seconds())); };
    // The writer meets a command of 5500 ms. Later ones take no time, and 1000 + 4450 = 5450 ms
    // bring the test just short of the answer.
    disk_.command_ms = 5500;
    write();
    kernel::advance(1000);
    disk_.command_ms = 0;
    kernel::advance(4450);
    {
        // While this is held, the search for another disk can't go on; the 600 ms let the answer
        // come first.
        const store_state keeps_it_from_looking;
        in_task(write);
        kernel::advance(600);
    }
    EXPECT_EQ(record_for(5), 5);
    EXPECT_EQ(disk_in_use(), before);
}

TEST_F(WriterOnTwoDisks, GoesOnElsewhereWhileASlowOneIsUnmounted) {
    write_pictures(20);
    ASSERT_EQ(disk_in_use(), 0);
    disk_.command_ms = 30'000;
    // Gives the unmount something slow to wait for, so that it is still under way while pictures
    // are recorded.
    in_task(
        [] { testing_fat::write_file("/hdd0/other", "text"); }); // who closes files waits for it
    in_task([] { fs_umount("/HDD0"); });
    EXPECT_GE(record_for(15), 14) << "one waits for the next partition";
    disk_.command_ms = 0;
    kernel::advance(100'000);
}

// A network drops for some seconds: what the small disk records then and later isn't overwritten as
// long as the large one has room.
TEST_F(WriterOnTwoDisks, KeepsWhatWasRecordedSinceOneWasSlow) {
    // Five partitions fill the small disk, and the last ten pictures go to the large one.
    write_pictures(5 * per_partition() + 10);
    ASSERT_EQ(disk_in_use(), 1);
    const int before = static_cast<int>(next_);
    other_.command_ms = 10'000;
    record_for(10);
    ASSERT_EQ(disk_in_use(), 0);
    other_.command_ms = 0;
    // With the ten before, 410 pictures: more than the small disk's 5 * 51 = 255, so the writer
    // must return to the large one to keep them all.
    record_for(400);
    std::vector<int> found = read_all();
    // Older pictures may have been overwritten on the small disk, so only those from 265 on are
    // compared.
    std::erase_if(found, [=](int each) { return each < before; });
    EXPECT_EQ(found, numbers(before, static_cast<int>(next_) - 1));
}

TEST_F(Writer, RefusesWhatNoPartitionHolds) {
    write_pictures(5);
    // Neither a picture too large for a partition nor a record that isn't a picture may harm what
    // is there: 0 to 4 must still be readable.
    EXPECT_EQ(fs_write_pic(wc_, make_picture(5, start + 5, 1, 1 << 20)), FS_WRITE_FAILED);
    EXPECT_EQ(fs_write_pic(wc_, record(1000)), FS_WRITE_FAILED);
    EXPECT_EQ(read_all(), numbers(0, 4));
}

} // namespace

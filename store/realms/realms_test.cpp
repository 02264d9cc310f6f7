/*
 * Runs the store against simulated disks and checks which pictures can be read after the disk was
 * changed, damaged or cut off. The fixture records a card, unmounts it and mounts it under another
 * name; a test then alters files there, and insert() brings the card back and starts the store on
 * it. The settings, the callbacks and the realm slots are shared by the whole process, so tests
 * put back what they change. Times and picture numbers run together: picture n is taken at start +
 * n, which is how the expected lists are derived.
 */
#include "store/realms/realms.h"

#include "fs/testing/cut_disk.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "store/partition/partition.h"
#include "store/protect/protect.h"
#include "store/realms/config.h"
#include "store/realms/settings.h"
#include "store/realms/state.h"
#include "store/services/services.h"
#include "store/testing/recording.h"

#include <gtest/gtest.h>

namespace {

using namespace testing_store;

// A card with 120 pictures in three partitions, changed while it is out of the unit.
class Realms : public testing::Test {
  protected:
    // Of the 120 pictures, partition 0 holds 0 to 50, partition 1 holds 51 to 101 and partition 2
    // the last 18. The tests below count on these borders.
    void SetUp() override {
        set_clock(start);
        testing_fat::register_fat();
        ASSERT_EQ(fs_format("DC0", "FAT", ""), 0);
        insert();
        fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
        for (std::uint32_t number = 0; number < 120; ++number)
            ASSERT_EQ(fs_write_pic(wc, make_picture(number, start + number)), FS_WRITTEN);
        fs_close_write(wc);
        fs_umount("/HDD0");
        ASSERT_EQ(fs_mount("DC0", "/HDD1", "FAT"), 0); // in another computer
    }
    // The unmount comes first because both names stand for the same disk, DC0.
    void insert() {
        fs_umount("/HDD1");
        ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
        ASSERT_TRUE(start_store());
    }
    void TearDown() override { fs_umount("/HDD0"); }

    testing_fat::cut_disk disk_{8 << 20};
};

TEST_F(Realms, LivesWithoutItsControlFile) {
    // Static because the callback stays installed after this test and must not write to a string
    // that has gone; it also lets the lambda do without a capture.
    static std::string event;
    store_calls.post_event = [](const std::string &text, int) { event = text; };
    store_set.auto_rebuild_video = 1;
    ASSERT_EQ(fs_unlink("/hdd1/video/vidctrl.dat"), 0);
    insert();
    EXPECT_EQ(read_all(), numbers(0, 119));
    EXPECT_EQ(event, "Rebuild realm 0 (/hdd0/video)");
    store_set.auto_rebuild_video = 0;
}

TEST_F(Realms, WaitsForADriveThatFailsForAMoment) {
    ASSERT_EQ(fs_unlink("/hdd1/video/vidctrl.dat"), 0);
    fs_umount("/HDD1");
    // Each turn lets the drive fail one read later, so the failure strikes at a different step of
    // the start each time. The loop ends at the first failed turn to keep the output short.
    for (int reads = 0; reads < 60 && !HasFailure(); ++reads) {
        SCOPED_TRACE(reads);
        disk_.attempt([&] {
            ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
            // Set after the mount, so it is the store's start that fails and not the mounting.
            disk_.reads_left = reads;
            kernel::settle();
            disk_.reads_left = -1;
            // Reads work again from here on; the clock is moved far enough for the store to try
            // once more, and then nothing may be missing.
            kernel::advance(61'000);
            EXPECT_EQ(read_all(), numbers(0, 119));
            fs_umount("/HDD0");
        });
    }
    // The last turn unmounted the drive, while TearDown expects it to be mounted.
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
}

// Recording goes on in the latest partition, and another power cut costs nothing, although its
// first picture was younger than the next one.
TEST_F(Realms, GoesOnWithoutItsControlFile) {
    insert();
    fs_write_control *wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    // Moves on to partition 3, so that the two pictures below lie in a partition of their own.
    ASSERT_EQ(fs_move_to_next_write_partition(wc), 0);
    ASSERT_EQ(fs_write_pic(wc, make_picture(121, start + 121)), FS_WRITTEN);
    // Written after picture 121 although it is older, so the partition's first record doesn't have
    // its earliest time.
    ASSERT_EQ(fs_write_pic(wc, make_picture(120, start + 120)), FS_WRITTEN);
    fs_close_write(wc);
    fs_umount("/HDD0");
    ASSERT_EQ(fs_mount("DC0", "/HDD1", "FAT"), 0);
    ASSERT_EQ(fs_unlink("/hdd1/video/vidctrl.dat"), 0);
    set_clock(start + 122);
    insert();
    wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    ASSERT_EQ(fs_write_pic(wc, make_picture(122, start + 122)), FS_WRITTEN);
    // Still partition 3: the rebuilt store has found the latest partition and goes on in it
    // instead of beginning another.
    EXPECT_EQ(fs_write_partition(wc), (fs_partition_id{0, 3}));
    kernel::advance(1000);
    // From here the disk takes no writes, so closing can't store anything and picture 122 has to
    // be found from what was written before.
    disk_.writes_left = 0;
    fs_close_write(wc);
    fs_umount("/HDD0");
    disk_.writes_left = -1;
    insert();
    EXPECT_EQ(read_all(), numbers(0, 122));
}

// Also when it lacks its control file, and a power cut left a partition open.
TEST_F(Realms, WritesNothingIntoAReadOnlyRealm) {
    ASSERT_EQ(fs_unlink("/hdd1/video/vidctrl.dat"), 0);
    int status = 0;
    auto file = partition_file::open("/hdd1/video/DIR00000/VID00002.PAR", posix::RDWR, &status);
    std::array<std::uint8_t, par_sector> sector;
    ASSERT_EQ(file->read(0, sector), 0);
    par_header header = *par_header_load(sector);
    // Without an index section the partition looks as if it had never been closed, which would
    // normally call for a repair on the drive.
    header.sections[PAR_INDEX] = {};
    par_header_store(header, sector);
    ASSERT_EQ(file->write(0, sector), 0);
    // Closes the file before its drive is unmounted.
    file = nullptr;
    fs_umount("/HDD1");
    store_state()->realms[0].read_only = true;
    // Recording begins before the mount, so a write made while mounting or starting would be
    // counted in the check at the end as well.
    disk_.record();
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    kernel::settle();
    EXPECT_EQ(read_all(), numbers(0, 119));
    EXPECT_EQ(fs_protect(start, start + 200, fs_protect_for_ever), 0) << "nothing overwrites it";
    fs_umount("/HDD0");
    EXPECT_EQ(disk_.written(), 0U);
    store_state()->realms[0].read_only = false;
}

TEST_F(Realms, TakesAnOlderControlFile) {
    const std::string times = std::to_string(start) + " " + std::to_string(start + 50);
    // The first line announces five partitions of 1048576 bytes, and a line for each follows. Only
    // the first one has a recording, with 51 pictures from start to start + 50, so pictures 51 to
    // 119 must not appear although their files still exist.
    ASSERT_EQ(testing_fat::write_file("/hdd1/video/vidctrl.dat",
                                      "5 1048576 0 0 0\n" + times +
                                          " 2147483647 51 1\n0 0 0 0 0\n0 0 0 0 0\n0 0 0 0 0\n"
                                          "0 0 0 0 0\n"),
              0);
    insert();
    EXPECT_EQ(read_all(), numbers(0, 50));
    vid_index_entry entry;
    ASSERT_TRUE(fs_get_partition({0, 0}, &entry));
    EXPECT_EQ(entry.expiry_time, VID_PROTECTED_FOR_EVER);
    // The text has been replaced by records of 64 bytes: one for the header and five for the
    // partitions, 384 bytes together.
    EXPECT_EQ(testing_fat::read_file("/hdd0/video/vidctrl.dat").size(), 6U * 64);
}

// A damaged sector costs what lies in it: nothing in an index, the pictures there in a partition
// that a power cut left open.
TEST_F(Realms, FindsRecordsAroundDamage) {
    int status = 0;
    constexpr std::array<std::uint8_t, par_sector> nothing{};
    auto file = partition_file::open("/hdd1/video/DIR00000/VID00000.PAR", posix::RDWR, &status);
    std::array<std::uint8_t, par_sector> sector;
    ASSERT_EQ(file->read(0, sector), 0);
    // Clears the beginning of the index of partition 0 while its header still points there; its
    // pictures must all be found nevertheless.
    ASSERT_EQ(file->write(par_header_load(sector)->sections[PAR_INDEX].offset, nothing), 0);

    file = partition_file::open("/hdd1/video/DIR00000/VID00001.PAR", posix::RDWR, &status);
    ASSERT_EQ(file->read(0, sector), 0);
    par_header header = *par_header_load(sector);
    header.sections[PAR_INDEX] = {};
    par_header_store(header, sector);
    ASSERT_EQ(file->write(0, sector), 0);
    // Records are counted from 0, so this is where picture 51 + 10 = 61 begins. Rounded down to a
    // sector, the cleared part also takes the end of picture 60.
    const std::uint32_t tenth = 1024 + 10 * (20'000 + pic_header_size);
    ASSERT_EQ(file->write(tenth / par_sector * par_sector, nothing), 0);
    // A line with a start but no end and no count is what the control file holds for a partition
    // that is being written.
    ASSERT_EQ(control_file("/hdd1/video").write(1, {start + 51, 0, 0, 0, 0}), 0);
    file = nullptr;
    insert();
    std::vector<int> found = read_all();
    std::erase(found, -1); // the end of the one before lies in the same sector
    std::vector<int> expected = numbers(0, 119);
    // Takes out 60 and 61, the two pictures that the cleared sector touches. The damaged one may
    // show up as -1, which was removed above.
    expected.erase(expected.begin() + 60, expected.begin() + 62);
    EXPECT_EQ(found, expected);
}

// Older units wrote a partition's header once, before its first record.
TEST_F(Realms, RecoversWhatAnOlderUnitWasWriting) {
    {
        // The inner block closes the control file and the partition before insert() unmounts their
        // drive.
        control_file lines("/hdd1/video");
        ASSERT_EQ(lines.write(1, {start + 51, 0, 0, 0, 0}), 0);
        int status = 0;
        const auto file =
            partition_file::open("/hdd1/video/DIR00000/VID00001.PAR", posix::RDWR, &status);
        ASSERT_NE(file, nullptr);
        par_header header;
        // Only the data section is named, with the size it has before the first record, so the
        // header tells nothing about the pictures that follow.
        header.sections[PAR_DATA] = {par_data_offset, par_first_record};
        std::array<std::uint8_t, par_sector> sector;
        par_header_store(header, sector);
        ASSERT_EQ(file->write(0, sector), 0);
    }
    insert();
    std::vector<int> expected = numbers(0, 119);
    // Picture 101 is the last one in partition 1. Nothing after it proves that it was written to
    // its end, so it is given up.
    expected.erase(expected.begin() + 101); // the last one may not be whole
    EXPECT_EQ(read_all(), expected);
}

TEST(Configuration, TellsThatItNamesNoFolder) {
    testing_fat::cut_disk disk(8 << 20);
    ASSERT_TRUE(mount_new_drive());
    log_init("/tool/nil");
    log_enable_output(1);
    log_reader *const errors = logger_attach(LOG_ERROR);
    struct {
        const char *name, *text;
        bool is_told;
    } const cases[] = {
        {"/hdd0/vidcfg.ini", "[partition 0]\nfolder=/hdd0/video\n", true},
        {"/hdd0/vidcfg.ini", "[partition 0]\npath=/hdd0/video\n", false},
        {"/hdd0/drv_alloc_vidcfg.ini", "#No Allocated Devices\n", false}, // somebody freed them all
    };
    // The first file has a partition section without a `path` line and must log an error. The
    // second has one, and the third holds only a comment, so both have to stay silent.
    for (const auto &each : cases) {
        ASSERT_EQ(testing_fat::write_file(each.name, each.text), 0);
        bool is_known = false;
        parse_vidcfg(each.name, &is_known);
        kernel::settle();
        std::array<char, 200> told{};
        EXPECT_EQ(logger_try_read(errors, told.data(), told.size()) > 0, each.is_told) << each.text;
    }
    logger_detach(errors);
    fs_umount("/HDD0");
}

TEST(LargeDrive, KeepsAllItsPartitions) {
    // Chosen above 65535, so a partition number kept in 16 bits would show. The folder follows
    // from 64 files in each: 70000 / 64 is 1093.
    constexpr std::uint32_t last = 70'000;
    testing_fat::cut_disk disk(32 << 20);
    ASSERT_TRUE(start_new_store());
    build_tree("/hdd0/large/DIR01093");
    ASSERT_EQ(testing_fat::write_file("/hdd0/large/DIR01093/VID70000.PAR", "x"), 0);
    ASSERT_TRUE(fs_add_realm("/hdd0/large", REC_DOMAIN_SECONDARY));
    // The first turn checks the realm as it was just built, the second as it is read back after a
    // remount. One file of that number is enough for 70001 partitions, 0 to 70000.
    for (int restart = 0; restart < 2; ++restart) {
        EXPECT_EQ(fs_domain_partitions(REC_DOMAIN_SECONDARY), last + 1);
        fs_umount("/HDD0");
        ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
        kernel::settle();
    }
    fs_umount("/HDD0");
    // Frees the slot, since the realm would otherwise stay in the shared store for the tests that
    // follow.
    store_state()->realms[1] = {};
}

TEST(SmallDrive, TakesVideoOnItsLastQuarter) {
    testing_fat::cut_disk disk(64 << 20);
    ASSERT_TRUE(start_new_store());
    build_tree("/hdd0/small"); // somebody made the folder already
    ASSERT_TRUE(fs_add_realm("/hdd0/small", REC_DOMAIN_SECONDARY));
    kernel::settle();
    EXPECT_EQ(fs_domain_partitions(REC_DOMAIN_SECONDARY), 1U);
    // Takes the realm out of the shared store while its drive is still mounted.
    fs_update_realm("/hdd0/small", true);
    fs_umount("/HDD0");
}

} // namespace

/*
 * Runs the disk test on a memory file system with planted faults, as background tasks, and on a
 * fragmented FAT disk. The first test judges by the log, the others by open files and by the
 * contents of neighbouring files.
 */
#include "fs/disktest/disktest.h"

#include "fs/disktest/internal.h"
#include "fs/testing/cut_disk.h"
#include "fs/testing/fat_disk.h"
#include "fs/testing/memfs.h"
#include "runtime/logger/logger.h"

#include <string>

#include <gtest/gtest.h>

namespace {

std::string logged;

bool has(const char *text) {
    return logged.find(text) != std::string::npos;
}

TEST(DiskTest, FindsWhatADiskGetsWrong) {
    log_set_direct_output(
        [](const char *text, std::size_t length) { logged.append(text, length); });
    ASSERT_EQ(memfs::mount("/hdd0"), 0);

    int questions = 0;
    // One question opens the round and one precedes each of 5 blocks in 127 sizes, 636 in all. The
    // next one, before round 1, is answered with a halt.
    disk_test_run("/HDD0", [&questions] { return ++questions > 127 * 5 + 1; }); // a whole round
    EXPECT_TRUE(has("File /HDD0/testfile.dat, verify okay using block size 65024"));
    EXPECT_FALSE(has("loops 1"));

    logged.clear();
    // Byte 700 lies in the second block of 512, at 700 - 512 = 188 = 0xBC. That block starts with
    // word 128, so the byte belongs to word 128 + 47 = 175 = 0xAF.
    memfs::the_volume().bad_byte = 700;
    disk_test_run("/HDD0", [] { return false; });
    EXPECT_TRUE(
        has("verify error, file /HDD0/testfile.dat, offset 0xBC, expected 0xAF, actual 0xAE"));
    EXPECT_TRUE(has("total of 1 verify errors using block size 512"));

    logged.clear();
    // The other two serve positions 0 and 512, so the write at 1024 is the first to fail.
    memfs::the_volume().writes_left = 4; // two go to the check of alignments
    disk_test_run("/HDD0", [] { return false; });
    EXPECT_TRUE(has("write failed, file /HDD0/testfile.dat, position 1024"));
    log_set_direct_output(nullptr);
}

TEST(DiskTest, TestsDisksThatAreMountedUntilItIsHalted) {
    memfs::the_volume().bad_byte = memfs::the_volume().writes_left = -1;
    disk_test_start(1);
    fs_umount("/hdd0");
    ASSERT_EQ(memfs::mount("/hdd1"), 0);
    kernel::settle();
    disk_test_stop();
    // Carries the clock past the tasks' opening sleep, so that they can see the halt and end.
    kernel::advance(2'000);
    EXPECT_TRUE(kernel::settle());
    EXPECT_EQ(memfs::the_volume().open_files, 0);
}

TEST(DiskTest, LeavesOtherFilesAloneOnAFragmentedDisk) {
    testing_fat::register_fat();
    testing_fat::cut_disk disk(4 << 20);
    fs_umount("/hdd0");
    ASSERT_EQ(fs_format("DC0", "FAT", "") + fs_mount("DC0", "/HDD0", "FAT"), 0);
    const auto name = [](int number) { return "/hdd0/f" + std::to_string(number); };
    const auto text = [](int number) { return testing_fat::pattern(512, unsigned(number)); };
    constexpr int files = 100;
    for (int i = 0; i < files; ++i) ASSERT_EQ(testing_fat::write_file(name(i), text(i)), 0);
    std::uint64_t room = 0;
    ASSERT_EQ(fs_control("/hdd0", FS_VOL_FREE_BYTES, &room), 0);
    // Uses up the free space, so that deleting every second file leaves only scattered holes for
    // the test's files.
    ASSERT_EQ(testing_fat::write_file("/hdd0/rest", std::string(room, ' ')), 0);
    for (int i = 0; i < files; i += 2) ASSERT_EQ(fs_unlink(name(i).c_str()), 0);
    // Halted from the start, which skips the rounds but not the alignment checks, the part that
    // writes straight to the device.
    disk_test_run("/HDD0", [] { return true; });
    // Mounted anew, so that the files are read from the disk and not from what the file system may
    // have kept in memory.
    ASSERT_EQ(fs_umount("/HDD0") + fs_mount("DC0", "/HDD0", "FAT"), 0);
    for (int i = 1; i < files; i += 2) EXPECT_EQ(testing_fat::read_file(name(i)), text(i)) << i;
    fs_umount("/HDD0");
}

} // namespace

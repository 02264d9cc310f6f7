/*
 * Tests the control file on a FAT volume that is made afresh for each test. They compare the exact
 * bytes written, make a sector unreadable, and feed in files with various kinds of damage. What is
 * checked is mostly the split between single damaged lines, a doubtful file as a whole and one
 * that is unfinished.
 */
#include "store/control/control.h"

#include "fs/testing/cut_disk.h"
#include "fs/testing/fat_disk.h"

#include <algorithm>

#include <gtest/gtest.h>

namespace {

class Control : public testing::Test {
  protected:
    // The volume must be formatted before it can be mounted. It is mounted as "/HDD0" and used as
    // "/hdd0", so names must match in any case.
    void SetUp() override {
        testing_fat::register_fat();
        ASSERT_EQ(fs_format("DC0", "FAT", ""), 0);
        ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    }
    void TearDown() override { fs_umount("/HDD0"); }
    testing_fat::cut_disk disk_{1 << 20};
};

// Made apart from the one in control.cpp, so that a change of the line's width there fails here.
std::string padded(std::string text) {
    text.resize(63, ' ');
    return text + "\n";
}

TEST_F(Control, WritesLinesOf64Bytes) {
    ASSERT_EQ(control_build("/hdd0", {3, 10485760}, std::vector<vid_index_entry>(3)), 0);
    control_file file("/hdd0");
    // Partition 1 is the second one, so its line stands between two empty ones.
    EXPECT_EQ(file.write(1, {1000, 2000, 0, 50, 0x100000001}), 0);
    const std::string empty = padded("0, 0, 0, 0, 0000000000000000");
    EXPECT_EQ(testing_fat::read_file("/hdd0/vidctrl.dat"),
              padded("3, 10485760, 0, 0, 0, 210") + empty +
                  padded("1000, 2000, 0, 50, 0000000100000001") + empty);
    control_contents found;
    ASSERT_EQ(control_read("/hdd0", &found), 0);
    EXPECT_EQ(found.entries[1].cam_mask, 0x100000001U);
    EXPECT_EQ(found.entries[1].entries, 50U);
}

TEST_F(Control, LosesOneSectorWhenOneCannotBeRead) {
    ASSERT_EQ(control_build("/hdd0", {40, 10485760},
                            std::vector<vid_index_entry>(40, {1000, 2000, 0, 5, 1})),
              0);
    const int file = fs_open("/hdd0/vidctrl.dat", posix::RDONLY, 0);
    fs_file_location place;
    fs_fcntl(file, FS_FILE_LOCATION, reinterpret_cast<std::intptr_t>(&place));
    fs_close(file);
    // Finds where the file begins on the disk and makes just that sector unreadable.
    disk_.bad_sector = place.address / 512;
    control_contents found;
    ASSERT_EQ(control_read("/hdd0", &found), 0);
    EXPECT_TRUE(found.is_doubtful);
    ASSERT_EQ(found.entries.size(), 40U);
    // The lost sector held eight lines, the header and entries 0 to 6. Entry 7 is the first of the
    // next sector.
    EXPECT_EQ(std::ranges::count(found.is_damaged, true), 7);
    EXPECT_EQ(found.entries[7].entries, 5U);
}

TEST_F(Control, ReadsWhatOthersWrote) {
    struct sample {
        const char *what;
        std::string text;
        bool is_doubtful;
        std::vector<bool> damaged;
    };
    const std::string header = padded("2, 1048576, 0, 0, 0, 210");
    const std::string line = padded("1000, 2000, 0, 5, 000000000000000F");
    // A damaged line alone leaves the file certain, since the number of lines still fits the
    // header. It becomes doubtful when the count differs, the header can't be read or there are no
    // commas.
    const sample samples[]{
        {"fresh lines", header + padded("0, 0, 0, 0, 0") + line, false, {false, false}},
        {"old style", "2 1048576 0 0 0\n1000 2000 0 5 F\n0 0 0 0 0\n", true, {false, false}},
        {"a damaged line", header + line + padded("1000, x"), false, {false, true}},
        {"a missing line", header + line, true, {false}},
        {"a line that ends before it begins",
         header + line + padded("1000, 900, 0, 5, F"),
         false,
         {false, true}},
        {"a damaged header",
         padded("x, 1048576, 0, 0, 0, 210") + line + line,
         true,
         {false, false}},
        {"a count of 0 by damage", padded("0, 1048576, 0, 0, 0, 210") + line, true, {false}},
        {"nothing of it", "abc", true, {}},
    };
    for (const sample &each : samples) {
        SCOPED_TRACE(each.what);
        ASSERT_EQ(testing_fat::write_file("/hdd0/vidctrl.dat", each.text), 0);
        control_contents found;
        ASSERT_EQ(control_read("/hdd0", &found), 0);
        EXPECT_EQ(found.is_doubtful, each.is_doubtful);
        EXPECT_EQ(found.is_damaged, each.damaged);
        // Holds also for the count of 0 by damage, because an entry follows it.
        EXPECT_FALSE(found.is_unfinished());
    }
    // The same header with no line after it is what a stop during the making of the files leaves.
    ASSERT_EQ(testing_fat::write_file("/hdd0/vidctrl.dat", padded("0, 1048576, 0, 0, 0, 210")), 0);
    control_contents found;
    EXPECT_EQ(control_read("/hdd0", &found), 0);
    EXPECT_TRUE(found.is_unfinished());
    EXPECT_EQ(control_read("/hdd0/none", &found), -OS_ENOENT);
}

} // namespace

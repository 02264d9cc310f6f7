#include "fs/testing/cut_disk.h"
#include "fs/testing/fat_disk.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"

#include <gtest/gtest.h>

namespace {

TEST(BuildTree, MakesWhatIsMissing) {
    ASSERT_EQ(memfs::mount("/HDD0"), 0);
    EXPECT_EQ(build_tree("/HDD0/a/b"), 0);
    EXPECT_EQ(build_tree("/hdd0/a/b/"), 0);
    EXPECT_EQ(build_tree_for_file("HDD0:/a/c/d/file.txt"), 0);
    const auto &nodes = memfs::the_volume().nodes;
    EXPECT_EQ(nodes.size(), 4U);
    EXPECT_TRUE(nodes.contains("/a/c/d"));
    EXPECT_EQ(build_tree("/nowhere/a"), -1);
}

TEST(Text, IsStoredWholeOrNotAtAll) {
    testing_fat::register_fat();
    const testing_fat::cut_disk disk(4 << 20);
    ASSERT_EQ(fs_format("DC0", "FAT", ""), 0);
    ASSERT_EQ(fs_mount("DC0", "/HDD1", "FAT"), 0);
    EXPECT_EQ(fs_store_text("/hdd1/a.txt", "a longer text"), 0);
    EXPECT_EQ(fs_store_text("/hdd1/a.txt", "a text"), 0);
    EXPECT_EQ(fs_read_text("/hdd1/a.txt"), "a text");
    EXPECT_EQ(fs_store_text("/hdd1/c.txt", "\xEF\xBB\xBFtext"), 0);
    EXPECT_EQ(fs_read_text("/hdd1/c.txt"), "text") << "as an editor of a PC stores it";
    EXPECT_EQ(fs_store_text("/hdd1/b.txt", std::string(5 << 20, 'b')), -1);
    fs_umount("/HDD1");
}

TEST(Copy, ReplacesAFileOnlyWithAWholeOne) {
    testing_fat::register_fat();
    testing_fat::cut_disk disk(4 << 20);
    ASSERT_EQ(fs_format("DC0", "FAT", ""), 0);
    ASSERT_EQ(fs_mount("DC0", "/HDD1", "FAT"), 0);
    const std::string old(2 << 20, 'o');
    const std::string source(1 << 20, 's');
    ASSERT_EQ(fs_store_text("/hdd1/old", old), 0);
    ASSERT_EQ(fs_store_text("/hdd1/source", source), 0);
    fs_umount("/HDD1");
    ASSERT_EQ(fs_mount("DC0", "/HDD1", "FAT"), 0); // nothing is in memory any more
    std::uint64_t half = 0;
    for (std::uint64_t sector = 0; sector < disk.sectors(); ++sector)
        if (disk.sector(sector)[0] == 's') half = sector - 1000;
    disk.bad_sector = half;
    EXPECT_EQ(fs_copy_file("/hdd1/source", "/hdd1/old"), -1);
    EXPECT_EQ(fs_read_file("/hdd1/old"), old);
    disk.bad_sector = 0;
    EXPECT_EQ(fs_copy_file("/hdd1/source", "/hdd1/old"), 0) << "there is no room for both";
    EXPECT_EQ(fs_read_file("/hdd1/old"), source);
    EXPECT_EQ(fs_copy_file("/hdd1/source", "/hdd1/old"), 0);
    EXPECT_TRUE(fs_is_missing("/hdd1/old.unfinished"));
    const std::string longest = "/hdd1/" + std::string(63, 'n');
    ASSERT_EQ(fs_store_text(longest, "old"), 0);
    EXPECT_EQ(fs_copy_file("/hdd1/source", longest), 0);
    EXPECT_EQ(fs_read_file(longest.c_str()), source);
    fs_umount("/HDD1");
}

} // namespace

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

} // namespace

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

} // namespace

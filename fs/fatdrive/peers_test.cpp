// The unit's volumes in the hands of other systems' tools, and theirs in the unit's.
#include "fs/testing/fat_disk.h"

#include <gtest/gtest.h>

namespace {

using namespace testing_fat;

constexpr const char *check = "fsck.vfat -n IMAGE";

// Only an answer that starts with "exit" counts as a complaint. It is handed on whole, so that a
// failed comparison with "" prints what the tool said.
std::string checked(const disk &volume) {
    const std::string said = volume.run(check);
    return said.starts_with("exit") ? said : "";
}

struct own_volume {
    const char *type;
    std::uint64_t size;
};

class OwnVolumes : public testing::TestWithParam<own_volume> {};

TEST_P(OwnVolumes, ReadInAnyPc) {
    disk volume(GetParam().size);
    ASSERT_EQ(volume.format("my card"), 0);
    // Checked before the first mount too, which tells a fault of the format from one of the later
    // writes.
    EXPECT_EQ(checked(volume), "");
    ASSERT_EQ(volume.mount(), 0);
    const std::string text = pattern(10000, 1);
    EXPECT_EQ(write_file("/hdd0/readme.txt", text), 0);
    EXPECT_EQ(fs_mkdir("/hdd0/Holiday pictures", 0), 0);
    // The directory was made with a capital H and is found without it. The file's 12 characters
    // and a closing zero fill the 13 places of one long-name entry.
    EXPECT_EQ(write_file("/hdd0/holiday pictures/exactly 13 c", text), 0);
    EXPECT_EQ(write_file("/hdd0/holiday pictures/A rather long name.jpeg", text), 0);
    // A later file stays, so the checker gets to see a directory from which something was removed.
    EXPECT_EQ(fs_unlink("/hdd0/holiday pictures/exactly 13 c"), 0);
    ASSERT_EQ(volume.unmount(), 0);

    EXPECT_EQ(checked(volume), "");
    EXPECT_EQ(volume.run("mtype -i IMAGE ::README.TXT"), text);
    EXPECT_EQ(volume.run("mtype -i IMAGE '::/Holiday pictures/a rather long name.jpeg'"), text);
    EXPECT_NE(volume.run("minfo -i IMAGE").find(GetParam().type), std::string::npos);
    EXPECT_NE(volume.run("mlabel -s -i IMAGE").find("MY CARD"), std::string::npos);
}

// Nobody tells the format which type to make: the size alone has to lead to the type that minfo
// then reports.
INSTANTIATE_TEST_SUITE_P(Sizes, OwnVolumes,
                         testing::Values(own_volume{"FAT12", 64 << 10},
                                         own_volume{"FAT12", 3 << 20},
                                         own_volume{"FAT16", 40 << 20},
                                         own_volume{"FAT32", 300 << 20}));

struct their_volume {
    std::uint64_t size;
    const char *options;
};

class TheirVolumes : public testing::TestWithParam<their_volume> {};

TEST_P(TheirVolumes, AreReadAndWritten) {
    disk volume(GetParam().size);
    const std::string made = volume.run("mkfs.vfat " + std::string(GetParam().options) + " IMAGE");
    ASSERT_FALSE(made.starts_with("exit")) << made;
    const std::string text = pattern(100000, 2);
    // mmd and mcopy say nothing when they succeed, so any output at all is a failure.
    std::string copied = volume.run("mmd -i IMAGE '::/from a PC' && head -c 100000 /dev/zero | "
                                    "mcopy -i IMAGE - '::/from a PC/Some zeros.dat'");
    ASSERT_EQ(copied, "");

    ASSERT_EQ(volume.mount(), 0);
    EXPECT_EQ(read_file("/hdd0/from a pc/some zeros.dat"), std::string(100000, '\0'));
    EXPECT_EQ(write_file("/hdd0/from a pc/from the unit.txt", text), 0);
    // The short name made by the PC: the space goes, six characters stay and "~1" follows, which
    // makes SOMEZE~1.DAT.
    EXPECT_EQ(read_file("/hdd0/from a pc/someze~1.dat").size(), 100000U);
    EXPECT_EQ(fs_rename("/hdd0/from a pc/some zeros.dat", "/hdd0/moved to the top.dat"), 0);
    ASSERT_EQ(volume.unmount(), 0);

    EXPECT_EQ(checked(volume), "");
    EXPECT_EQ(volume.run("mtype -i IMAGE '::/from a PC/from the unit.txt'"), text);
    EXPECT_EQ(volume.run("mtype -i IMAGE '::/moved to the top.dat' | wc -c"), "100000\n");
}

// 70 MiB in clusters of 64 sectors are about 2240 clusters, few enough for FAT12. The last size
// lies beyond 2 GiB and doesn't fit an int, hence the ULL.
INSTANTIATE_TEST_SUITE_P(Layouts, TheirVolumes,
                         testing::Values(their_volume{70 << 20, "-F 12 -s 64"},
                                         their_volume{360 << 10, "-F 12 -s 2 -f 1 -r 112"},
                                         their_volume{30 << 20, "-F 16 -s 1"},
                                         their_volume{70 << 20, "-F 16 -s 16 -r 1024 -R 5"},
                                         their_volume{70 << 20, "-F 16 -s 4 -a"},
                                         their_volume{70 << 20, "-F 32 -s 1"},
                                         their_volume{300 << 20, "-F 32 -s 8"},
                                         their_volume{2200ULL << 20, "-F 32 -s 64 -R 64 -f 1"}));

// Paths are plain ASCII, and a PC's names needn't be.
TEST(TheirFiles, AreReachedByTheNameInTheListing) {
    disk volume(3 << 20);
    // mcopy needs a UTF-8 locale to understand these names. A failed copy leaves the loop at once
    // with its own status.
    const std::string made = volume.run("export LC_ALL=C.UTF-8; mkfs.vfat IMAGE && "
                                        "for name in 'café.txt' 'Straße über.txt' '日本.txt'; do "
                                        "echo text | mcopy -i IMAGE - \"::/$name\" || exit; done");
    ASSERT_FALSE(made.starts_with("exit")) << made;
    ASSERT_EQ(volume.mount(), 0);
    int found = 0;
    fs_dir *const listing = fs_opendir("/hdd0");
    while (const fs_dir_entry *entry = fs_readdir(listing)) {
        // The path is built from nothing but the listing, whatever that shows for letters outside
        // ASCII, and must still open and delete the file.
        const std::string path = "/hdd0/" + std::string(entry->name);
        EXPECT_EQ(read_file(path), "text\n") << path;
        EXPECT_EQ(fs_unlink(path.c_str()), 0) << path;
        ++found;
    }
    fs_closedir(listing);
    // Files were deleted while the listing was open, so this also shows that none was skipped or
    // repeated.
    EXPECT_EQ(found, 3);
}

} // namespace

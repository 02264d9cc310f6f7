// Cards that somebody damaged, cut short, or changed in a PC while the unit had them mounted.
#include "fs/testing/cut_disk.h"
#include "fs/testing/fat_disk.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <memory>
#include <string>

#include <gtest/gtest.h>

namespace {

using namespace testing_fat;

// The log hook in SetUp captures nothing, so its text has to live outside the fixture. A test that
// looks for a message clears it first, or relies on SetUp having done so.
std::string logged;

class Damage : public testing::Test {
  protected:
    // Every test starts from an unmounted volume of 4 MiB, which is 8192 sectors of 512 bytes. The
    // log is cleared last, so that nothing from this preparation can satisfy a search in the test.
    void SetUp() override {
        register_fat();
        log_set_direct_output(
            [](const char *text, std::size_t length) { logged.append(text, length); });
        disk = std::make_unique<cut_disk>(4 << 20);
        ASSERT_EQ(fs_format("DC0", "FAT", ""), 0);
        ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
        ASSERT_EQ(fs_mkdir("/hdd0/dir", 0), 0);
        ASSERT_EQ(write_file("/hdd0/a", pattern(3000, 1)), 0);
        ASSERT_EQ(fs_umount("/HDD0"), 0);
        logged.clear();
    }
    // The result is ignored, since a test may end with nothing mounted.
    void TearDown() override { fs_umount("/HDD0"); }

    // The root's slots: label, "dir", "a".
    std::uint8_t *slot(unsigned number) {
        // The root directory of FAT12 and FAT16 follows the reserved sectors and both tables. With
        // 1 reserved sector and tables of 32 sectors it would begin at 1 + 2 * 32 = 65. Only the
        // root's first sector is reached, so `number` must stay below 16.
        const std::uint8_t *const boot = disk->sector(0);
        const unsigned root = bytes::load_le16(boot + 14) + 2 * bytes::load_le16(boot + 22);
        return disk->damage(root) + number * 32;
    }
    void set_link(unsigned cluster, std::uint16_t next) {
        // Entries are 16 bits wide, 256 to a sector: cluster 300 is in the table's sector 1 at
        // byte 44 * 2 = 88. Only the first copy of the table changes.
        const unsigned table = bytes::load_le16(disk->sector(0) + 14);
        bytes::store_le16(disk->damage(table + cluster / 256) + cluster % 256 * 2, next);
    }

    std::unique_ptr<cut_disk> disk;
};

TEST_F(Damage, OfTheFirstSectorIsToldAndRefused) {
    // Each case spoils one byte. At 12 lies the high byte of the sector size, so 4 makes 0x0400 =
    // 1024. At 23 lies the high byte of the table's length, so 0xFF claims at least 65280 sectors
    // on a disk of 8192.
    struct {
        unsigned offset;
        std::uint8_t value;
        const char *message;
    } const cases[]{
        {0, 0, "Boot sector jump byte invalid, 0x00 but expecting 0xE9 or 0xEB\n"},
        {12, 4, "Invalid sector size, 1024 but expecting 512\n"},
        {13, 0, "contradicts itself"},
        {13, 128, "contradicts itself"},
        {13, 3, "contradicts itself"},
        {14, 0, "contradicts itself"},
        {16, 0, "contradicts itself"},
        {23, 0xFF, "contradicts itself"},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(each.offset);
        disk->attempt([&] {
            disk->damage(0)[each.offset] = each.value;
            EXPECT_EQ(fs_mount("DC0", "/HDD0", "FAT"), -OS_EBADFORMAT);
        });
        EXPECT_NE(logged.find(each.message), std::string::npos) << logged;
        // Several cases expect the same words, so an old message would hide a missing one.
        logged.clear();
    }
}

TEST_F(Damage, OfChainsAndDirectoriesEndsInAnError) {
    // A slot keeps the low half of its first cluster at byte 26 and the size at byte 28.
    const std::uint16_t directory = bytes::load_le16(slot(1) + 26);
    const std::uint16_t file = bytes::load_le16(slot(2) + 26);
    set_link(file + 2, file + 1);                // a circle,
    bytes::store_le32(slot(2) + 28, 0xFFFFFFFF); // and a size that never ends
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    const int opened = fs_open("/hdd0/a", posix::RDWR, 0);
    std::string text(3000, '\0');
    // The first 1000 bytes end before the bad link. The next read has to follow it, and the huge
    // size doesn't stop it earlier.
    EXPECT_EQ(fs_read(opened, text.data(), 1000), 1000);
    EXPECT_EQ(fs_read(opened, text.data(), 3000), -OS_EBADFORMAT);
    // The failed read must leave the position where it was.
    EXPECT_EQ(fs_lseek(opened, 0, 1), 1000);
    EXPECT_EQ(fs_lseek(opened, 0, 2), 0xFFFFFFFF);
    // The position is now the largest size that the slot's 32 bits can hold, so not even one byte
    // more fits.
    EXPECT_EQ(fs_write(opened, "x", 1), -OS_ENOSPC);
    EXPECT_EQ(fs_close(opened), 0);
    ASSERT_EQ(fs_umount("/HDD0"), 0);

    // Unmounting stores the table, so this link is changed only afterwards.
    set_link(directory, directory);
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    int status = 0;
    EXPECT_EQ(fs_opendir("/hdd0/dir", &status), nullptr);
    EXPECT_EQ(status, -OS_EBADFORMAT);
    EXPECT_NE(logged.find(" of DC0 is damaged\n"), std::string::npos);
    EXPECT_EQ(write_file("/hdd0/b", "text"), 0); // the rest goes on working
}

TEST_F(Damage, OfAnImagesEndTouchesOnlyWhatLayThere) {
    // The boot sector still promises 8192 sectors, but 2 MiB hold 4096.
    disk->cut_short(2 << 20);
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    EXPECT_NE(logged.find("8192 sectors expected but only 4096 there\n"), std::string::npos);
    EXPECT_EQ(read_file("/hdd0/a"), pattern(3000, 1));
    // The data alone would need all 4096 sectors, and the boot sector, tables and root take some
    // of them. The 1 MiB below fits only if this failure doesn't keep the room.
    EXPECT_EQ(write_file("/hdd0/large", pattern(2 << 20, 1)), -OS_ENOSPC);
    EXPECT_EQ(write_file("/hdd0/b", pattern(1 << 20, 1)), 0);
}

// The same card may come back changed; another one is refused until somebody mounts it.
TEST_F(Damage, ByAnotherSystemIsNoticed) {
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    EXPECT_EQ(read_file("/hdd0/a").size(), 3000U);
    // The name changes behind the mounted volume's back. It goes on with what it knows, so "b" is
    // missing until the count of media changes rises.
    slot(2)[0] = 'B';
    EXPECT_EQ(read_file("/hdd0/b"), "error 2");
    ++disk->media_changes;
    EXPECT_EQ(read_file("/hdd0/b").size(), 3000U);

    // A changed number alone isn't noticed either. With the next media change it makes this
    // another card, and only a new mount accepts it.
    disk->damage(0)[39] ^= 1; // its number
    EXPECT_EQ(read_file("/hdd0/b").size(), 3000U);
    ++disk->media_changes;
    EXPECT_EQ(read_file("/hdd0/b"), "error 206");
    ASSERT_EQ(fs_umount("/HDD0"), 0);
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    EXPECT_EQ(read_file("/hdd0/b").size(), 3000U);
}

} // namespace

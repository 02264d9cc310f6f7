/*
 * Watches a file's length on a simulated disk while the file stays open, by searching the raw
 * sectors for its directory entry rather than asking the file system.
 */
#include "fs/kept/kept.h"

#include "fs/api/api.h"
#include "fs/posix/posix.h"
#include "fs/testing/cut_disk.h"
#include "fs/testing/fat_disk.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"

#include <cstring>

#include <gtest/gtest.h>

namespace {

using testing_fat::cut_disk;

// What a power cut would leave.
std::uint32_t length_on(const cut_disk &disk, const char *name) {
    for (std::size_t sector = 0; sector < disk.sectors(); ++sector)
        for (std::size_t entry = 0; entry < 512; entry += 32) {
            // FAT directory entries are 32 bytes: the padded 11-byte name comes first, the length
            // at byte 28.
            const std::uint8_t *const at = disk.sector(sector) + entry;
            if (std::memcmp(at, name, 11) == 0) return bytes::load_le32(at + 28);
        }
    return UINT32_MAX;
}

TEST(Kept, AFileThatStaysOpenHasItsLengthOnTheDrive) {
    testing_fat::register_fat();
    const cut_disk disk(8 << 20);
    ASSERT_EQ(fs_format("DC0", "FAT", ""), 0);
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    const int log = posix::open("/hdd0/log.txt", posix::WRONLY | posix::CREAT);
    fs_keep(log);
    for (const std::uint32_t length : {12U, 24U}) {
        ASSERT_EQ(posix::write(log, "gate opened\n", 12), 12);
        // The file isn't closed here, so only the keeping can have noted the length: 12 after the
        // first round, 24 after the second.
        kernel::advance(11'000);
        EXPECT_EQ(length_on(disk, "LOG     TXT"), length);
    }
    fs_keep_ended(log);
    posix::close(log);
    fs_umount("/HDD0");
}

} // namespace

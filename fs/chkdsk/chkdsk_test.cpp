// Volumes are damaged in every way that matters, and must be whole after one check.
#include "fs/chkdsk/chkdsk.h"

#include "fs/api/api.h"
#include "fs/fatdrive/fatdrive.h"
#include "fs/paths/paths.h"
#include "fs/testing/cut_disk.h"
#include "fs/testing/fat_disk.h"
#include "fs/testing/fat_reader.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "tests/support/in_task.h"
#include "tests/support/printed.h"

#include <random>
#include <string>

#include <gtest/gtest.h>

namespace {

using namespace testing_fat;

// Runs one check on the test disk, expects its status and returns all that it printed.
std::string check(int expected = 0) {
    return printed([&](std::FILE *out) { EXPECT_EQ(init_checkdisk("DC0", out), expected); });
}

// What a check says about a healthy volume, the lines about its progress and sizes aside.
std::string complaints(const std::string &said) {
    std::string found;
    for (std::size_t at = 0; at < said.size();) {
        // Without a last newline find gives npos, and the line then ends with the text.
        const std::size_t end = std::min(said.find('\n', at), said.size() - 1);
        const std::string line = said.substr(at, end - at + 1);
        at = end + 1;
        // Parts of words, so that one covers several forms: "orrect" finds "Incorrect" and
        // "corrected", "runcat" finds "Truncated" and "truncating".
        for (const char *word : {"orrect", "elet", "runcat", "lost clusters,", "invalid", "fail"})
            if (line.find(word) != line.npos) {
                found += line;
                // Keeps a line with several of the words from being added twice.
                break;
            }
    }
    return found;
}

// Each test calls start for a fresh, unmounted volume, changes bytes of it behind the driver's
// back and then runs the check. The methods that find and change those bytes are public because
// the functions in the table of damages call them from outside the class.
class Chkdsk : public testing::Test {
  protected:
    void SetUp() override {
        register_fat();
        log_set_direct_output([](const char *, std::size_t) {});
    }
    void TearDown() override { fs_umount("/HDD0"); }

    // A: 3 clusters, B: 4, "A long name": 1, D/C: 2, and a recording.
    void start(std::uint64_t size) {
        // Tests call this repeatedly and may leave the volume mounted, so it is unmounted before
        // its disk goes.
        fs_umount("/HDD0");
        // The old disk has to be gone before the next is made; the assignment alone would build
        // the new one while the old still exists, and both would be DC0.
        disk.reset();
        disk = std::make_unique<cut_disk>(size);
        ASSERT_EQ(fs_format("DC0", "FAT", ""), 0);
        ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
        ASSERT_EQ(fs_mkdir("/hdd0/D", 0), 0);
        // 1500 bytes take 3 clusters of 512, 2000 take 4 and 700 take 2. The expected sizes below
        // are counted in these clusters.
        ASSERT_EQ(write_file("/hdd0/A", pattern(1500, 1)), 0);
        ASSERT_EQ(write_file("/hdd0/B", pattern(2000, 2)), 0);
        ASSERT_EQ(write_file("/hdd0/A long name", pattern(100, 3)), 0);
        ASSERT_EQ(write_file("/hdd0/D/C", pattern(700, 4)), 0);
        ASSERT_EQ(fs_mkdir("/hdd0/VIDEO", 0), 0);
        ASSERT_EQ(write_file("/hdd0/VIDEO/VID00001.PAR", pattern(600, 5)), 0);
        ASSERT_EQ(fs_umount("/HDD0"), 0);
    }

  public:
    // The bytes of the entry with this short name.
    std::uint8_t *entry(std::string name) {
        // Names on the disk are 8 characters and 3 of extension, padded with spaces and without a
        // dot, so callers write "VID00001PAR" and "B" becomes a B with ten spaces.
        name.resize(11, ' ');
        // Goes through the raw sectors and takes the first match. For "..", which several
        // directories have, that is the one lying lowest on the disk.
        for (std::uint64_t sector = 0; sector < disk->sectors(); ++sector)
            for (unsigned slot = 0; slot < 512; slot += 32)
                if (std::memcmp(disk->sector(sector) + slot, name.data(), name.size()) == 0)
                    return disk->damage(sector) + slot;
        ADD_FAILURE() << "no entry " << name;
        return nullptr;
    }
    std::uint32_t first_cluster(const std::string &name) {
        // Byte 26 holds the low 16 bits of the start cluster, which is enough for files at the
        // beginning of these volumes.
        return bytes::load_le16(entry(name) + 26);
    }
    // FAT16 and FAT32, in the first table only.
    void set_link(std::uint32_t cluster, std::uint32_t next) {
        const std::uint8_t *const boot = disk->sector(0);
        // Bytes 17 and 18 hold the number of root entries. It is zero on FAT32, whose links are 4
        // bytes wide; they are 2 on FAT16.
        const unsigned width = boot[17] == 0 && boot[18] == 0 ? 4 : 2;
        const std::uint32_t offset = cluster * width;
        // Byte 14 of the boot sector gives the number of reserved sectors, after which the first
        // table starts. On FAT16 the link of cluster 3000 is at offset 6000, which is byte 368 of
        // the table's sector 11.
        std::uint8_t *const at =
            disk->damage(bytes::load_le16(boot + 14) + offset / 512) + offset % 512;
        width == 4 ? bytes::store_le32(at, next)
                   : bytes::store_le16(at, static_cast<std::uint16_t>(next));
    }

  protected:
    // One check mends everything: the next one and another reader find nothing.
    void expect_whole(const std::string &said) {
        EXPECT_EQ(complaints(check()), "") << "after\n" << said;
        // Reads the sectors directly, without the driver or the check, so a mistake that those two
        // share would still show.
        fat_reader reader([&](std::uint64_t sector) { return disk->sector(sector); });
        EXPECT_EQ(reader.find_fault(), "") << "after\n" << said;
    }

    std::unique_ptr<cut_disk> disk;
};

// One way to harm a volume: the message that the check must print, the change itself, and a file
// below /hdd0 with the size it must have afterwards.
struct damage {
    const char *message;
    void (*harm)(Chkdsk &volume);
    const char *file; // and what is left of it
    // 7 is what a deleted file gives, as read_file returns 7 characters for a path that is gone.
    std::size_t size;
};

// In an entry, byte 26 starts the cluster number and byte 28 the size. In a FAT16 link, 0 is a
// free cluster, 0xFFF7 a bad one and 0xFFFF the end of a chain. The cases rely on files lying in
// consecutive clusters: with 0 in the link of B's third cluster, only the first two are good,
// which leaves 1024 bytes.
const damage damages[]{
    {"Cluster chain for file 'B' collides with other files, chain truncated\r\n"
     "Cluster chain too short for file 'B', truncating to 512 bytes\r\n",
     [](Chkdsk &volume) {
         // B goes from its first cluster into A's second one. A keeps its chain, and B is left
         // with one cluster of its own, 512 bytes.
         volume.set_link(volume.first_cluster("B"), volume.first_cluster("A") + 1);
     },
     "B", 512},
    {"Cluster chain for file 'VID00001.PAR' overlength, chain truncated\r\n",
     [](Chkdsk &volume) { bytes::store_le32(volume.entry("VID00001PAR") + 28, 100); },
     "VIDEO/VID00001.PAR", 100},
    {"Cluster chain for file 'B' contains free cluster, chain truncated\r\n",
     [](Chkdsk &volume) { volume.set_link(volume.first_cluster("B") + 2, 0); }, "B", 1024},
    {"Cluster chain for file 'B' contains bad cluster, chain truncated\r\n",
     [](Chkdsk &volume) { volume.set_link(volume.first_cluster("B") + 2, 0xFFF7); }, "B", 1024},
    {"Invalid cluster number in chain for file 'A', chain truncated\r\n"
     "No clusters in chain for file 'A', resetting size to zero bytes\r\n",
     [](Chkdsk &volume) { bytes::store_le16(volume.entry("A") + 26, 0xFF00); }, "A", 0},
    {"Zero length file 'A' has spurious cluster allocation, truncating file\r\n",
     [](Chkdsk &volume) { bytes::store_le32(volume.entry("A") + 28, 0); }, "A", 0},
    {"Zero length file 'VID00001.PAR' delete it\r\n",
     [](Chkdsk &volume) { bytes::store_le32(volume.entry("VID00001PAR") + 28, 0); },
     "VIDEO/VID00001.PAR", 7},
    {"No valid cluster chain for sub-dir 'D', deleting sub-dir\r\n",
     [](Chkdsk &volume) { volume.set_link(volume.first_cluster("D"), 0); }, "D/C", 7},
    {"Entry for '..' shows incorrect start cluster value, correcting entry (from 0x7 to 0x0)\r\n",
     [](Chkdsk &volume) { bytes::store_le16(volume.entry("..") + 26, 7); }, "D/C", 700},
    {"Found 2 lost clusters, recovered 1 kB disk space\r\n",
     [](Chkdsk &volume) {
         // A chain of two clusters far behind the files, which no entry leads to. Two clusters of
         // 512 bytes are the 1 kB of the message.
         volume.set_link(3000, 3001);
         volume.set_link(3001, 0xFFFF);
     },
     "A", 1500},
    {"Incorrect long file name 'A long name' for short name 'ALONGN~2', deleting LFN entries\r\n",
     [](Chkdsk &volume) { volume.entry("ALONGN~1")[7] = '2'; }, "ALONGN~2", 100},
    {"Invalid short file name 'B+      .   ', corrected to 'B_'\r\n",
     [](Chkdsk &volume) { volume.entry("B")[1] = '+'; }, "B_", 2000},
    {" 1 backup FAT entries differ from primary, all corrected\r\n",
     [](Chkdsk &volume) { volume.set_link(3000, 0xFFF7); }, "A", 1500},
    // Both entries of a file that was being renamed.
    {"Entry for 'B' is left over from an interrupted rename, deleting entry\r\n",
     [](Chkdsk &volume) {
         // Both entries then lead to A's chain. B's has to go while A keeps all of its 1500 bytes,
         // and B's own four clusters are left without an entry.
         const std::uint32_t start = volume.first_cluster("A");
         std::uint8_t *const old = volume.entry("B");
         old[12] = 0x40;
         bytes::store_le16(old + 26, static_cast<std::uint16_t>(start));
     },
     "A", 1500},
};

TEST_F(Chkdsk, MendsWhatIsDamaged) {
    for (const damage &each : damages) {
        SCOPED_TRACE(each.message);
        // A new volume for each, so that no damage adds to the one before. 4 MiB in clusters of
        // 512 bytes are about 8000 clusters, too many for FAT12, so set_link's two-byte links fit.
        start(4 << 20);
        each.harm(*this);
        const std::string said = check();
        EXPECT_NE(said.find(each.message), said.npos) << said;
        expect_whole(said);
        // The check ran on an unmounted volume; the mount shows that the driver accepts the result
        // too.
        ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
        EXPECT_EQ(read_file(std::string("/hdd0/") + each.file).size(), each.size);
    }
}

// Whatever happens to the tables and directories, one check makes a consistent volume of it.
TEST_F(Chkdsk, MendsAnything) {
    // A fixed start value, so the round named in a failure brings the same damage again.
    std::mt19937 random(11);
    for (int round = 0; round < 2000 && !HasFailure(); ++round) {
        SCOPED_TRACE("round " + std::to_string(round));
        // 1 MiB has at most 2048 clusters of a sector and is FAT12, 4 MiB is FAT16, so both kinds
        // of links get their share.
        start(round % 2 != 0 ? 1 << 20 : 4 << 20);
        for (int harm = 0; harm < 8; ++harm) {
            // Mostly where the files are.
            const std::uint64_t sector = 1 + random() % (random() % 4 == 0 ? 300 : 60);
            // The sector is at least 1, which spares the boot sector. The offset is one of the 16
            // places for a directory entry, and all four bytes below land within that one.
            std::uint8_t *const bytes = disk->damage(sector) + random() % 16 * 32;
            for (int byte = 0; byte < 4; ++byte)
                bytes[random() % 32] = static_cast<std::uint8_t>(random());
        }
        expect_whole(check());
    }
}

TEST_F(Chkdsk, KnowsWhetherAVolumeWasShutDown) {
    // 36 MiB are 73728 sectors, enough clusters for FAT32, which keeps its shutdown flag in the
    // table.
    start(36 << 20);
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    ASSERT_EQ(fs_control("/hdd0", FS_VOL_MARK_DIRTY, nullptr), 0);
    ASSERT_EQ(fs_umount("/HDD0"), 0);
    // An older unit marked clusters in the table's highest bit.
    set_link(first_cluster("A"), 0x80000000 + first_cluster("A") + 1);

    // Sector 32 is the first of the table, and byte 7 the top one of cluster 1's link. Its bit
    // 0x08 is set when the volume was shut down properly.
    const auto is_clean = [&] { return (disk->sector(32)[7] & 0x08) != 0; };
    EXPECT_FALSE(is_clean());
    // Mounting a volume that is marked as in use runs the check, which is why it is clean
    // afterwards and why chkdsk_has_run is true.
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    EXPECT_TRUE(is_clean());
    EXPECT_TRUE(chkdsk_has_run());
    EXPECT_EQ(chkdsk_in_progress(), 0U);
    EXPECT_EQ(read_file("/hdd0/A"), pattern(1500, 1));
    EXPECT_EQ(disk->damage(32 + 1)[0], 0); // and nothing is marked any more

    // What doesn't fit leaves nothing half done.
    const int file = fs_open("/hdd0/A", posix::RDWR, 0);
    // 40 MiB can't fit into a volume of 36 MiB. The volume must count as clean right after the
    // refusal, while the file is still open.
    EXPECT_EQ(fs_write(file, std::string(40 << 20, 'x').data(), 40 << 20), -OS_ENOSPC);
    EXPECT_TRUE(is_clean());
    fs_close(file);
}

TEST_F(Chkdsk, WalksAsDeepAsPathsReach) {
    start(4 << 20);
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    // Grows by two characters a step, and the loop stops early enough to leave room for the file's
    // "/a".
    std::string path = "/hdd0";
    while (path.size() + 5 < fs_path_size) ASSERT_EQ(fs_mkdir((path += "/x").c_str(), 0), 0);
    ASSERT_EQ(write_file(path + "/a", "text"), 0);
    ASSERT_EQ(fs_umount("/HDD0"), 0);
    set_link(3000, 0xFFFF); // lost
    std::string said;
    in_task([&] { said = check(); }); // as a mount does, on a small stack
    // Two lines and no more. set_link changes the first table only, so the second one differs by
    // an entry, and one cluster of 512 bytes is half a kB, rounded down to 0.
    EXPECT_EQ(complaints(said), " 1 backup FAT entries differ from primary, all corrected\r\n"
                                "Found 1 lost clusters, recovered 0 kB disk space\r\n");
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    EXPECT_EQ(read_file(path + "/a"), "text");
}

// A check on demand while files are open: they are stored first and go on afterwards.
TEST_F(Chkdsk, WorksBelowAMountedVolume) {
    start(4 << 20);
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    const int file = fs_open("/hdd0/new", posix::RDWR | posix::CREAT, 0);
    ASSERT_EQ(fs_write(file, pattern(3000, 6).data(), 3000), 3000);
    // The new file was never closed, yet its clusters must not count as lost.
    EXPECT_EQ(complaints(check()), "");
    // The descriptor from before the check must still write at its old position, right behind the
    // 3000 bytes.
    ASSERT_EQ(fs_write(file, "more", 4), 4);
    ASSERT_EQ(fs_close(file), 0);
    EXPECT_EQ(read_file("/hdd0/new"), pattern(3000, 6) + "more");
    EXPECT_EQ(complaints(check()), "");
}

// A sector of the first table that can't be read any more comes back from the second one.
TEST_F(Chkdsk, MendsAnUnreadableSector) {
    start(4 << 20);
    // The number of reserved sectors is also the number of the first table's first sector.
    const std::uint16_t table = bytes::load_le16(disk->sector(0) + 14);
    disk->bad_sector = table + 3U;
    EXPECT_NE(check().find(" 1 FAT read errors, corrected from alternate FAT copy\r\n"),
              std::string::npos);
    EXPECT_EQ(disk->bad_sector, 0U);

    // This time the first sector of the table fails, and no check is called for: the mount itself
    // has to get it from the second copy.
    disk->bad_sector = table;
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    EXPECT_EQ(disk->bad_sector, 0U); // the driver does the same
    EXPECT_EQ(read_file("/hdd0/B"), pattern(2000, 2));
}

TEST_F(Chkdsk, ABriefReadFailureCostsNoFile) {
    start(36 << 20);
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    // Their chains lie on several pages of the table.
    ASSERT_EQ(write_file("/hdd0/D/E", pattern(1 << 20, 7)), 0);
    ASSERT_EQ(fs_mkdir("/hdd0/VIDEO2", 0), 0);
    ASSERT_EQ(write_file("/hdd0/VIDEO2/G", pattern(1 << 20, 8)), 0);
    ASSERT_EQ(fs_umount("/HDD0"), 0);
    int failures = 0;
    bool is_over = false; // a whole check takes fewer reads
    // Each round lets the check do one more read before reads fail, so the failure strikes at
    // every point of it in turn.
    for (int reads = 0; !is_over && !HasFailure(); ++reads) {
        SCOPED_TRACE("read " + std::to_string(reads));
        disk->attempt([&] {
            disk->reads_left = reads;
            const std::string said =
                printed([&](std::FILE *out) { failures += init_checkdisk("DC0", out) < 0; });
            // Reads left over mean that the check got to its end without a failure, so longer
            // rounds would show nothing new.
            is_over = disk->reads_left > 0;
            // Lifts the limit for the second check and the mount.
            disk->reads_left = -1;
            // The check that failed must not have taken an unreadable link for a broken chain: the
            // next one finds nothing to mend, and the files below keep their full sizes.
            EXPECT_EQ(complaints(check()), "") << said;
            ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
            EXPECT_EQ(read_file("/hdd0/D/E").size() + read_file("/hdd0/VIDEO2/G").size(), 2U << 20);
            EXPECT_EQ(read_file("/hdd0/B").size(), 2000U);
            ASSERT_EQ(fs_umount("/HDD0"), 0);
        });
    }
    // Makes sure that some rounds did fail, as the test would prove nothing otherwise.
    EXPECT_GT(failures, 0);
}

TEST_F(Chkdsk, TakesTheBackupOfADamagedBootSector) {
    start(36 << 20);
    // Byte 13 is the number of sectors per cluster. 128 is a power of two but above the 64 that
    // check_cluster_size allows, so the primary is refused and the copy in sector 6 takes its
    // place.
    disk->damage(0)[13] = 128;
    EXPECT_NE(check().find(" - primary boot written from backup\r\n"), std::string::npos);
    EXPECT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    ASSERT_EQ(fs_umount("/HDD0"), 0);
    // Byte 510 is half of the signature. Without it in either copy there is nothing left to
    // restore from, and the check has to give up.
    disk->damage(0)[510] = disk->damage(6)[510] = 0;
    check(CHKDSK_BAD_BOOT);
}

} // namespace

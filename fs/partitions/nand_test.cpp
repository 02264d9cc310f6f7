/*
 * Runs the partition functions against a NAND device in memory named "nand0", through the same
 * calls that other code would use. The tests write a table from a plan, then look at the raw
 * blocks, at the table read back or at the RAM disks that loading brings up. One of them replays
 * the states that a power cut can leave behind, and another asks for plans that can't be met.
 * Every test starts with a new device, and the RAM disks are removed after it because the device
 * table outlives the fixture.
 */
#include "fs/partitions/partitions.h"

#include "fs/nandram/nandram.h"
#include "fs/testing/memory_nand.h"
#include "runtime/bytes/bytes.h"

#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace {

using testing_nand::memory_nand;

constexpr std::int64_t block_size = 34 * 512; // the smallest one that holds the table
// With 34 sectors a block this makes 1360 sectors, numbered 0 to 1359. Blocks 0 and 39 hold the
// tables, which leaves 38 for partitions.
constexpr int blocks = 40;

// A size of -1 becomes -17408 bytes, which is still negative and so asks for the rest. The start
// stays 0, which asks for a place.
partition_entry entry(std::int64_t size_in_blocks, int type, const char *name) {
    partition_entry made;
    made.size = size_in_blocks * block_size;
    made.type = type;
    made.name = name;
    return made;
}

// The kind of table stays none: make_partitions looks at it for disks only, never for NAND
// devices.
partition_info plan(std::vector<partition_entry> entries) {
    partition_info info;
    info.entries = std::move(entries);
    return info;
}

// Keeps three outcomes apart: the first character of the sector, "no device" when opening fails,
// and "error N" when the device is there but the read returns -N. BecomeRamDisks needs the last
// two to tell an uninstalled disk from an unloaded one.
std::string first_byte(const char *name) {
    const fs_open_device disk(fs_device_open(name));
    if (disk == nullptr) return "no device";
    std::string sector(512, '\0');
    const auto count = fs_device_read(disk.get(), 0, sector.size(), sector.data());
    return count == 512 ? sector.substr(0, 1) : "error " + std::to_string(-count);
}

void fill(const char *name, char mark) {
    const fs_open_device disk(fs_device_open(name));
    const std::string sector(512, mark);
    EXPECT_EQ(fs_device_write(disk.get(), 0, sector.size(), sector.data()), 512);
}

class NandPartitions : public testing::Test {
  protected:
    // The body of a destructor runs before the members are destroyed, so the RAM disks go while
    // the NAND device they were loaded from still exists.
    ~NandPartitions() override {
        for (const std::string &each : nand_ramdisk_list("nand0"))
            fs_device_uninstall(each.c_str());
    }
    memory_nand nand{blocks, block_size};
};

TEST_F(NandPartitions, HaveATableInTheFirstAndTheLastBlock) {
    ASSERT_EQ(make_partitions("nand0", plan({entry(10, PART_FAT32, "RAMDISK_nand0"),
                                             entry(-1, PART_LINUX, "ROMDISK_nand0")})),
              0);
    partition_info found;
    ASSERT_EQ(read_partitions("nand0", &found), 0);
    ASSERT_EQ(found.entries.size(), 2U);
    EXPECT_EQ(found.entries[0].start, block_size);
    EXPECT_EQ(found.entries[0].size, 10 * block_size);
    // The size of -1 takes what is left: 40 blocks less the two for the tables and the 10 of the
    // first partition, so 28.
    EXPECT_EQ(found.entries[1].size, (blocks - 2 - 10) * block_size);
    EXPECT_EQ(found.entries[1].type, PART_LINUX);
    EXPECT_EQ(found.entries[1].name, "ROMDISK_nand0");

    struct field {
        int block;
        int offset;
        std::uint64_t value;
    };
    // This is sector 1359. The last block begins at last - 33, sector 1326, and the last usable
    // sector is last - 34, sector 1325.
    constexpr std::uint64_t last = blocks * 34 - 1;
    constexpr int header = 33 * 512;                         // of the backup, behind its entries
    // Each check reads eight bytes at once. At offset 454 these are two fields of four bytes, the
    // start sector 1 in the low half and the count of 1359 sectors in the high half. Elsewhere the
    // two headers mirror each other: the primary one names 1 as its own sector and 1359 as the
    // other, the backup the reverse.
    for (const field &each : {field{0, 454, 1 | last << 32}, // the protective entry
                              {0, 512, 0x5452415020494645},  // "EFI PART"
                              {0, 512 + 24, 1},
                              {0, 512 + 32, last},
                              {0, 512 + 40, 34},
                              {0, 512 + 48, last - 34},
                              {0, 512 + 72, 2},
                              {0, 1024 + 32, 34},
                              {blocks - 1, 32, 34},
                              {blocks - 1, header + 24, last},
                              {blocks - 1, header + 32, 1},
                              {blocks - 1, header + 72, last - 33}})
        EXPECT_EQ(bytes::load_le64(&nand.blocks[static_cast<std::size_t>(each.block)]
                                        .bytes[static_cast<std::size_t>(each.offset)]),
                  each.value)
            << each.block << " " << each.offset;
}

TEST_F(NandPartitions, KeepTheOldOrTheNewTableThroughAPowerCut) {
    // Reads the table anew on each call and gives the sizes in blocks, so the old table appears as
    // {10} and the new one as {5, 6}. The read also mends a damaged copy, which the loop below
    // depends on.
    const auto sizes = [&] {
        partition_info found;
        EXPECT_EQ(read_partitions("nand0", &found), 0);
        std::vector<std::int64_t> all;
        for (const partition_entry &each : found.entries) all.push_back(each.size / block_size);
        return all;
    };
    ASSERT_EQ(make_partitions("nand0", plan({entry(10, PART_FAT32, "old")})), 0);
    // Recording begins once the old table is in place, so the cuts fall into the writing of the
    // new one.
    nand.record();
    ASSERT_EQ(make_partitions("nand0",
                              plan({entry(5, PART_FAT32, "new"), entry(6, PART_FAT32, "other")})),
              0);
    const std::vector<std::int64_t> before{10};
    const std::vector<std::int64_t> after{5, 6};
    for (const auto &state : nand.after_cuts()) {
        nand.blocks = state;
        const auto found = sizes();
        EXPECT_TRUE(found == before || found == after);
        // Reading has mended the other copy: each is enough.
        for (const std::size_t lost : {std::size_t{0}, std::size_t{blocks - 1}}) {
            nand.blocks[lost].bytes.assign(block_size, '\xFF');
            EXPECT_EQ(sizes(), found);
        }
    }
    EXPECT_EQ(sizes(), after);
}

TEST_F(NandPartitions, RefuseWhatDoesNotFit) {
    partition_entry displaced = entry(4, PART_FAT32, "");
    // One byte past the start of block 2, so the place is rounded up to block 3.
    displaced.start = 2 * block_size + 1;
    ASSERT_EQ(make_partitions("nand0", plan({displaced})), 0);
    partition_info found;
    ASSERT_EQ(read_partitions("nand0", &found), 0);
    EXPECT_EQ(found.entries[0].start, 3 * block_size); // whole blocks only

    partition_info many = plan({entry(4, PART_FAT32, "")});
    // 129 entries of 128 bytes and two sectors make 17536 bytes, more than the 17408 of a block.
    many.slots = 129;
    EXPECT_EQ(make_partitions("nand0", many), -OS_EINVAL);
    // One block more than the 38 that lie between the two tables.
    EXPECT_EQ(make_partitions("nand0", plan({entry(39, PART_FAT32, "")})), -OS_EBADFORMAT);
    // The name has to be free before the smaller device can take it. Its blocks of 32 sectors
    // can't hold the 34 that a table needs.
    fs_device_uninstall("nand0");
    const memory_nand small(blocks, 32 * 512);
    EXPECT_EQ(make_partitions("nand0", plan({entry(4, PART_FAT32, "")})), -OS_EBADFORMAT);
    EXPECT_EQ(load_partitions("nand0", &found), -OS_EBADFORMAT);
}

TEST_F(NandPartitions, BecomeRamDisks) {
    // Writes a table and loads it, then gives the device name of each slot, empty where a
    // partition has none.
    const auto load = [&](std::vector<partition_entry> entries) {
        EXPECT_EQ(make_partitions("nand0", plan(std::move(entries))), 0);
        partition_info found;
        EXPECT_EQ(load_partitions("nand0", &found), 0);
        std::vector<std::string> devices;
        for (const partition_entry &each : found.entries) devices.push_back(each.device);
        return devices;
    };
    using names = std::vector<std::string>;
    const partition_entry first = entry(8, PART_FAT32, "settings");
    EXPECT_EQ(load({first, entry(8, PART_LINUX, "a ROM disk"), entry(8, PART_LINUX, "ramdisk_2")}),
              (names{"nandRAM0", "", "nandRAM0B"}));
    // These marks go to the RAM disks. Where they turn up later shows which disk kept its contents
    // and which one was loaded again.
    fill("nandRAM0", '1');
    fill("nandRAM0B", '2');

    // The first one stays as it is, the second one moves and the third is new.
    EXPECT_EQ(load({first, entry(6, PART_FAT16, ""), entry(4, PART_FAT32, "")}),
              (names{"nandRAM0", "nandRAM0B", "nandRAM0C"}));
    EXPECT_EQ(first_byte("nandRAM0"), "1");
    EXPECT_EQ(nand.blocks[1].version, 0U); // and wasn't stored for it
    EXPECT_NE(first_byte("nandRAM0B"), "2");
    EXPECT_EQ(load({first}), names{"nandRAM0"});
    EXPECT_EQ(first_byte("nandRAM0B"), "no device");
    EXPECT_EQ(first_byte("nandRAM0"), "1");

    EXPECT_EQ(unload_partitions("nand0"), 0);
    // Unloading leaves the device installed without a medium, so opening works and reading fails.
    EXPECT_EQ(first_byte("nandRAM0"), "error " + std::to_string(OS_ENOMEDIUM));
    partition_info found;
    EXPECT_EQ(load_partitions("nand0", &found), 0);
    // The mark was only ever written to the RAM disk, so finding it after a new load shows that
    // unloading stored it on the NAND device.
    EXPECT_EQ(first_byte("nandRAM0"), "1");
}

} // namespace

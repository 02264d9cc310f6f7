/*
 * Tests the RAM disks through the device interface, on a NAND device simulated in memory. A `unit`
 * fills that device, installs one disk on a part of it and remembers the contents at each store,
 * so that later contents can be compared with them. The power cut tests record the writes of a
 * store, restart the disk on the states that cuts would have left, and then do the same with the
 * writes of that restart. The other tests move the simulated clock, damage blocks, read the
 * superblocks byte by byte and change what is loaded.
 */
#include "fs/nandram/nandram.h"

#include "fs/testing/memory_nand.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace {

using testing_nand::memory_nand;

// Blocks 2 to 16 of 20: two copies of 6 blocks, an unused one, and the superblocks.
constexpr std::int64_t block_size = 1024;
constexpr std::uint32_t first_block = 2;
constexpr std::uint32_t end_block = 17;
constexpr std::uint32_t data_blocks = 6;
// 15 blocks: two are for superblocks, and half of the other 13 makes 6 data blocks a copy. The
// primary has 2 to 7, the mirror 8 to 13; 14 is unused, 15 is the mirror's superblock and 16 the
// primary's.
constexpr nand_ramdisk_extent part{first_block * block_size,
                                   (end_block - first_block) * block_size};

struct unit {
    memory_nand nand{20, block_size};
    std::vector<std::string> stored; // or as far as that went

    unit() {
        // Each block gets a letter of its own, so contents from a wrong place show. Without
        // superblocks the disk is expected to begin with what lies in the primary's place, here
        // blocks of 'c' to 'h'.
        for (std::size_t i = 0; i < nand.blocks.size(); ++i)
            nand.blocks[i].bytes.assign(block_size, static_cast<char>('a' + i));
        stored.push_back(std::string());
        for (std::size_t i = 0; i < data_blocks; ++i)
            stored[0] += nand.blocks[first_block + i].bytes;
        start();
    }
    ~unit() { cut_power(); }

    void start() { ASSERT_EQ(nand_ramdisk_install("nand0", 0, part), 0); }
    void cut_power() {
        // Discarding has to come first: uninstalling ends in a flush, which would store what a
        // power cut loses.
        load({NAND_RAM_UNLOAD | NAND_RAM_DISCARD, {}});
        fs_device_uninstall("nandRAM0");
    }
    void restart_on(const std::vector<memory_nand::block> &blocks) {
        cut_power();
        nand.blocks = blocks;
        // Recording begins before the start, so `written` and `after_cuts` tell what the start
        // itself writes.
        nand.record();
        start();
    }

    int control(std::uint32_t code, void *argument = nullptr) {
        const fs_open_device disk(fs_device_open("nandRAM0"));
        // Without a disk this is only an error, so `cut_power` also works after a failed
        // installation.
        return disk != nullptr ? fs_device_ioctl(disk.get(), code, argument) : -OS_ENODEV;
    }
    int load(nand_ramdisk_load request) { return control(FS_NAND_RAM_LOAD, &request); }
    int store() {
        // Remembered before storing, because a store that fails may still have completed one copy.
        stored.push_back(contents());
        return control(FS_DEV_SYNC);
    }

    std::string contents() {
        const fs_open_device disk(fs_device_open("nandRAM0"));
        // Asks for twice the size: the read has to end at the disk's end, and a disk of a wrong
        // size gives a string of another length.
        std::string all(2 * data_blocks * block_size, '\0');
        const auto count = fs_device_read(disk.get(), 0, all.size(), all.data());
        if (count < 0) return "error " + std::to_string(-count);
        return all.substr(0, static_cast<std::size_t>(count));
    }
    void write(std::int64_t offset, const std::string &text) {
        const fs_open_device disk(fs_device_open("nandRAM0"));
        EXPECT_EQ(fs_device_write(disk.get(), offset, text.size(), text.data()),
                  static_cast<std::int64_t>(text.size()));
    }
    // Changes four blocks: one in part, two at their common border, one as a whole.
    void write_generation(char mark) {
        // With blocks of 1024 bytes this is the first half of block 0, then bytes 2560 to 3583 in
        // blocks 2 and 3, then all of block 5. Blocks 1 and 4 keep what they had.
        write(0, std::string(512, mark));
        write(3 * block_size - 512, std::string(1024, mark));
        write(5 * block_size, std::string(block_size, mark));
    }
};

// ---------------------------------------------------------------- power cuts

struct scenario {
    const char *name;
    void (*prepare)(unit &disk);
    bool restarts = false; // that is cut as well
};

void store_generation(unit &disk, char mark) {
    disk.write_generation(mark);
    disk.store();
}

// Makes the store of a second generation fail at one block, counted from the start of the part,
// and leaves the copies different. The block has to be one that the store writes: 2 is block 4 in
// the primary, 8 is block 10 in the mirror, and 13 is block 15, the mirror's superblock.
void refuse(unit &disk, std::uint32_t block) {
    store_generation(disk, '1');
    disk.nand.refused_block = static_cast<int>(first_block + block);
    disk.write_generation('2');
    EXPECT_EQ(disk.store(), -OS_EIO);
    disk.nand.refused_block = -1;
}

// Older units wrote both superblocks one block further on.
void displace_superblocks(unit &disk) {
    auto &blocks = disk.nand.blocks;
    // The last one moves first, 16 to 17 and then 15 to 16; the other way round 16 would be
    // overwritten before it was copied.
    for (const std::uint32_t from : {end_block - 1, end_block - 2}) {
        blocks[from + 1] = blocks[from];
        // The two superblock positions in the tail, at 20 and 24 of its 188 bytes. They move along
        // with the blocks, and the checksums stay right because they don't cover them.
        for (const std::int64_t offset : {block_size - 168, block_size - 164}) {
            char *const position = &blocks[from + 1].bytes[static_cast<std::size_t>(offset)];
            bytes::store_le32(position, bytes::load_le32(position) + 1);
        }
    }
    blocks[end_block - 2].bytes.assign(block_size, '\xFF');
}

const scenario scenarios[]{
    {"a new disk", [](unit &) {}},
    {"a disk in use", [](unit &disk) { store_generation(disk, '1'); }},
    {"after the primary copy failed", [](unit &disk) { refuse(disk, 2); }},
    {"after the mirror failed", [](unit &disk) { refuse(disk, data_blocks + 2); }},
    {"after the mirror's superblock failed",
     [](unit &disk) { refuse(disk, end_block - first_block - 2); }},
    {"superblocks where older units put them",
     [](unit &disk) {
         store_generation(disk, '1');
         displace_superblocks(disk);
     },
     true},
};

// Stores one generation and goes through the cuts of that store. A restart has to find the old or
// the changed contents, and a cut in that restart's own writes mustn't alter which of them it is.
void cut_everywhere(const scenario &each, int &cuts) {
    unit disk;
    each.prepare(disk);
    disk.nand.record();
    const auto before = disk.nand.blocks;
    // Records anew from here, so the cuts also fall into what the start does with the displaced
    // superblocks.
    if (each.restarts) disk.restart_on(before);
    disk.write_generation('8');
    ASSERT_EQ(disk.store(), 0);
    const std::string changed = disk.contents();

    const auto states = disk.nand.after_cuts();
    // The first state stands for a cut before anything was stored, so its contents are the old
    // ones.
    disk.restart_on(states.front());
    const std::string old = disk.contents();
    EXPECT_NE(std::ranges::find(disk.stored, old), disk.stored.end());
    for (const auto &state : states) {
        disk.restart_on(state);
        const std::string found = disk.contents();
        ASSERT_TRUE(found == old || found == changed) << "cut " << cuts;
        // What the start mends may be cut as well, and leaves nothing to mend in the end.
        for (const auto &mending : disk.nand.after_cuts()) {
            disk.restart_on(mending);
            ASSERT_TRUE(disk.contents() == found) << "cut " << cuts;
            ++cuts;
        }
        // The last restart has mended the device, so one more on the same blocks has nothing to
        // write.
        disk.restart_on(disk.nand.blocks);
        EXPECT_EQ(disk.nand.written(), 0U);
    }
    // The last state has all the writes, so the new contents have to be there.
    EXPECT_TRUE(disk.contents() == changed);
    // The blocks on both sides of the part, 1 and 17, belong to others, even where a displaced
    // superblock lies in 17.
    for (const std::uint32_t neighbour : {first_block - 1, end_block})
        EXPECT_EQ(disk.nand.blocks[neighbour].version, before[neighbour].version);
}

TEST(NandRamDisk, HoldsTheOldOrTheNewContentsAfterAPowerCut) {
    log_set_direct_output([](const char *, std::size_t) {});
    int cuts = 0;
    for (const scenario &each : scenarios) {
        SCOPED_TRACE(each.name);
        // A failed assertion in there leaves only that function, so the other scenarios still run
        // and the log is switched on again.
        cut_everywhere(each, cuts);
    }
    log_set_direct_output(nullptr);
    std::printf("%d power cuts\n", cuts);
}

// ---------------------------------------------------------------- in use

TEST(NandRamDisk, StoresOnlyWhatChangesAndNotTooOften) {
    unit disk;
    disk.write_generation('1');
    disk.store();
    // Moves the clock and gives the number of blocks written since `record`. It isn't reset in
    // between, so the expected numbers below add up: 4, 8, 12.
    const auto written_after = [&](int seconds) {
        kernel::advance(seconds * 1000);
        kernel::settle();
        return disk.nand.written();
    };
    kernel::advance(60'000);
    disk.nand.record();
    // The same bytes again: the disk has to notice that nothing differs, or it would store four
    // blocks twice.
    disk.write_generation('1');
    EXPECT_EQ(written_after(70), 0U);

    disk.write(block_size, std::string(512, 'a'));
    // Both writes fall into one block and one minute, so they cost one data block in each copy.
    disk.write(block_size, std::string(512, 'b'));
    EXPECT_EQ(written_after(45), 0U);
    EXPECT_EQ(written_after(16), 4U); // two copies with their superblocks

    disk.write(0, std::string(512, 'c'));
    // Brings the next store forward to within ten seconds instead of a minute.
    disk.control(FS_DEV_FLUSH);
    EXPECT_EQ(written_after(11), 8U);

    // A block that is refused for a while isn't forgotten.
    disk.nand.refused_block = first_block;
    disk.write(0, std::string(512, 'd'));
    EXPECT_EQ(disk.store(), -OS_EIO);
    disk.nand.refused_block = -1;
    // The failed store left the change to be stored, and the timed flush brings it to both copies.
    EXPECT_EQ(written_after(61), 12U);
}

TEST(NandRamDisk, TakesUnreadableBlocksFromTheOtherCopy) {
    unit disk;
    disk.write_generation('1');
    disk.store();
    auto blocks = disk.nand.blocks;
    // Blocks 2, 11 and 15: data block 0 of the primary, data block 3 of the mirror and the
    // mirror's superblock. No data block is lost in both copies.
    for (const std::uint32_t bad : {first_block, first_block + data_blocks + 3, end_block - 2})
        blocks[bad].is_readable = false;
    disk.restart_on(blocks);
    EXPECT_TRUE(disk.contents() == disk.stored.back());
    // The start has to write the bad blocks anew from the good copy, not only read around them.
    EXPECT_TRUE(std::ranges::all_of(disk.nand.blocks, &memory_nand::block::is_readable));

    // A NAND device that was set up anew counts its blocks' versions anew.
    disk.nand.sequence = 2;
    disk.restart_on(disk.nand.blocks);
    // The changed sequence alone is no reason to write; the contents are the same.
    EXPECT_EQ(disk.nand.written(), 0U);
    disk.write(0, std::string(512, 'a'));
    disk.store();
    disk.restart_on(disk.nand.blocks);
    EXPECT_TRUE(disk.contents() == disk.stored.back());
}

// Other units have to find what this one stored.
TEST(NandRamDisk, DescribesBothCopies) {
    unit disk;
    disk.write_generation('1');
    disk.store();
    struct field {
        std::int64_t offset; // from the end of the block when below 0
        std::uint32_t primary;
        std::uint32_t mirror;
    };
    const auto version = [&](std::uint32_t block) { return disk.nand.blocks[block].version; };
    // The expected numbers are written out instead of taken from the superblock code, so a changed
    // layout fails here. 144 and 164 are the versions of the first and the sixth data block, as
    // 144 + 4 * 5 = 164. Both copies name both superblocks, 16 and 15, and both data areas, 2 and
    // 8.
    for (const field &each : {field{0, 0x3173726E, 0x3173726E},
                              {4, 1, 1},
                              {8, 6, 6},
                              {140, 1, 1},
                              {144, version(2), version(8)},
                              {164, version(7), version(13)},
                              {-188, 0, 1},
                              {-184, 3, 3},
                              {-168, 16, 16},
                              {-164, 15, 15},
                              {-160, 2, 2},
                              {-156, 8, 8},
                              {-152, 1024, 1024},
                              {-148, 6, 6},
                              {-12, 0x2144DF1C, 0x99F8B879}, // CRC-32 of the numbers 0 and 1
                              {-8, 1, 1},
                              {-4, 0x4E525330, 0x4E525330}}) {
        // -188 becomes 836 in a block of 1024, where the tail begins.
        const std::size_t at =
            static_cast<std::size_t>(each.offset < 0 ? block_size + each.offset : each.offset);
        EXPECT_EQ(bytes::load_le32(&disk.nand.blocks[16].bytes[at]), each.primary) << each.offset;
        EXPECT_EQ(bytes::load_le32(&disk.nand.blocks[15].bytes[at]), each.mirror) << each.offset;
    }
}

TEST(NandRamDisk, LoadsAndUnloads) {
    unit disk;
    disk.write_generation('1');
    // The extent that is loaded already keeps the memory, with changes that aren't stored yet.
    EXPECT_EQ(disk.load({0, part}), 0); // nothing new
    disk.stored.push_back(disk.contents());
    EXPECT_EQ(disk.load({NAND_RAM_UNLOAD, {}}), 0);
    EXPECT_EQ(disk.contents(), "error " + std::to_string(OS_ENOMEDIUM));
    EXPECT_EQ(disk.load({0, part}), 0);
    EXPECT_TRUE(disk.contents() == disk.stored.back());

    disk.write_generation('2');
    // Three blocks leave (3 - 2) / 2 = 0 data blocks. The refusal has to come before the old
    // memory is given up, changes included.
    EXPECT_EQ(disk.load({0, {0, 3 * block_size}}), -OS_EINVAL); // and the disk stays as it is
    EXPECT_EQ(disk.contents()[0], '2');
    EXPECT_EQ(disk.load({NAND_RAM_UNLOAD | NAND_RAM_DISCARD, {}}), 0);
    EXPECT_EQ(disk.load({0, part}), 0);
    // The second generation was discarded, so the first one comes back.
    EXPECT_TRUE(disk.contents() == disk.stored.back());

    // The NAND device goes, and comes back.
    disk.write_generation('3');
    fs_device_uninstall("nand0");
    // The changes can't be stored any more and are lost, but the memory is let go all the same:
    // the load after it looks for the device.
    EXPECT_EQ(disk.load({NAND_RAM_UNLOAD, {}}), -OS_EACCES);
    EXPECT_EQ(disk.load({0, part}), -OS_ENODEV);
    disk.nand.install();
    EXPECT_EQ(disk.load({0, part}), 0);
    EXPECT_TRUE(disk.contents() == disk.stored.back());
}

TEST(NandRamDisk, RefusesWhatCannotKeepIt) {
    const memory_nand nand(20, block_size);
    const auto blocks = [](std::int64_t first, std::int64_t count) {
        return nand_ramdisk_extent{first * block_size, count * block_size};
    };
    // Three blocks have no room for data beside the superblocks, four from 17 on run over the end
    // at 20, and a negative start is refused before the device is looked for.
    EXPECT_EQ(nand_ramdisk_install("nand0", 1, blocks(17, 3)), -OS_EINVAL);
    EXPECT_EQ(nand_ramdisk_install("nand0", 1, blocks(17, 4)), -OS_EINVAL);
    EXPECT_EQ(nand_ramdisk_install("nand0", 1, {-block_size, 10 * block_size}), -OS_EINVAL);
    EXPECT_EQ(nand_ramdisk_install("nand1", 1, {}), -OS_ENODEV);
    // The smallest part that works: two superblocks and one data block for each copy.
    EXPECT_EQ(nand_ramdisk_install("nand0", 1, blocks(16, 4)), 0);
    const fs_open_device disk(fs_device_open("nandRAM0B"));
    fs_media_info media;
    ASSERT_EQ(fs_device_ioctl(disk.get(), FS_DEV_MEDIA, &media), 0);
    EXPECT_EQ(media.capacity, static_cast<std::uint64_t>(block_size));
    fs_device_uninstall("nandRAM0B");
}

} // namespace

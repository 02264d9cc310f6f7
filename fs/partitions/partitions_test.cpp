/*
 * Tests the partition functions on a disk of 64 MiB in memory, installed as "DH0". Its device
 * functions honour windows, so what a partition's device reads or writes can be compared with the
 * bytes of the whole disk. The tests follow a table from writing to the devices it brings up,
 * damage single copies of a GPT, and ask for plans that don't fit. The last one exchanges disk
 * images with sfdisk in both directions and so needs that program and a shell.
 */
#include "fs/partitions/partitions.h"

#include "fs/devices/devices.h"

#include <array>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <vector>

#include <gtest/gtest.h>

namespace {

constexpr std::int64_t mib = 1024 * 1024;

// A disk in memory that can lose a block.
struct memory_disk {
    std::vector<char> bytes;
    fs_window window;
};

// An empty window means the whole disk for "DH0" itself, but stays empty for a device that was
// made from another one. Without this difference, a hidden partition would show the entire disk.
fs_window window_of(dte &device) {
    const auto &disk = *static_cast<memory_disk *>(device.info.state);
    if (device.on_other || device.window.length > 0) return device.window;
    return {0, static_cast<std::int64_t>(disk.bytes.size())};
}

// Reading and writing share the bounds here and differ only in the copy they pass in. A request is
// cut at the end of the window: with a length of 10, an offset of 8 and a count of 5, it moves 2
// bytes. At or past the end it moves none and returns 0.
template <typename Copy>
std::int64_t transfer(dte &device, std::int64_t offset, std::size_t count, Copy copy) {
    auto &disk = *static_cast<memory_disk *>(device.info.state);
    const fs_window window = window_of(device);
    if (offset >= window.length) return 0;
    const auto moved =
        std::min<std::int64_t>(static_cast<std::int64_t>(count), window.length - offset);
    copy(&disk.bytes[static_cast<std::size_t>(window.start + offset)],
         static_cast<std::size_t>(moved));
    return moved;
}

constexpr blkdev_ops memory_disk_ops{
    .read =
        [](dte &device, std::int64_t offset, std::size_t count, void *buffer, int) {
            return transfer(device, offset, count,
                            [&](char *at, std::size_t size) { std::memcpy(buffer, at, size); });
        },
    .write =
        [](dte &device, std::int64_t offset, std::size_t count, const void *buffer, int) {
            return transfer(device, offset, count,
                            [&](char *at, std::size_t size) { std::memcpy(at, buffer, size); });
        },
    .ioctl = [](dte &device, std::uint32_t code, void *argument) -> int {
        switch (code) {
        case FS_DEV_READY: return 0;
        // The window belongs to the device and the bytes to the shared state, so several devices
        // can show different parts of one disk.
        case FS_DEV_SET_WINDOW: device.window = *static_cast<fs_window *>(argument); return 0;
        case FS_DEV_GET_WINDOW: *static_cast<fs_window *>(argument) = window_of(device); return 0;
        case FS_DEV_MEDIA:
            *static_cast<fs_media_info *>(argument) = {
                .capacity = static_cast<std::uint64_t>(window_of(device).length),
                .block_size = 512,
                .alignment = 4096,
                .flags = FS_MEDIA_PRESENT | FS_MEDIA_READABLE | FS_MEDIA_WRITABLE};
            return 0;
        default: return -OS_ENOTSUP;
        }
    },
};

class Partitions : public testing::Test {
  protected:
    void SetUp() override {
        disk.bytes.assign(64 * mib, 0);
        // The device keeps a pointer to the fixture's disk, so TearDown has to uninstall it before
        // that member is destroyed.
        ASSERT_EQ(fs_device_install("DH0", {.type = FS_TYPE_DISK, .state = &disk}, memory_disk_ops),
                  0);
    }
    void TearDown() override { fs_device_uninstall("DH0"); }

    void save(const std::string &path) const {
        std::ofstream(path, std::ios::binary)
            .write(disk.bytes.data(), static_cast<std::streamsize>(disk.bytes.size()));
    }
    // Reads into the buffer as it is, so the image must have the size that save() gave it. The
    // installed device sees the new bytes at once, as it works on the same buffer.
    void load(const std::string &path) {
        std::ifstream(path, std::ios::binary)
            .read(disk.bytes.data(), static_cast<std::streamsize>(disk.bytes.size()));
    }

    memory_disk disk;
};

// Starts stay 0, which lets the table code choose the places, and a size of -1 asks for the rest.
// There must be at least one size, because the first entry is marked as bootable.
partition_info plan(partition_table table, std::vector<std::int64_t> sizes) {
    partition_info info;
    info.table = table;
    for (const std::int64_t size : sizes) {
        info.entries.emplace_back();
        info.entries.back().size = size;
        info.entries.back().type = PART_FAT32;
        info.entries.back().name = "part_" + std::to_string(info.entries.size());
    }
    info.entries[0].bootable = true;
    return info;
}

TEST_F(Partitions, BecomeDevicesThatShowTheirPartOfTheDisk) {
    for (const auto table : {partition_table::mbr, partition_table::gpt}) {
        ASSERT_EQ(make_partitions("DH0", plan(table, {10 * mib, -1})), 0);
        partition_info info;
        ASSERT_EQ(load_partitions("DH0", &info), 0);
        EXPECT_EQ(info.table, table);
        ASSERT_EQ(info.entries.size(), 2U);
        EXPECT_EQ(info.entries[0].size, 10 * mib);
        EXPECT_TRUE(info.entries[0].bootable);
        // The second partition follows the first without a gap, 10 MiB after its start.
        EXPECT_EQ(info.entries[1].start, info.entries[0].start + 10 * mib);
        EXPECT_EQ(info.entries[1].device, "DH0B");

        dte *second = fs_device_open("DH0B");
        ASSERT_NE(second, nullptr);
        EXPECT_EQ(fs_device_write(second, 0, 5, "hello"), 5);
        // Written at offset 0 of the partition, the text has to turn up on the disk at the
        // partition's start.
        EXPECT_EQ(
            std::memcmp(&disk.bytes[static_cast<std::size_t>(info.entries[1].start)], "hello", 5),
            0);
        // A read right at the end of the partition gives 0 bytes, although the disk goes on behind
        // it.
        EXPECT_EQ(fs_device_read(second, info.entries[1].size, 1, disk.bytes.data()), 0);
        fs_device_close(second);
    }
    // A table with one partition less leaves nothing of the second one to be seen.
    ASSERT_EQ(make_partitions("DH0", plan(partition_table::mbr, {5 * mib})), 0);
    partition_info info;
    ASSERT_EQ(load_partitions("DH0", &info), 0);
    std::array<char, 8> bytes{};
    dte *second = fs_device_open("DH0B");
    ASSERT_NE(second, nullptr);
    // The device can still be opened, since loading empties its window and doesn't remove it.
    // Either no bytes or an error will do.
    EXPECT_LE(fs_device_read(second, 0, bytes.size(), bytes.data()), 0);
    fs_device_close(second);
}

TEST_F(Partitions, DamagedCopyOfAGptIsMended) {
    ASSERT_EQ(make_partitions("DH0", plan(partition_table::gpt, {10 * mib, 20 * mib})), 0);
    const auto whole = disk.bytes;
    // A damaged header, a damaged entry, a lost backup; the disk is as before after each load.
    for (const std::size_t where :
         {std::size_t{512 + 40}, std::size_t{1024 + 33}, whole.size() - 500}) {
        // An XOR with a value other than 0 changes the byte whatever it was, so the damage is real
        // in each round.
        disk.bytes[where] = static_cast<char>(disk.bytes[where] ^ 0x55);
        partition_info info;
        ASSERT_EQ(load_partitions("DH0", &info), 0) << where;
        EXPECT_EQ(info.entries.size(), 2U);
        // Comparing the whole disk shows that the load has written the damaged copy back exactly,
        // which also makes the disk ready for the next round.
        EXPECT_TRUE(disk.bytes == whole) << where;
    }
    // Both copies gone, but an MBR is there: it counts. An old GPT never wins over a new MBR.
    ASSERT_EQ(make_partitions("DH0", plan(partition_table::mbr, {-1})), 0);
    partition_info info;
    ASSERT_EQ(load_partitions("DH0", &info), 0);
    // Loading tries the GPT first, so this holds only if writing the MBR has left no GPT that can
    // still be read.
    EXPECT_EQ(info.table, partition_table::mbr);
}

TEST_F(Partitions, RefusesWhatDoesNotFitAndWritesNothing) {
    const auto before = disk.bytes;
    for (const auto table : {partition_table::mbr, partition_table::gpt}) {
        // Together 80 MiB on a disk of 64 MiB.
        EXPECT_EQ(make_partitions("DH0", plan(table, {40 * mib, 40 * mib})), -OS_EBADFORMAT);
        partition_info overlapping = plan(table, {10 * mib, 10 * mib});
        // The first partition needs 10 MiB, so a second one that insists on starting at 5 MiB
        // collides with it.
        overlapping.entries[1].start = 5 * mib;
        EXPECT_EQ(make_partitions("DH0", overlapping), -OS_EBADFORMAT);
    }
    EXPECT_TRUE(disk.bytes == before);
    partition_info info;
    // Neither a GPT nor an MBR is found on zeros, and the status is the one from the MBR, which is
    // tried last.
    EXPECT_EQ(load_partitions("DH0", &info), -OS_EBADFORMAT); // a blank disk
}

// What the unit writes is read by sfdisk, and the other way round.
TEST_F(Partitions, AgreeWithSfdisk) {
    const std::string image = testing::TempDir() + "partitions.img";
    const auto run = [](const std::string &command) { return std::system(command.c_str()); };
    for (const auto &[table, label] : {std::pair{partition_table::mbr, std::string("dos")},
                                       std::pair{partition_table::gpt, std::string("gpt")}}) {
        ASSERT_EQ(make_partitions("DH0", plan(table, {10 * mib, -1})), 0);
        save(image);
        EXPECT_EQ(run("sfdisk --verify " + image + " >" + image + ".txt 2>&1"), 0);
        EXPECT_EQ(run("sfdisk --dump " + image + " | grep -q 'label: " + label + "'"), 0);
        // Exactly two lines with a size, so no slot beyond the planned ones appears as a
        // partition.
        EXPECT_EQ(run("test $(sfdisk --dump " + image + " | grep -c 'size=') = 2"), 0);

        // In an MBR the type is given in hexadecimal, and c is 12, the value of PART_FAT32.
        const std::string type = label == "gpt" ? "EBD0A0A2-B9E5-4433-87C0-68B6B72699C7" : "c";
        // Only the GPT gets a third partition. Its type must not lead to a device, which the loop
        // at the end checks.
        const std::string another = label == "gpt" ? "size=4MiB,type=linux" : "";
        ASSERT_EQ(run("printf 'label: " + label + "\\nsize=8MiB,type=" + type +
                      "\\nsize=16MiB,type=" + type + "\\n" + another +
                      "\\n' | sfdisk --quiet --wipe always " + image),
                  0);
        load(image);
        // Other PCs claim the largest disk there can be in a GPT's first sector.
        if (label == "gpt") std::fill_n(&disk.bytes[446 + 12], 4, '\xFF');
        partition_info info;
        ASSERT_EQ(load_partitions("DH0", &info), 0) << label;
        EXPECT_EQ(info.table, table);
        ASSERT_GE(info.entries.size(), 2U);
        EXPECT_EQ(info.entries[1].size, 16 * mib);
        // The first partition starts at 1 MiB. In a GPT the first 34 sectors, 17408 bytes, are
        // taken, which leaves 1031168 and is above the limit of 1015808.
        EXPECT_GT(info.hole_size, mib - 32768); // disks keep texts there
        for (std::size_t i = 2; i < info.entries.size(); ++i)
            EXPECT_EQ(info.entries[i].device, ""); // somebody's data
    }
    std::remove(image.c_str());
}

} // namespace

/*
 * Checks the device table from the outside, with drivers made up for the purpose and with the RAM
 * disk. The fixture installs a disk with one partition on it, and its driver writes each open,
 * close and remove into a string, so that the tests can compare the order of events as text. The
 * other tests cover unit numbers, the geometry worked out from a size, and transfers through
 * windows.
 */
#include "fs/devices/devices.h"

#include "fs/ramdisk/ramdisk.h"

#include <array>
#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace {

// A disk that notes what its driver is asked for.
std::string calls;

// Transfers claim to have moved the full count without touching the buffer, so only the table's
// own checks can make them fail.
constexpr blkdev_ops noting_ops{
    .open =
        [](dte &device) {
            calls += std::string("open ") + device.name + " ";
            return 0;
        },
    .read = [](dte &, std::int64_t, std::size_t count, void *, int) -> std::int64_t {
        return static_cast<std::int64_t>(count);
    },
    .write = [](dte &, std::int64_t, std::size_t count, const void *, int) -> std::int64_t {
        return static_cast<std::int64_t>(count);
    },
    .close =
        [](dte &device) {
            calls += std::string("close ") + device.name + " ";
            return 0;
        },
    .remove = [](dte &device) { calls += std::string("remove ") + device.name + " "; },
};

// Filled by the monitor callback, which is a plain function pointer and can carry no state of its
// own.
std::string announced;
void note_device(const fs_device_record &device, bool arrived) {
    announced += (arrived ? "+" : "-") + device.name + " ";
}

// The partition is an alias of the disk. Both strings are emptied after the set-up, so a test sees
// just what it caused itself.
class Devices : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_EQ(fs_device_install("HDD0", {.type = FS_TYPE_DISK}, noting_ops), 0);
        ASSERT_EQ(fs_device_duplicate("HDD0P1", "hdd0"), 0);
        calls.clear();
        announced.clear();
    }
    // Takes the partition along. In a test that has uninstalled the disk already this finds
    // nothing, and the result is ignored.
    void TearDown() override { fs_device_uninstall("HDD0"); }
};

TEST_F(Devices, NamesAreUniqueWhateverTheirCase) {
    EXPECT_EQ(fs_device_install("hdd0", {}, noting_ops), -OS_EEXIST);
    // A name has to be shorter than os_name_size to leave room for its end; 32 characters are too
    // many.
    EXPECT_EQ(fs_device_install(std::string(32, 'x').c_str(), {}, noting_ops), -OS_EINVAL);
    int status = 0;
    EXPECT_EQ(fs_device_open("HDD1", &status), nullptr);
    EXPECT_EQ(status, -OS_ENODEV);
}

// Both opens give the same entry with two users. The driver hears of the first open and the last
// close only, under the disk's name, since an alias opens its parent in its place.
TEST_F(Devices, APartitionOpensItsDiskOnce) {
    dte *first = fs_device_open("HDD0P1");
    dte *second = fs_device_open("hdd0p1");
    ASSERT_EQ(first, second);
    fs_device_close(first);
    EXPECT_EQ(calls, "open HDD0 ");
    fs_device_close(second);
    EXPECT_EQ(calls, "open HDD0 close HDD0 ");
    // With no user left, another close is an error and doesn't reach the driver.
    EXPECT_EQ(fs_device_close(second), -OS_ENXIO);
}

TEST_F(Devices, ADiskThatGoesTakesItsPartitionsAlong) {
    ASSERT_EQ(fs_device_monitor(note_device, FS_TYPE_DISK, true), 0);
    // Adding the monitor reports what is there already. The partition matches the mask because an
    // alias takes over its original's type.
    EXPECT_EQ(announced, "+HDD0 +HDD0P1 ");
    announced.clear();

    std::array<char, 512> sector{};
    dte *partition = fs_device_open("HDD0P1");
    ASSERT_EQ(fs_device_read(partition, 0, sector.size(), sector.data()), 512);
    ASSERT_EQ(fs_device_uninstall("HDD0"), 0);
    // What lies on a device is announced as gone before the device itself.
    EXPECT_EQ(announced, "-HDD0P1 -HDD0 ");
    EXPECT_EQ(fs_device_open("HDD0"), nullptr);
    // The handle outlives the uninstall, as its entry stays reserved while it has a user, but it
    // can't be used for transfers.
    EXPECT_EQ(fs_device_read(partition, 0, sector.size(), sector.data()), -OS_EACCES);
    EXPECT_EQ(calls, "open HDD0 ");
    fs_device_close(partition);
    // The last close releases both entries, and the driver's remove runs once for the disk and
    // once for its alias.
    EXPECT_EQ(calls, "open HDD0 close HDD0 remove HDD0 remove HDD0P1 ");
    // Otherwise the installs of later tests would still reach note_device.
    EXPECT_EQ(fs_device_monitor(note_device, FS_TYPE_DISK, false), 0);
}

TEST_F(Devices, SuspendedWritesAndNamedSettings) {
    dte *disk = fs_device_open("HDD0");
    std::array<char, 512> sector{};
    std::uint32_t on = 1;
    // The suspension isn't taken back: it goes with the entry in TearDown, and a new entry starts
    // with a count of 0.
    ASSERT_EQ(fs_device_ioctl(disk, FS_DEV_SUSPEND_WRITES, &on), 0);
    EXPECT_EQ(fs_device_write(disk, 0, sector.size(), sector.data()), -OS_EACCES);
    EXPECT_EQ(fs_device_read(disk, 0, sector.size(), sector.data()), 512);

    fs_device_setting setting{"SPEED", "8"};
    EXPECT_EQ(fs_device_ioctl(disk, FS_DEV_GET_SETTING, &setting), -OS_ENOENT);
    ASSERT_EQ(fs_device_ioctl(disk, FS_DEV_SET_SETTING, &setting), 0);
    fs_device_setting found{"SPEED", ""};
    ASSERT_EQ(fs_device_ioctl(disk, FS_DEV_GET_SETTING, &found), 0);
    EXPECT_STREQ(found.value, "8");
    EXPECT_EQ(fs_device_ioctl(disk, FS_DEV_DROP_SETTING, &setting), 0);
    EXPECT_EQ(fs_device_ioctl(disk, FS_DEV_GET_SETTING, &found), -OS_ENOENT);
    fs_device_close(disk);
}

TEST(DeviceUnits, TheLowestFreeNumberOf64) {
    // Numbers of this group stay taken after the test, so the loop needs a group that nothing else
    // in the process uses.
    for (int i = 0; i < 64; ++i) ASSERT_EQ(fs_devnum_alloc(5), i);
    EXPECT_EQ(fs_devnum_alloc(5), -1);
    fs_devnum_free(3, 5);
    EXPECT_EQ(fs_devnum_alloc(5), 3);
    // A group out of range gets the same answer as a full one.
    EXPECT_EQ(fs_devnum_alloc(8), -1);
}

TEST(DeviceGeometry, SuitsTheSize) {
    // Static, so that the driver's function can read it without a capture; a lambda with captures
    // wouldn't convert to a function pointer.
    static std::uint64_t blocks = 0;
    constexpr blkdev_ops sized{.ioctl = [](dte &, std::uint32_t code, void *argument) {
        // Refusing FS_DEV_GEOMETRY as well makes the table work the shape out from the size.
        if (code != FS_DEV_MEDIA) return -OS_ENOTSUP;
        *static_cast<fs_media_info *>(argument) = {.capacity = blocks * 512, .block_size = 512};
        return 0;
    }};
    ASSERT_EQ(fs_device_install("SIZED", {.type = FS_TYPE_DISK}, sized), 0);
    dte *disk = fs_device_open("SIZED");
    const struct {
        std::uint64_t blocks;
        int heads, sectors, cylinders;
    } cases[] = {{400, 1, 2, 200},           {8095, 2, 16, 252},
                 {1'000'000, 16, 63, 992},   {16'450'559, 255, 63, 1023},
                 {16'450'560, 16, 63, 1024}, {1ULL << 33, 16, 63, 1024}};
    // 16'450'559 and 16'450'560 lie on both sides of the last limit: one block more, and the shape
    // falls back to 16 heads and 1024 cylinders.
    for (const auto &each : cases) {
        blocks = each.blocks;
        fs_geometry found;
        ASSERT_EQ(fs_device_get_geometry(disk, &found), 0);
        EXPECT_EQ(found.heads, each.heads);
        EXPECT_EQ(found.sectors, each.sectors);
        EXPECT_EQ(found.cylinders, each.cylinders);
        EXPECT_EQ(found.size, 512ULL * each.heads * each.sectors * each.cylinders);
    }
    fs_device_close(disk);
    fs_device_uninstall("SIZED");
}

TEST(RamDisk, MovesWholeSectorsInsideItsWindow) {
    EXPECT_EQ(ram_disk_install(1), -OS_EINVAL);
    ASSERT_EQ(ram_disk_install(0), 0);
    ASSERT_EQ(fs_device_duplicate("DR0P1", "DR0"), 0);
    dte *disk = fs_device_open("DR0");
    dte *part = fs_device_open("DR0P1");
    std::vector<char> data(40'000, 'x');

    EXPECT_EQ(fs_device_write(disk, 32'256, 1000, data.data()), 512); // the last of 32 KiB
    EXPECT_EQ(fs_device_write(disk, 32'768, 512, data.data()), 0);
    // Just whole sectors move: of 1000 bytes one sector of 512 fits.
    EXPECT_EQ(fs_device_read(disk, 0, 1000, data.data()), 512);
    EXPECT_EQ(fs_device_read(disk, 100, 512, data.data()), -OS_EINVAL);

    EXPECT_EQ(fs_device_read(part, 0, 512, data.data()), 0); // no window yet: nothing
    fs_window window{31'744, 1024};
    ASSERT_EQ(fs_device_ioctl(part, FS_DEV_SET_WINDOW, &window), 0);
    // Offset 512 in the window is 31'744 + 512 = 32'256 on the disk, where the x's were written.
    // The window ends 512 bytes later and cuts the 4096 down.
    ASSERT_EQ(fs_device_read(part, 512, 4096, data.data()), 512);
    EXPECT_EQ(data[0], 'x');
    // 32'000 + 1024 = 33'024 would reach beyond the 32'768 bytes of the disk.
    window = {32'000, 1024};
    EXPECT_EQ(fs_device_ioctl(part, FS_DEV_SET_WINDOW, &window), -OS_EINVAL);

    ram_disk_size size{4, 4096};
    EXPECT_EQ(fs_device_ioctl(part, FS_RAM_RESIZE, &size), -OS_EACCES);
    // 4 times 4096 makes 16'384 bytes, and only the disk itself may be resized, not a part of it.
    ASSERT_EQ(fs_device_ioctl(disk, FS_RAM_RESIZE, &size), 0);
    fs_media_info media;
    ASSERT_EQ(fs_device_ioctl(disk, FS_DEV_MEDIA, &media), 0);
    EXPECT_EQ(media.capacity, 16'384U);
    EXPECT_EQ(fs_device_read(part, 0, 512, data.data()), 0); // its window lies behind the end now
    fs_device_close(part);
    fs_device_close(disk);
    EXPECT_EQ(fs_device_uninstall("DR0"), 0);
}

} // namespace

/*
 * Drives the RAM disk through the file calls, from mounting to the errors of a refused write, a
 * missing device and a path without a device.
 */
#include "fs/devfs/devfs.h"

#include "fs/api/api.h"
#include "fs/ramdisk/ramdisk.h"
#include "runtime/threads/threads.h"

#include <array>

#include <gtest/gtest.h>

namespace {

TEST(DeviceFiles, ADiskReadsAndWritesLikeAFile) {
    ASSERT_EQ(ram_disk_install(0), 0);
    ASSERT_EQ(dev_fs_register(), 0);
    ASSERT_EQ(fs_mount("", "/DEVICE", "DEV_FS"), 0);

    std::array<char, 1024> sectors{'a'};
    const int file = posix::open("/device/dr0", posix::RDWR);
    ASSERT_GE(file, 0);
    EXPECT_EQ(posix::lseek(file, 512, 0), 512);
    EXPECT_EQ(posix::write(file, sectors.data(), sectors.size()), 1024);
    // 512 + 1024 written leaves the position at 1536, and 1024 back from there is 512 again, where
    // the 'a' went.
    EXPECT_EQ(posix::lseek(file, -1024, 1), 512);
    sectors.fill(0);
    EXPECT_EQ(posix::read(file, sectors.data(), 512), 512);
    EXPECT_EQ(sectors[0], 'a');
    EXPECT_EQ(posix::lseek(file, 0, 2), -1);
    fs_media_info media;
    EXPECT_EQ(posix::ioctl(file, FS_DEV_MEDIA, &media), 0);
    EXPECT_EQ(media.capacity, 32'768U);
    EXPECT_EQ(posix::close(file), 0);

    const int reader = posix::open("/DEVICE/DR0", posix::RDONLY);
    // The refusal comes from the file's own flags, before the device is asked.
    EXPECT_EQ(posix::write(reader, sectors.data(), 512), -1);
    EXPECT_EQ(os_error(), OS_EACCES);
    posix::close(reader);
    EXPECT_EQ(posix::open("/DEVICE/DR1", posix::RDONLY), -1);
    EXPECT_EQ(os_error(), OS_ENODEV);
    // Nothing follows the mount point here, so there is no device name to look up.
    EXPECT_EQ(posix::open("/DEVICE", posix::RDONLY), -1);
    EXPECT_EQ(os_error(), OS_EINVAL);
}

} // namespace

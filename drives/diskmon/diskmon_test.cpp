/*
 * Checks that the disk monitor tries again when a disk fails its first reads. A disk is formatted,
 * unplugged and plugged in again with few good reads left; it must be unmounted at first and
 * mounted after a wait.
 */
#include "drives/diskmon/diskmon.h"

#include "drives/setup/setup.h"
#include "fs/api/api.h"
#include "fs/fatdrive/fatdrive.h"
#include "fs/testing/cut_disk.h"

#include <gtest/gtest.h>

namespace {

constexpr std::uint64_t mib = 1 << 20;

// At first it fails to tell its partitions, or what lies there.
TEST(DiskMonitor, MountsADiskThatAnswersOnlyLater) {
    fs_init();
    fat_filesys_register();
    disk_mon_init();
    for (const int good_reads : {0, 2}) {
        testing_fat::cut_disk disk(16 * mib, "DH3");
        kernel::settle();
        ASSERT_EQ(mkfs_and_mount("DH3", *drv_config_lookup("DH3"), "late"), 0);
        disk.unplug();
        kernel::settle();
        ASSERT_FALSE(drv_is_mounted("hdd3"));

        disk.reads_left = good_reads;
        disk.plug_in();
        kernel::settle();
        EXPECT_FALSE(drv_is_mounted("hdd3")) << good_reads;
        // Has to be longer than the monitor's pause of ten seconds after an error.
        kernel::advance(31'000);
        EXPECT_TRUE(drv_is_mounted("hdd3")) << good_reads;
        disk.unplug();
        kernel::settle();
    }
}

} // namespace

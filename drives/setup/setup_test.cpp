/*
 * Tests how blank disks are divided, how the RAM disk is resized and serves as application drive,
 * and how record domains become tasks. The first test only computes plans. The second works on a
 * RAM disk with a FAT file system: it sets the roles, formats, writes a video configuration
 * through "/appdrive" and reads it back. The third changes the record plan that the whole process
 * shares, so its calls build on each other.
 */
#include "drives/setup/setup.h"

#include "drives/setup/plan.h"
#include "drives/setup/vidcfg.h"
#include "fs/api/api.h"
#include "fs/fatdrive/fatdrive.h"
#include "fs/posix/posix.h"
#include "fs/ramdisk/ramdisk.h"

#include <cstdio>
#include <string>

#include <gtest/gtest.h>

namespace {

constexpr std::int64_t mib = 1 << 20;
constexpr std::int64_t tib = std::int64_t{1} << 40;

TEST(DriveSetup, DividesBlankDisks) {
    struct plan_case {
        std::uint32_t flags;
        std::int64_t capacity;
        bool gpt;
        std::size_t partitions;
        std::int64_t first; // its size; -1 the whole disk
    };
    // 200 MiB is too small for two system parts of 128 MiB and is halved, and 6 partitions become
    // 4 without a GPT.
    constexpr plan_case cases[] = {
        {DRV_PLAN_AUTO, 500 * mib, false, 1, -1},
        {DRV_PLAN_AUTO, 3 * tib, true, 2, 3 * tib / 2},
        {DRV_PLAN_AUTO, 5 * tib, true, 3, 5 * tib / 3},
        {DRV_PLAN_SYSTEM, 200 * mib, false, 2, 100 * mib},
        {DRV_PLAN_SYSTEM, 1000 * mib, false, 3, 128 * mib},
        {DRV_PLAN_SYSTEM, 3 * tib, true, 4, 128 * mib},
        {6, 600 * mib, false, 4, 150 * mib},
        {6 | DRV_GPT, 600 * mib, true, 6, 100 * mib},
    };
    for (const plan_case &each : cases) {
        const partition_info plan =
            drv_partition_plan("DH0", {"DH0", "/hdd0", each.flags}, each.capacity);
        SCOPED_TRACE(std::to_string(each.flags) + " on " + std::to_string(each.capacity));
        EXPECT_EQ(plan.table, each.gpt ? partition_table::gpt : partition_table::mbr);
        ASSERT_EQ(plan.entries.size(), each.partitions);
        EXPECT_EQ(plan.entries.front().size, each.first);
        EXPECT_EQ(plan.entries.back().size, -1);
    }
}

// The RAM disk plays the application drive.
TEST(DriveSetup, RamDiskIsResizedAndServesItsRole) {
    fs_init();
    fat_filesys_register();
    ram_disk_install(0);
    // Set before the disk is mounted, because mounting is what points "/appdrive" at it. The three
    // spellings all become "rdd0".
    drv_set_role_drives("/rdd0/", "rdd0:", "rdd0");
    ASSERT_TRUE(config_ramdisk(0, 1024, 2));
    EXPECT_EQ(drv_ramdisk_blocks(0), 2048U);
    EXPECT_EQ(drv_root_ioctl("/rdd0"), 0);
    EXPECT_NE(drv_root_ioctl("hdd0"), 0);

    std::FILE *file = posix::fopen("/appdrive/etc/vidcfg/two.ini", "w");
    ASSERT_NE(file, nullptr);
    std::fputs("[description]\r\n  Two domains\r\n[partition 1]\r\nrecord_domain = 1\r\n"
               "[partition 2]\r\nrecord_domain = 3\r\nrecord_domain=3\r\n",
               file);
    std::fclose(file);
    const vidcfg found = vidcfg_read("/appdrive/etc/vidcfg/two.ini");
    EXPECT_EQ(found.description, "Two domains");
    EXPECT_EQ(found.plan.tasks, 2);
    // Domains 1 and 3 are bits 0 and 2: 1 + 4.
    EXPECT_EQ(found.plan.domains, 5U);

    ASSERT_TRUE(config_ramdisk(0, 512, 2)); // mounted and in use: it comes back empty
    posix::stat_record record;
    EXPECT_NE(posix::stat("/rdd0/etc", &record), 0);
    EXPECT_EQ(fs_umount("/rdd0"), 0);
}

TEST(DriveSetup, RealmsDecideWhichRecordTasksRun) {
    check_required_record_domains({2, 4, 2});
    EXPECT_EQ(drv_record_plan().tasks, 2);
    // Domains 2 and 4 are bits 1 and 3, 2 + 8; the repeated 2 adds no task.
    EXPECT_EQ(drv_record_plan().domains, 10U);
    check_required_record_domains({});
    // An empty list leaves the plan of the call before.
    EXPECT_EQ(drv_record_plan().tasks, 2);
}

} // namespace

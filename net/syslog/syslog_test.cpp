// The files of reported lines, on the small drive that also keeps the settings.
#include "net/syslog/syslog.h"

#include "board/eeprom/eeprom.h"
#include "fs/testing/cut_disk.h"
#include "fs/testing/fat_disk.h"
#include "fs/tree/tree.h"
#include "runtime/threads/errors.h"
#include "runtime/timers/timers.h"

#include <gtest/gtest.h>

namespace {

constexpr std::uint64_t drive_size = 4 << 20;

std::uint64_t free_room() {
    std::uint64_t free = 0;
    EXPECT_EQ(fs_control("/hdd0", FS_VOL_FREE_BYTES, &free), 0);
    return free;
}

TEST(SyslogFiles, LeaveRoomForOthersThroughTheYears) {
    testing_fat::register_fat();
    testing_fat::cut_disk disk(drive_size);
    ASSERT_EQ(fs_format("DC0", "FAT", "") + fs_mount("DC0", "/HDD0", "FAT"), 0);
    ASSERT_EQ(posix::mkdir("/hdd0/logs"), 0);
    std::strcpy(eeprom_boot.logdrive, "hdd0");
    const std::string day(100'000, 'x');
    const auto file = [](int number) { return "syslog-" + std::to_string(number) + ".txt"; };
    const auto has = [](const std::string &name) {
        posix::stat_record found;
        return posix::stat(("/hdd0/logs/" + name).c_str(), &found) == 0;
    };
    ASSERT_EQ(syslog_store("SYSLOG_202701.log", "of others"), 0);
    for (int number = 0; number < 60; ++number) {
        timer_set_wall_seconds(2'000'000'000 + static_cast<std::uint32_t>(number) * 86'400);
        ASSERT_EQ(syslog_store(file(number), day), 0) << number;
        ASSERT_GT(free_room(), drive_size / 8 - 2 * day.size()) << number;
    }
    EXPECT_FALSE(has(file(0)));
    EXPECT_TRUE(has(file(59)) && has(file(40)) && has("SYSLOG_202701.log"));

    int status = 0;
    for (int times = 0; times < 60 && status == 0; ++times)
        status = syslog_store("SYSLOG_202702.log", day);
    EXPECT_EQ(status, -OS_ENOSPC);
    EXPECT_GT(free_room(), day.size()) << "somebody babbles";
    EXPECT_TRUE(has(file(59)));

    // Others may have filled the drive: then a few lines a day cost nobody any.
    fs_deltree("/hdd0/logs");
    ASSERT_EQ(posix::mkdir("/hdd0/logs"), 0);
    ASSERT_EQ(testing_fat::write_file("/hdd0/others", std::string(free_room() - 300'000, 'x')), 0);
    for (int number = 0; number < 20; ++number) ASSERT_EQ(syslog_store(file(number), "a line"), 0);
    EXPECT_TRUE(has(file(0)));
    fs_umount("/HDD0");
}

} // namespace

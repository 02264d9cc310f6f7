/*
 * Checks the health figure against hand-made SMART data, then runs the drive manager over two fake
 * disks in simulated time. The disks sit in the device table and answer requests from plain
 * fields, which the test changes between steps. Hooks in drive_calls record the alarm and the
 * mails. The second test is one long story: each step builds on the sleep state, readings and
 * alarm that the steps before it left.
 */
#include "drives/manager/manager.h"

#include "drives/manager/smart.h"
#include "drives/services/services.h"
#include "fs/devices/devices.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "sysvars/registry/sysvars.h"

#include <map>
#include <string>

#include <gtest/gtest.h>

namespace {

// Slots are filled in order of id from byte 2 on, 12 bytes each, with the id first and the raw
// value at 5. The other bytes stay zero.
fs_smart_data smart_of(const std::map<int, std::uint32_t> &attributes) {
    fs_smart_data data{};
    std::size_t at = 2;
    for (const auto &[id, raw] : attributes) {
        data.at(at) = static_cast<std::uint8_t>(id);
        bytes::store_le32(&data.at(at + 5), raw);
        at += 12;
    }
    return data;
}

// With a raw value of 34 for id 5, 100 - 2 * 34 leaves 32, while 40 is past the limit and leaves
// the flat 30. Several losses multiply and round down: 30, 15, 7, then 4 in the last case.
TEST(DriveManager, JudgesHealth) {
    const struct {
        std::map<int, std::uint32_t> attributes;
        int health;
    } cases[] = {
        {{{9, 50'000}, {194, 35}}, 100},
        {{{5, 34}}, 32},
        {{{5, 40}}, 30},
        {{{5, 40}, {197, 10}}, 27},
        {{{198, 0xFFFFFFFF}}, 30},
        {{{5, 99}, {10, 99}, {184, 99}, {196, 99}}, 4},
    };
    for (const auto &each : cases) EXPECT_EQ(smart_health(smart_of(each.attributes)), each.health);
}

// A disk that does nothing but tell how it is.
struct disk {
    // The table gets a pointer to this object, by which control() finds its disk again, so it must
    // stay where it is while it is installed.
    explicit disk(const char *own) : name(own) {
        static constexpr blkdev_ops ops{.ioctl = control};
        EXPECT_EQ(fs_device_install(own, {.type = FS_TYPE_DISK | 0x10000, .state = this}, ops), 0);
    }
    ~disk() { fs_device_uninstall(name); }
    disk(const disk &) = delete;
    disk &operator=(const disk &) = delete;

    static int control(dte &device, std::uint32_t code, void *argument) {
        disk &own = *static_cast<disk *>(device.info.state);
        switch (code) {
        case FS_DEV_STANDBY: own.is_awake = false; return 0;
        case FS_DEV_WAKE: own.is_awake = true; return 0;
        case FS_DEV_ACTIVITY: return own.is_busy ? 1 : 0;
        case FS_DEV_CHECK: return own.is_dying ? -OS_EINVAL : 0;
        case FS_DEV_SMART:
            // Being asked wakes this disk, so a manager that asks a sleeping one has to send it
            // back to standby.
            own.is_awake = true;
            *static_cast<fs_smart_data *>(argument) = smart_of({{194, own.temperature}});
            return 0;
        default: return -OS_ENOTSUP;
        }
    }

    const char *name;
    bool is_awake = true;
    bool is_busy = false;
    bool is_dying = false;
    std::uint32_t temperature = 30;
};

bool is_failing = false;
std::string mails;
bool takes_mails = false;

constexpr std::int64_t minute = 60'000;

TEST(DriveManager, LooksAfterDisks) {
    drive_calls.disk_failure = [](bool failing) { is_failing = failing; };
    drive_calls.send_mail = [](const std::string &address, const std::string &,
                               const std::string &subject, const std::string &) {
        if (takes_mails) mails += address + ": " + subject + "\n";
        return takes_mails ? 0 : -1;
    };
    drive_mgr_settings_init();
    set_sysvar("drive_active_timeout", "5");
    set_sysvar("drive_temp_thresh", "55");
    set_sysvar("maintainer", "joe@site");
    disk first("DH0");
    disk second("DH1");
    second.is_busy = true;
    drive_mgr_start();
    kernel::advance(3 * minute);
    EXPECT_TRUE(first.is_awake);
    EXPECT_EQ(drive_mgr_attribute("DH0", 194), 30U);
    EXPECT_FALSE(drive_mgr_attribute("DH0", 5));

    // Idle ones sleep until somebody needs them, and are seldom asked how they are.
    kernel::advance(3 * minute);
    EXPECT_FALSE(first.is_awake);
    EXPECT_TRUE(second.is_awake);
    drive_mgr_access("DH0", true);
    kernel::settle();
    EXPECT_TRUE(first.is_awake);
    kernel::advance(10 * minute);
    EXPECT_TRUE(first.is_awake);
    drive_mgr_access("DH0", false);
    kernel::advance(minute);
    EXPECT_FALSE(first.is_awake);
    // The change shows only when DH0 is asked again, which must fall in the last 6 of these 121
    // minutes.
    first.temperature = 20;
    kernel::advance(115 * minute);
    EXPECT_EQ(drive_mgr_attribute("DH0", 194), 30U);
    kernel::advance(6 * minute);
    EXPECT_EQ(drive_mgr_attribute("DH0", 194), 20U);
    EXPECT_FALSE(first.is_awake);

    // One disk that recovers doesn't end the alarm of the other.
    first.is_busy = true;
    // Two causes at once: the failed check of DH0, and 60 in DH1 against a threshold of 55. Mails
    // are refused for now.
    first.is_dying = true;
    second.temperature = 60;
    kernel::advance(3 * minute);
    EXPECT_TRUE(is_failing);
    second.temperature = 50;
    takes_mails = true; // they are late, but come
    kernel::advance(3 * minute);
    EXPECT_TRUE(is_failing);
    EXPECT_EQ(mails, "joe@site: Disk DH0 is about to fail\n");
    set_sysvar("drive_standby", "8");
    kernel::advance(3 * minute);
    EXPECT_FALSE(first.is_awake);
    // DH1 has cooled to 50, so with DH0 gone no cause is left.
    fs_device_uninstall("DH0");
    kernel::advance(minute);
    EXPECT_FALSE(is_failing);
}

} // namespace

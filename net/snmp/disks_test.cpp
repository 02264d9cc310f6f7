#include "net/snmp/mib.h"

#include "fs/devices/devices.h"
#include "fs/qos/qos.h"

#include <gtest/gtest.h>

namespace {

TEST(SnmpDisks, RatesOfReadingAndWritingTakeTurns) {
    constexpr blkdev_ops ops{.ioctl = [](dte &, std::uint32_t code, void *argument) {
        if (code != FS_DEV_QOS) return -OS_ENOTSUP;
        constexpr std::uint64_t kib = 1024;
        *static_cast<disk_qos_report *>(argument) = {
            .read = {6 * kib, 8 * kib, 10 * kib, 12 * kib, 14 * kib},
            .written = {7 * kib, 9 * kib, 11 * kib, 13 * kib, 15 * kib}};
        return 0;
    }};
    ASSERT_EQ(fs_device_install("DH0", {.type = FS_TYPE_DISK}, ops), 0);
    int seen = 0;
    for (const snmp::object &each : snmp::disk_groups()[0].objects) {
        const auto [table, entry, column] = each.place;
        if (table != 2 || column < 6 || column > 15) continue;
        ++seen;
        EXPECT_EQ(each.get(0), snmp::value(std::int64_t{column})) << int{column};
    }
    EXPECT_EQ(seen, 10);
    fs_device_uninstall("DH0");
}

} // namespace

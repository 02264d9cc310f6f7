/*
 * Takes one disk through registration, a transfer and an idle period on a clock that the test
 * moves itself, and checks the rates that come out.
 */
#include "fs/qos/qos.h"

#include "platform/kernel/kernel.h"
#include "runtime/threads/errors.h"
#include "runtime/timers/timers.h"

#include <gtest/gtest.h>

namespace {

TEST(DiskQos, TenSecondsOfTransfersBecomeRates) {
    timer_init();
    timer_set_wall_seconds(1'000'000);
    disk_qos_stats disk;
    disk_qos_report report;
    EXPECT_EQ(disk_qos_get_stats(&disk, &report), -OS_ENXIO);
    disk_qos_register(&disk);
    kernel::advance(10'000);
    // At 48000 ticks per millisecond this is 500 ms.
    constexpr std::uint32_t half_a_second = 24'000'000;
    const std::uint32_t start = 0xFFFFFF00;           // the counter wraps while the disk works
    disk_qos_update(&disk, start, start, 777, false); // no time, no count
    disk_qos_update(&disk, start, start + half_a_second, 5'000'000, false);
    kernel::advance(10'000);
    ASSERT_EQ(disk_qos_get_stats(&disk, &report), 0);
    EXPECT_EQ(report.bytes_read, 5'000'000U);
    EXPECT_EQ(report.seconds, 20U);
    // 5,000,000 bytes in ten seconds are 500,000 a second, and smoothing from 0 takes a tenth of
    // that. Half a second at work in ten multiplies the rate by 20; a tenth of the result is the
    // peak.
    EXPECT_NEAR(report.read.rate, 500'000, 1'000);
    EXPECT_NEAR(report.read.smoothed_rate, 50'000, 100);
    EXPECT_NEAR(report.read.busy_rate, 10'000'000, 20'000);
    EXPECT_NEAR(report.read.peak_busy_rate, 1'000'000, 2'000);
    EXPECT_EQ(report.written.rate, 0U);

    kernel::advance(10'000); // idle: the rates stand
    disk_qos_get_stats(&disk, &report);
    EXPECT_NEAR(report.read.rate, 500'000, 1'000);
    disk_qos_unregister(&disk);
}

} // namespace

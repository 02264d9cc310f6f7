// How fast each disk is: its driver reports every transfer, and every ten seconds the reports turn
// into rates for the drive pages and commands.
//
// Drivers report from any thread. Registering starts the evaluation, in the once-a-second thread.
#pragma once

#include <cstdint>

// The disk drivers' control code for a disk_qos_report.
inline constexpr std::uint32_t FS_DEV_QOS = 0x803C2001;

// Bytes per second of the last ten seconds with any transfer.
struct disk_qos_rates {
    std::uint64_t rate = 0;
    std::uint64_t smoothed_rate = 0;
    std::uint64_t busy_rate = 0; // while the disk was at work
    std::uint64_t smoothed_busy_rate = 0;
    std::uint64_t peak_busy_rate = 0; // the largest smoothed one
};

// One in each disk's record, owned by the driver.
struct disk_qos_stats {
    struct direction {
        std::uint64_t bytes = 0;
        std::uint64_t period_bytes = 0;
        std::uint64_t period_ticks = 0; // at work
        disk_qos_rates rates;
    };
    direction read;
    direction written;
    std::uint64_t created = 0;     // milliseconds
    std::uint32_t last_sample = 0; // chip ticks
    bool registered = false;
};

void disk_qos_register(disk_qos_stats *stats);
void disk_qos_unregister(disk_qos_stats *stats);

// Taken before and after a transfer.
std::uint32_t disk_qos_timestamp();
void disk_qos_update(disk_qos_stats *stats, std::uint32_t start, std::uint32_t end,
                     std::uint32_t bytes, bool written);

struct disk_qos_report {
    std::uint64_t bytes_read = 0;
    std::uint64_t bytes_written = 0;
    std::uint32_t seconds = 0; // since the disk was registered
    disk_qos_rates read;
    disk_qos_rates written;
};
// 0, or -OS_ENXIO for a disk that isn't registered.
int disk_qos_get_stats(const disk_qos_stats *stats, disk_qos_report *report);

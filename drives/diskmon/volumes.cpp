/*
 * Gives the disk monitors their event queue and the steps for finding, mounting and unmounting
 * what lies on a disk. A monitor's task takes an event from the queue, gets device names from
 * find_volumes and passes them to mount_volume one by one; unmount_disk undoes that when the disk
 * goes. Which mounts belong to a disk is told from the device names alone.
 */
#include "drives/diskmon/volumes.h"

#include "fs/api/api.h"
#include "fs/partitions/partitions.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <cctype>
#include <utility>

namespace {

// "DH1A" lies on "DH1", "DH10" doesn't.
bool lies_on(const std::string &device, const std::string &disk) {
    return device.starts_with(disk) &&
           (device.size() == disk.size() ||
            std::isdigit(static_cast<unsigned char>(device[disk.size()])) == 0);
}

} // namespace

void device_queue::post(device_event event) {
    {
        const std::lock_guard hold(lock_);
        events_.push_back(std::move(event));
    }
    // Comes after the event is in the queue: each count of the semaphore stands for one queued
    // event, so whoever wakes up finds one.
    os_sem_post(&waiting_);
}

device_event device_queue::take() {
    return *take_within(-1);
}

std::optional<device_event> device_queue::take_within(std::int64_t ticks) {
    // A successful wait has claimed one event, so front() needs no test for an empty queue. The
    // lock is taken afterwards, or post couldn't add anything during the wait.
    if (os_sem_timedwait(&waiting_, ticks) != 0) return std::nullopt;
    const std::lock_guard hold(lock_);
    device_event event = std::move(events_.front());
    events_.pop_front();
    return event;
}

int find_volumes(const char *monitor, const fs_device_record &disk,
                 std::vector<std::string> *volumes) {
    const char *const name = disk.name.c_str();
    partition_info table;
    const int status = load_partitions(name, &table);
    if (status == 0) {
        for (const partition_entry &each : table.entries)
            if (!each.device.empty()) volumes->push_back(each.device);
        return 0;
    }
    // A disk without a table may be one single file system, so it is listed itself. For NAND the
    // same answer stays an error.
    if (status == -OS_EBADFORMAT && !fs_is_nand(disk.type)) {
        volumes->push_back(disk.name);
        return 0;
    }
    if (status == -OS_EBADFORMAT)
        log_printf(LOG_DEBUG, "%s: NLBA device %s, no partition table\r\n", monitor, name);
    else
        log_printf(LOG_DEBUG, "%s: Disk %s, error loading partition table, %s%s\r\n", monitor, name,
                   os_error_text(-status), status == -OS_EMEDIACHANGED ? ", retrying" : "");
    return status;
}

int mount_volume(const char *monitor, const std::string &device, const drv_config &config) {
    const int status = mount_drive(device, config);
    if (status != 0)
        log_printf(LOG_DEBUG, "%s: FAT mount failed for device %s, %s\r\n", monitor, device.c_str(),
                   os_error_text(-status));
    else
        log_printf(LOG_DEBUG, "%s: Disk drive %s mounted as %s using FAT\r\n", monitor,
                   device.c_str(), drv_mount_point(device, config).c_str());
    return status;
}

bool is_in_use(const std::string &disk) {
    return std::ranges::any_of(fs_get_mount_list(),
                               [&](const auto &each) { return lies_on(each.device, disk); });
}

void unmount_disk(const char *monitor, const std::string &disk,
                  const std::vector<std::string> &others) {
    const auto mounts = fs_get_mount_list();
    // Backwards, so that a later mount goes before one it may depend on. The loop runs over a copy
    // of the list, which fs_umount doesn't change.
    for (auto each = mounts.rbegin(); each != mounts.rend(); ++each) {
        if (!lies_on(each->device, disk) && std::ranges::find(others, each->device) == others.end())
            continue;
        log_printf(LOG_DEBUG, "%s: unmounting, devname = %s mountname = %s\n", monitor,
                   each->device.c_str(), each->mount_point.c_str());
        fs_umount(each->mount_point.c_str());
    }
    // The partitions go last, when nothing mounted should need them any more.
    unload_partitions(disk.c_str());
}

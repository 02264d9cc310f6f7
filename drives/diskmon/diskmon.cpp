#include "drives/diskmon/diskmon.h"

#include "board/hwconfig/hwconfig.h"
#include "drives/setup/setup.h"
#include "fs/api/api.h"
#include "fs/devices/devices.h"
#include "fs/nandram/nandram.h"
#include "fs/partitions/partitions.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"

#include <algorithm>
#include <cctype>
#include <deque>
#include <mutex>
#include <utility>

namespace {

// Attachments that other monitors look after.
constexpr std::uint32_t attachment = 0x000F0000;
constexpr std::uint32_t usb = 0x00040000;
constexpr std::uint32_t ethernet = 0x00060000;
constexpr std::uint32_t kind_mask_disk = 0x100;
constexpr std::uint32_t kind_mask_nand = 0xA00;

struct device_event {
    fs_device_record device;
    bool arrived;
};

struct {
    std::mutex lock; // of the queue
    std::deque<device_event> queue;
    os_sem waiting;
} monitor;

void post(const fs_device_record &device, bool arrived) {
    {
        const std::lock_guard hold(monitor.lock);
        monitor.queue.push_back({device, arrived});
    }
    os_sem_post(&monitor.waiting);
}

void on_device(const fs_device_record &device, bool arrived) {
    const std::uint32_t attached = device.type & attachment;
    if (attached == usb || attached == ethernet || !device.parent.empty()) return;
    // These are mounted with the NAND device that keeps them.
    if (fs_type_matches(FS_TYPE_NAND_RAM_DISK, device.type)) return;
    post(device, arrived);
}

// "DH1A" lies on "DH1", "DH10" doesn't.
bool lies_on(const std::string &device, const std::string &disk) {
    return device.starts_with(disk) &&
           (device.size() == disk.size() ||
            std::isdigit(static_cast<unsigned char>(device[disk.size()])) == 0);
}

void unmount_all(const std::string &disk) {
    const auto ram_disks = nand_ramdisk_list(disk);
    const auto mounts = fs_get_mount_list();
    for (auto each = mounts.rbegin(); each != mounts.rend(); ++each) {
        if (!lies_on(each->device, disk) &&
            std::ranges::find(ram_disks, each->device) == ram_disks.end())
            continue;
        log_printf(LOG_DEBUG, "DISK_MON: unmounting, devname = %s mountname = %s\n",
                   each->device.c_str(), each->mount_point.c_str());
        fs_umount(each->mount_point.c_str());
    }
    unload_partitions(disk.c_str());
}

// The card that a new machine comes with is blank.
bool is_new_card(const std::string &device) {
    return device.starts_with("DM0") && hw_has_new_card();
}

bool mount(const std::string &device, const drv_config &config) {
    const int status = mount_drive(device, config);
    if (status != 0)
        log_printf(LOG_DEBUG, "DISK_MON: FAT mount failed for device %s, %s\r\n", device.c_str(),
                   os_error_text(-status));
    else
        log_printf(LOG_DEBUG, "DISK_MON: Disk drive %s mounted as %s using FAT\r\n", device.c_str(),
                   drv_mount_point(device, config).c_str());
    return status == 0;
}

void mount_or_prepare(const std::string &device) {
    const auto config = drv_config_lookup(device);
    if (!config) {
        log_printf(LOG_DEBUG, "DISK_MON: Disk device %s, no mount info\r\n", device.c_str());
        return;
    }
    const bool new_card = is_new_card(device);
    const bool prepare = new_card || (config->flags & DRV_FORMAT_ON_FAILURE) != 0;
    const bool mounted =
        mount(device, *config) || (prepare && format_and_mount(device, *config) == 0);
    if (new_card && mounted) hw_card_is_ready();
}

void mount_all(const fs_device_record &device) {
    const std::string &name = device.name;
    partition_info table;
    const int status = load_partitions(name.c_str(), &table);
    if (status == 0) {
        for (const partition_entry &each : table.entries)
            if (!each.device.empty()) mount_or_prepare(each.device);
    } else if (status == -OS_EMEDIACHANGED) {
        log_printf(LOG_DEBUG, "DISK_MON: Disk %s, error loading partition table, %s, retrying\r\n",
                   name.c_str(), os_error_text(-status));
        OS_SLEEP(1);
        post(device, true);
    } else if (status == -OS_EBADFORMAT && fs_is_nand(device.type)) {
        log_printf(LOG_DEBUG, "DISK_MON: NLBA device %s, no partition table\r\n", name.c_str());
    } else if (status == -OS_EBADFORMAT) {
        mount_or_prepare(name); // the file system may have the whole device
    } else {
        log_printf(LOG_DEBUG, "DISK_MON: Disk %s, error loading partition table, %s\r\n",
                   name.c_str(), os_error_text(-status));
    }
}

void monitor_task(std::intptr_t, void *) {
    for (;;) {
        OS_SEM_WAIT(&monitor.waiting);
        device_event event;
        {
            const std::lock_guard hold(monitor.lock);
            event = std::move(monitor.queue.front());
            monitor.queue.pop_front();
        }
        if (event.arrived)
            mount_all(event.device);
        else
            unmount_all(event.device.name);
    }
}

} // namespace

void disk_mon_init() {
    OS_SEM_CREATE(&monitor.waiting, "DISK_MON", 0);
    create_task("DISK_MON", monitor_task, 0, nullptr, 32 * 1024, 10);
    fs_device_monitor(on_device, kind_mask_disk, true);
    fs_device_monitor(on_device, kind_mask_nand, true);
}

#include "drives/diskmon/diskmon.h"

#include "board/hwconfig/hwconfig.h"
#include "drives/diskmon/volumes.h"
#include "fs/nandram/nandram.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"

#include <algorithm>
#include <atomic>
#include <map>

namespace {

// Attachments that other monitors look after.
constexpr std::uint32_t attachment = 0x000F0000;
constexpr std::uint32_t usb = 0x00040000;
constexpr std::uint32_t ethernet = 0x00060000;
constexpr std::uint32_t kind_mask_disk = 0x100;
constexpr std::uint32_t kind_mask_nand = 0xA00;

constexpr const char *log_name = "DISK_MON";

// Each disk has its own, with a thread: one that is dying may answer after minutes, and nobody
// waits for that, least of all the application drive.
struct disk_events {
    device_queue queue{log_name};
    std::atomic<bool> is_tried{false};
};
os_guarded<std::map<std::string, disk_events>> &all_events() {
    static os_guarded<std::map<std::string, disk_events>> events(log_name);
    return events;
}

void monitor_task(std::intptr_t, void *events);

device_queue &events_of(const std::string &disk) {
    const auto all = all_events().lock();
    const auto [own, is_new] = all->try_emplace(disk);
    if (is_new) create_task(log_name, monitor_task, 0, &own->second, 32 * 1024, 10);
    return own->second.queue;
}

void on_device(const fs_device_record &device, bool arrived) {
    const std::uint32_t attached = device.type & attachment;
    if (attached == usb || attached == ethernet || !device.parent.empty()) return;
    // These are mounted with the NAND device that keeps them.
    if (fs_type_matches(FS_TYPE_NAND_RAM_DISK, device.type)) return;
    events_of(device.name).post({device, arrived});
}

// The card that a new machine comes with is blank.
bool is_new_card(const std::string &device) {
    return device.starts_with("DM0") && hw_has_new_card();
}

int mount_or_prepare(const std::string &device) {
    const auto config = drv_config_lookup(device);
    if (!config) {
        log_printf(LOG_DEBUG, "DISK_MON: Disk device %s, no mount info\r\n", device.c_str());
        return -OS_ENOENT;
    }
    const bool new_card = is_new_card(device);
    const bool prepare = new_card || (config->flags & DRV_FORMAT_ON_FAILURE) != 0;
    int status = mount_volume(log_name, device, *config);
    if (status != 0 && prepare) status = format_and_mount(device, *config);
    if (new_card && status == 0) hw_card_is_ready();
    return status;
}

// A disk that answers with errors may be starting, or have a loose cable.
bool may_pass(int status) {
    return status == -OS_EIO || status == -OS_ENXIO || status == -OS_EMEDIACHANGED;
}

struct present_disk {
    fs_device_record device;
    bool is_known = false;            // its table has been read
    std::vector<std::string> volumes; // that wait to be mounted
};

// 0, or an error that may pass.
int mount_disk(present_disk &disk) {
    if (!disk.is_known) {
        if (is_in_use(disk.device.name)) return 0; // somebody has formatted it meanwhile
        const int status = find_volumes(log_name, disk.device, &disk.volumes);
        if (may_pass(status)) return status;
        disk.is_known = true;
    }
    int last_error = 0;
    std::erase_if(disk.volumes, [&](const std::string &each) {
        const int status = mount_or_prepare(each);
        if (may_pass(status)) last_error = status;
        return !may_pass(status);
    });
    return last_error;
}

void monitor_task(std::intptr_t, void *events) {
    disk_events &own = *static_cast<disk_events *>(events);
    const std::int64_t patience = 10 * os_ticks_per_second(); // a start waits for a minute
    present_disk disk;
    for (std::int64_t pause = -1;;) {
        if (const auto event = own.queue.take_within(pause)) {
            pause = -1;
            if (!event->arrived) {
                const std::string &name = event->device.name;
                unmount_disk(log_name, name, nand_ramdisk_list(name));
                continue;
            }
            disk = {event->device, false, {}};
        }
        const int status = mount_disk(disk);
        if (status != -OS_EMEDIACHANGED) own.is_tried = true;
        pause = status == 0 ? -1 : status == -OS_EMEDIACHANGED ? 1 : patience;
    }
}

} // namespace

void disk_mon_init() {
    fs_device_monitor(on_device, kind_mask_disk, true);
    fs_device_monitor(on_device, kind_mask_nand, true);
}

bool disk_mon_has_tried_all() {
    const auto all = all_events().lock();
    return std::ranges::all_of(*all, [](const auto &each) { return each.second.is_tried.load(); });
}

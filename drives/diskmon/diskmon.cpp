#include "drives/diskmon/diskmon.h"

#include "board/hwconfig/hwconfig.h"
#include "drives/diskmon/volumes.h"
#include "fs/nandram/nandram.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"

#include <map>

namespace {

// Attachments that other monitors look after.
constexpr std::uint32_t attachment = 0x000F0000;
constexpr std::uint32_t usb = 0x00040000;
constexpr std::uint32_t ethernet = 0x00060000;
constexpr std::uint32_t kind_mask_disk = 0x100;
constexpr std::uint32_t kind_mask_nand = 0xA00;

constexpr const char *log_name = "DISK_MON";

void monitor_task(std::intptr_t, void *events);

// Each disk has its own, with a thread: one that is dying may answer after minutes, and nobody
// waits for that, least of all the application drive.
device_queue &events_of(const std::string &disk) {
    static os_guarded<std::map<std::string, device_queue>> queues(log_name);
    const auto all = queues.lock();
    const auto [own, is_new] = all->try_emplace(disk, log_name);
    if (is_new) create_task(log_name, monitor_task, 0, &own->second, 32 * 1024, 10);
    return own->second;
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

void mount_or_prepare(const std::string &device) {
    const auto config = drv_config_lookup(device);
    if (!config) {
        log_printf(LOG_DEBUG, "DISK_MON: Disk device %s, no mount info\r\n", device.c_str());
        return;
    }
    const bool new_card = is_new_card(device);
    const bool prepare = new_card || (config->flags & DRV_FORMAT_ON_FAILURE) != 0;
    const bool mounted = mount_volume(log_name, device, *config) ||
                         (prepare && format_and_mount(device, *config) == 0);
    if (new_card && mounted) hw_card_is_ready();
}

void monitor_task(std::intptr_t, void *events) {
    device_queue &own = *static_cast<device_queue *>(events);
    for (;;) {
        device_event event = own.take();
        const std::string &disk = event.device.name;
        if (!event.arrived) {
            unmount_disk(log_name, disk, nand_ramdisk_list(disk));
            continue;
        }
        std::vector<std::string> volumes;
        if (find_volumes(log_name, event.device, &volumes) == -OS_EMEDIACHANGED) {
            OS_SLEEP(1);
            own.post(event);
        }
        for (const std::string &each : volumes) mount_or_prepare(each);
    }
}

} // namespace

void disk_mon_init() {
    fs_device_monitor(on_device, kind_mask_disk, true);
    fs_device_monitor(on_device, kind_mask_nand, true);
}

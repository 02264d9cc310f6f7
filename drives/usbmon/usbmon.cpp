/*
 * Mounts and unmounts USB disks from a single task, which is fed by a queue. Arrivals and
 * departures from the device monitor go into it, and so do the pairs that usb_mon_remount posts,
 * so work on drives never overlaps. An arrival that can't be mounted yet goes back into the queue
 * until its tries run out.
 */
#include "drives/usbmon/usbmon.h"

#include "drives/diskmon/volumes.h"
#include "drives/usbmon/buses.h"
#include "fs/api/api.h"
#include "fs/chkdsk/chkdsk.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <algorithm>

namespace {

constexpr std::uint32_t usb_disk = 0x00040100;
constexpr const char *log_name = "USB_MON";
constexpr int tries_a_second = 4;
// 240 tries, a quarter of a second apart: at least a minute.
constexpr int most_tries = 60 * tries_a_second;

usb_naming name_of;
void (*tell_change)();

device_queue &devices() {
    static device_queue queue(log_name);
    return queue;
}

void on_device(const fs_device_record &device, bool arrived) {
    // Records with a parent are skipped; mount_all looks for the volumes of a disk itself.
    if (device.parent.empty()) devices().post({device, arrived});
}

// False: later.
bool mount_all(const device_event &event) {
    const fs_device_record &disk = event.device;
    std::vector<std::string> volumes;
    if (find_volumes(log_name, disk, &volumes) == -OS_EMEDIACHANGED) return false;
    // Somebody may have formatted and mounted it meanwhile.
    const auto is_mounted = [](const std::string &volume) {
        return !fs_get_mount_list(volume.c_str()).empty();
    };
    // Also true when no volumes were found: the event is then done, with nothing to mount.
    if (std::ranges::all_of(volumes, is_mounted)) return true;
    // Blanks the name of an earlier round before the lookup, whose mount is handed to name_of as
    // the default.
    drv_set_mount(disk.name, "");
    const auto by_socket = drv_config_lookup(disk.name);
    const std::string name = name_of({disk.name, by_socket ? by_socket->mount : std::string(),
                                      os_current_time() - event.since, event.tries >= most_tries});
    if (name.empty()) return false;
    drv_set_mount(disk.name, name);
    const auto config = drv_config_lookup(disk.name);
    if (!config) {
        log_printf(LOG_DEBUG, "USB_MON: Disk device %s, no mount info\r\n", disk.name.c_str());
        return true;
    }
    for (const std::string &each : volumes) mount_volume(log_name, each, *config);
    return true;
}

// A drive that isn't ready doesn't keep the others waiting.
void monitor_task(std::intptr_t, void *) {
    for (;;) {
        device_event event = devices().take();
        if (!event.arrived) {
            unmount_disk(log_name, event.device.name);
        } else if (!mount_all(event) && event.tries < most_tries) {
            // Back to the end of the queue, so that other drives get their turn between two tries.
            // After the last try a failure no longer leads here, and the event counts as handled.
            OS_SLEEP(os_ticks_per_second() / tries_a_second);
            // After a power cut the application drive may be checked for longer.
            if (chkdsk_in_progress() == 0) ++event.tries;
            devices().post(std::move(event));
            continue;
        }
        tell_change();
        if (event.handled != nullptr) os_sem_post(event.handled.get());
    }
}

} // namespace

void usb_mon_init(usb_naming naming, void (*changed)()) {
    usb_buses_init();
    // Both pointers must be set before the task starts, as it calls them without a check.
    name_of = naming;
    tell_change = changed;
    log_printf(LOG_DEBUG, "USB_MON: init usb monitor\n");
    devices();
    create_task(log_name, monitor_task, 0, nullptr, 32 * 1024, 8);
    fs_device_monitor(on_device, usb_disk, true);
    log_printf(LOG_DEBUG, "USB_MON: usb monitor init OK\n");
}

int usb_mon_remount(const std::string &device) {
    const auto disks = fs_get_device_list(usb_disk, true);
    const auto disk = std::ranges::find(disks, device, &fs_device_record::name);
    if (disk == disks.end()) return -OS_ENODEV;
    // Shared with the event: after a timeout this function returns while the task may still post
    // the semaphore later.
    const auto handled = std::make_shared<os_sem>();
    OS_SEM_CREATE(handled.get(), log_name, 0);
    // The order matters: the drive is unmounted first, then mounted under its present name. Only
    // the second event carries the semaphore, so the wait covers both.
    devices().post({*disk, false});
    devices().post({*disk, true, 0, handled});
    const int patience = 120 * os_ticks_per_second();
    return os_sem_timedwait(handled.get(), patience) == 0 ? 0 : -OS_ETIMEDOUT;
}

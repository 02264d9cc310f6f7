/*
 * Carries out the public operations on partition tables: it opens a device by name, checks that it
 * is a disk or a NAND device that answers, and hands it to the code for its kind of table. Loading
 * goes one step further and brings the device table in line with what was read. On a disk each
 * slot has a device named after the disk and a letter, which shows the partition through a window
 * and is emptied, not removed, when the slot is unused. On NAND devices the RAM disk code takes
 * over at that point.
 */
#include "fs/partitions/partitions.h"

#include "fs/partitions/internal.h"
#include "runtime/logger/logger.h"

#include <cstring>

using namespace partitions;

namespace {

constexpr int most_partitions = 26; // 'A' to 'Z'
constexpr std::size_t longest_name = 30;

// What every operation asks before it touches a table.
int check_disk(const char *caller, dte *device) {
    if (!fs_is_disk(device->info.type) && !fs_is_nand(device->info.type)) {
        log_printf(LOG_DEBUG, "PART_MGR: %s, ENOTBLK, devtype = 0x%X\n", caller, device->info.type);
        return -OS_ENOTBLK;
    }
    // Whatever the reason for not being ready, the caller gets -OS_EIO. load_partitions hides the
    // partitions of a disk for that, but not for -OS_ENOTBLK.
    if (fs_device_ioctl(device, FS_DEV_READY) == 0) return 0;
    log_printf(LOG_DEBUG, "PART_MGR: %s, check alive fail\n", caller);
    return -OS_EIO;
}

int refuse(const char *caller, int status) {
    log_printf(LOG_DEBUG, "PART_MGR: %s, %s\n", caller,
               status == -OS_EINVAL ? "EINVAL" : "ENAMETOOLONG");
    return status;
}

// NAND devices have only their own kind of table. On a disk the GPT is tried first, and any
// failure there leads to the MBR, whose status is then the result.
int read_table(const char *caller, dte *disk, partition_info &info) {
    if (const int status = check_disk(caller, disk); status != 0) return status;
    if (fs_is_nand(disk->info.type)) return load_nlba(disk, info);
    if (load_gpt(disk, info) == 0) return 0;
    // Drops anything that the failed attempt has left in info before the MBR is read into it.
    info = {};
    return load_mbr(disk, info);
}

// Decides which slots get a device. Empty slots, containers and partitions of a foreign kind keep
// an empty device name.
bool is_partition(const partition_entry &entry) {
    return entry.size > 0 && entry.type != PART_EXTENDED && entry.type != PART_GPT_PROTECTIVE &&
           entry.type != PART_OTHER;
}

// Slot 1 of "DH0" is "DH0B". The slot must be below most_partitions for the letter to stay within
// 'A' to 'Z'.
std::string partition_device(const std::string &disk, int slot) {
    return disk + static_cast<char>('A' + slot);
}

// Gives the open status when there is no such device. The callers look for -OS_ENODEV in it, to
// skip the slot or to create the device.
int set_window(const std::string &name, const fs_window &window) {
    int status = 0;
    const fs_open_device partition(fs_device_open(name.c_str(), &status));
    fs_window wanted = window;
    return partition != nullptr ? fs_device_ioctl(partition.get(), FS_DEV_SET_WINDOW, &wanted)
                                : status;
}

// A partition with an empty window shows nothing, and neither does what lies on it.
int hide_partitions(const std::string &disk) {
    int first_error = 0;
    if (disk.size() > longest_name) return 0;
    for (int slot = 0; slot < most_partitions; ++slot) {
        const std::string name = partition_device(disk, slot);
        const int status = set_window(name, {});
        // A gap doesn't end the search, since the devices of later slots may still exist.
        if (status == -OS_ENODEV) continue;
        if (first_error == 0) first_error = status;
        hide_partitions(name);
    }
    return first_error;
}

// Tries the existing device first and duplicates the disk under the new name only when there is
// none. The window starts at absolute_start, so a table inside a partition still leads to the
// right place on the physical medium.
int show_partition(const std::string &disk, const std::string &name, const partition_entry &entry) {
    const fs_window window{entry.absolute_start, entry.size};
    int status = set_window(name, window);
    if (status != -OS_ENODEV) return status;
    status = fs_device_duplicate(name.c_str(), disk.c_str());
    return status == 0 ? set_window(name, window) : status;
}

int configure_devices(const std::string &disk, partition_info &info) {
    log_printf(LOG_DEBUG, "PART_MGR: configure_virtual_devices, devname = %s\n", disk.c_str());
    int first_error = 0;
    // Goes through all 26 letters and not just the entries read. When a table shrinks from two
    // partitions to one, slot 1 is unused now and "DH0B" gets an empty window.
    for (int slot = 0; slot < most_partitions; ++slot) {
        const std::string name = partition_device(disk, slot);
        const bool used = slot < static_cast<int>(info.entries.size()) &&
                          is_partition(info.entries[static_cast<std::size_t>(slot)]);
        int status = 0;
        if (used) {
            partition_entry &entry = info.entries[static_cast<std::size_t>(slot)];
            status = show_partition(disk, name, entry);
            // Set only on success, so a name here means that the device shows this partition.
            if (status == 0) entry.device = name;
        } else if (set_window(name, {}) != -OS_ENODEV) {
            hide_partitions(name);
        }
        if (first_error == 0) first_error = status;
    }
    return first_error;
}

} // namespace

int read_partitions(const char *name, partition_info *info) {
    constexpr const char *caller = "read_partitions";
    if (name == nullptr || *name == '\0' || info == nullptr) return refuse(caller, -OS_EINVAL);
    log_printf(LOG_DEBUG, "PART_MGR: Reading partition table for device %s\n", name);
    *info = {};
    int status = 0;
    const fs_open_device disk(fs_device_open(name, &status));
    return disk != nullptr ? read_table(caller, disk.get(), *info) : status;
}

int make_partitions(const char *name, const partition_info &info) {
    if (name == nullptr || *name == '\0') return -OS_EINVAL;
    if (std::strlen(name) > longest_name) return -OS_ENAMETOOLONG;
    int status = 0;
    const fs_open_device disk(fs_device_open(name, &status));
    if (disk == nullptr) return status;
    status = check_disk("make_partitions", disk.get());
    // info.table plays no part for NAND devices. For a disk it has to name a kind, and none is
    // refused.
    if (status == 0 && fs_is_nand(disk->info.type)) {
        status = make_nlba(disk.get(), info);
    } else if (status == 0) {
        switch (info.table) {
        case partition_table::mbr: status = make_mbr(disk.get(), info); break;
        case partition_table::gpt: status = make_gpt(disk.get(), info); break;
        case partition_table::none: status = -OS_EINVAL; break;
        }
    }
    log_printf(LOG_DEBUG, "PART_MGR: make_partitions, status = %d\n", -status);
    return status;
}

int load_partitions(const char *name, partition_info *info) {
    constexpr const char *caller = "load_partitions";
    if (name == nullptr || *name == '\0' || info == nullptr) return refuse(caller, -OS_EINVAL);
    if (std::strlen(name) > longest_name) return refuse(caller, -OS_ENAMETOOLONG);
    log_printf(LOG_DEBUG, "PART_MGR: Loading partition table for device %s\n", name);
    *info = {};
    int status = 0;
    const fs_open_device disk(fs_device_open(name, &status));
    // Nothing is hidden when the device can't be opened; that is left to unload_partitions, which
    // needs no open device.
    if (disk == nullptr) return status;
    status = read_table(caller, disk.get(), *info);
    // RAM disks keep what they hold when the table can't be read.
    if (fs_is_nand(disk->info.type))
        return status == 0 ? configure_ram_disks(disk->name, *info) : status;
    if (status == 0) return configure_devices(name, *info);
    // A disk that is there but has no readable table, such as a blank one, must not go on showing
    // its old partitions.
    if (status != -OS_ENODEV && status != -OS_ENOTBLK) hide_partitions(name);
    return status;
}

int unload_partitions(const char *name) {
    if (name == nullptr || *name == '\0') return -OS_EINVAL;
    if (std::strlen(name) > longest_name) return -OS_ENAMETOOLONG;
    log_printf(LOG_DEBUG, "PART_MGR: unload_partitions, devname = %s\n", name);
    // The device may have gone, so nobody can ask it for its kind.
    const int hidden = hide_partitions(name);
    const int unloaded = unload_ram_disks(name);
    // Both steps run whatever the first one gives, and an error from hiding comes before one from
    // unloading.
    const int status = hidden != 0 ? hidden : unloaded;
    log_printf(LOG_DEBUG, "PART_MGR: unload_partitions, status %d\n", -status);
    return status;
}

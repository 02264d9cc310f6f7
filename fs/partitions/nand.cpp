// The partitions of a managed NAND device: each one for a file system becomes a RAM disk.
#include "fs/partitions/internal.h"

#include "fs/nandram/nandram.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <cstring>

namespace partitions {

namespace {

// The FAT types qualify whatever their name, a Linux partition only when its name contains
// "RAMDISK" in either case. So "ramdisk_2" becomes a RAM disk and "a ROM disk" doesn't.
bool is_ram_disk(const partition_entry &entry) {
    return entry.type == PART_FAT32 || entry.type == PART_FAT16 ||
           (entry.type == PART_LINUX && strcasestr(entry.name.c_str(), "RAMDISK") != nullptr);
}

// When the device can't be opened, the open status comes back instead. configure_ram_disks relies
// on this to tell a missing device (-OS_ENODEV) from a failed request.
int control(const std::string &name, std::uint32_t code, nand_ramdisk_load request) {
    int status = 0;
    const fs_open_device disk(fs_device_open(name.c_str(), &status));
    return disk != nullptr ? fs_device_ioctl(disk.get(), code, &request) : status;
}

// A device that can't be opened or asked counts as not showing the extent, so the caller unloads
// it.
bool shows(const std::string &name, const nand_ramdisk_extent &extent) {
    const fs_open_device disk(fs_device_open(name.c_str()));
    nand_ramdisk_load now;
    return disk != nullptr && fs_device_ioctl(disk.get(), FS_NAND_RAM_LOADED, &now) == 0 &&
           now.flags == 0 && now.extent == extent;
}

} // namespace

int configure_ram_disks(const std::string &nand, partition_info &info) {
    std::vector<partition_entry *> wanted;
    for (partition_entry &each : info.entries) {
        // Disks are numbered by RAM disk, not by slot: with a ROM partition in slot 1, slots 0 and
        // 2 get the numbers 0 and 1. Partitions beyond the limit keep an empty device.
        if (!is_ram_disk(each) || wanted.size() == nand_ramdisk_most) continue;
        each.device = nand_ramdisk_name(nand, static_cast<int>(wanted.size()));
        // The pointers lead into info.entries, which must not grow or shrink until the last loop
        // is done.
        wanted.push_back(&each);
    }
    const auto extent_of = [](const partition_entry &entry) {
        return nand_ramdisk_extent{entry.start, entry.size};
    };
    // What a disk has changed goes back to its old place before another disk is loaded from there.
    for (const std::string &name : nand_ramdisk_list(nand)) {
        const auto found = std::ranges::find(wanted, name, &partition_entry::device);
        if (found != wanted.end() && shows(name, extent_of(**found))) continue;
        log_printf(LOG_DEBUG, "PART_MGR: device extent mismatch, unloading this device media\n");
        control(name, FS_NAND_RAM_LOAD, {NAND_RAM_UNLOAD, {}});
        // A device that is still wanted stays installed without media, and the next loop loads it
        // with its new extent.
        if (found == wanted.end()) fs_device_uninstall(name.c_str());
    }
    int first_error = 0;
    for (int number = 0; partition_entry * each : wanted) {
        int status = control(each->device, FS_NAND_RAM_LOAD, {0, extent_of(*each)});
        if (status == -OS_ENODEV) status = nand_ramdisk_install(nand, number, extent_of(*each));
        // An empty name tells the caller that no device shows this partition. The loop goes on, so
        // one failure doesn't keep the other disks from loading.
        if (status < 0) each->device.clear();
        if (first_error == 0) first_error = status;
        ++number;
    }
    return first_error;
}

int unload_ram_disks(const std::string &nand) {
    int first_error = 0;
    for (const std::string &name : nand_ramdisk_list(nand)) {
        const int status = control(name, FS_NAND_RAM_LOAD, {NAND_RAM_UNLOAD, {}});
        if (first_error == 0) first_error = status;
    }
    return first_error;
}

} // namespace partitions

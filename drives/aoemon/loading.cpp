// Partitions of shared disks become drives of this unit, and stop being that.
#include "drives/aoemon/monitor.h"

#include "drives/setup/setup.h"
#include "fs/api/api.h"
#include "fs/devices/devices.h"
#include "fs/partitions/partitions.h"
#include "runtime/logger/logger.h"

namespace {

std::string name_of(int number) {
    return "DE" + std::to_string(number);
}

void unmount(const std::string &name) {
    for (const fs_mount_record &each : fs_get_mount_list(name.c_str()))
        fs_umount(each.mount_point.c_str());
}

void close_window(const std::string &name) {
    const fs_open_device device(fs_device_open(name.c_str()));
    fs_window nothing;
    if (device != nullptr) fs_device_ioctl(device.get(), FS_DEV_SET_WINDOW, &nothing);
}

// Takes the drive away and marks why. The flag is set after aoe_unload, which clears it, and on a
// record read anew, as aoe_unload has changed that. The message counts partitions from 1, so index
// 0 is shown as 1.
int inhibit(int number, const aoe_logical_drive &drive, const std::string &why) {
    log_printf(LOG_DEBUG,
               "AOE_MON: Logical drive %s set to use partition %d of physical device %s\n"
               "AOE_MON: %s, inhibiting drive %s\n",
               name_of(number).c_str(), drive.partition + 1, drive.where.device().c_str(),
               why.c_str(), name_of(number).c_str());
    aoe_unload(number);
    aoe_logical_drive now = aoe_drive_at(number);
    now.set(AOE_NO_PARTITION);
    aoe_keep_drive(number, now);
    return -OS_ENODEV;
}

// The device of the drive. 0 or minus an error number.
int show(int number, const aoe_logical_drive &drive) {
    const std::string disk = drive.where.device();
    partition_info table;
    const int status = read_partitions(disk.c_str(), &table);
    if (status < 0)
        return inhibit(number, drive,
                       std::string("Unable to read partition table (") + os_error_text(-status) +
                           ")");
    const auto at = static_cast<std::size_t>(drive.partition);
    // The table can have empty entries between others, so an index within it isn't enough.
    if (at >= table.entries.size() || table.entries[at].size <= 0)
        return inhibit(number, drive, "Partition does not exist");
    const partition_entry &partition = table.entries[at];
    if (!aoe_is_usable(partition.size, partition.type))
        return inhibit(number, drive,
                       "Partition has invalid type " + std::to_string(partition.type));
    // The new device gets the same name, so the old one has to go first. A loaded drive can
    // therefore be loaded again.
    aoe_unload(number);
    return aoe_show_partition(name_of(number), disk, partition.start, partition.size);
}

} // namespace

bool aoe_is_usable(std::int64_t size, int type) {
    return size > 0 && type != PART_EXTENDED && type != PART_GPT_PROTECTIVE && type != PART_OTHER;
}

// Duplicates the disk's device under the new name and narrows it to the partition with a window.
// If the window can't be set the duplicate is uninstalled, because it would show the whole disk.
int aoe_show_partition(const std::string &name, const std::string &device, std::int64_t start,
                       std::int64_t size) {
    int status = fs_device_duplicate(name.c_str(), device.c_str());
    if (status < 0) {
        log_printf(LOG_DEBUG, "AOE_MON: Failed to create logical drive %s\n", name.c_str());
        return status;
    }
    {
        // The braces close the device before it may have to be uninstalled below.
        const fs_open_device shown(fs_device_open(name.c_str(), &status));
        fs_window window{start, size};
        if (shown != nullptr) status = fs_device_ioctl(shown.get(), FS_DEV_SET_WINDOW, &window);
    }
    if (status >= 0) return 0;
    log_printf(LOG_DEBUG,
               "AOE_MON: Failed to set address window for logical drive %s\n"
               "AOE_MON: Requested start addr = %lld, size = %lld\n",
               name.c_str(), static_cast<long long>(start), static_cast<long long>(size));
    fs_device_uninstall(name.c_str());
    return status;
}

void aoe_load(int number) {
    const std::string name = name_of(number);
    if (show(number, aoe_drive_at(number)) != 0) return;
    // Read again, since show() has changed the record through aoe_unload.
    aoe_logical_drive drive = aoe_drive_at(number);
    drive.clear(AOE_NO_PARTITION);
    // Set whether or not the mount succeeds: a partition without a file system has to count as
    // loaded, or aoe_begin_format would refuse it.
    drive.set(AOE_LOADED);
    const auto config = drv_config_lookup(name);
    const int status = mount_drive(name, *config);
    if (status == 0) {
        drive.set(AOE_MOUNTED);
        log_printf(LOG_DEBUG, "AOE_MON: Disk drive %s mounted as %s using FAT\r\n", name.c_str(),
                   config->mount.c_str());
    } else {
        log_printf(LOG_DEBUG, "AOE_MON: FAT mount failed for device %s, %s\r\n", name.c_str(),
                   os_error_text(-status));
    }
    aoe_keep_drive(number, drive);
}

// Normally the unmount comes first, so that the file system can still write what it holds. For a
// taken partition the window is closed before that, and those writes no longer reach it.
void aoe_unload(int number, bool is_taken) {
    const std::string name = name_of(number);
    if (is_taken) close_window(name); // what the file system still keeps would ruin the other's
    unmount(name);
    close_window(name);
    fs_device_uninstall(name.c_str());
    aoe_logical_drive drive = aoe_drive_at(number);
    // Address and partition stay in the record, so aoe_load can bring the drive back.
    drive.clear(AOE_LOADED | AOE_MOUNTED | AOE_NO_PARTITION);
    aoe_keep_drive(number, drive);
}

// Unlike aoe_unload, this also drops the address and partition, which leaves the number without a
// drive.
void aoe_forget(int number) {
    aoe_unload(number);
    aoe_keep_drive(number, {});
}

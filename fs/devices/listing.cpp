/*
 * Answers questions about the device table and keeps the list of callbacks that hear of devices
 * coming and going. The queries hold the table's lock while they walk it and hand out copies, so
 * results stay usable afterwards but may be out of date. Announcements and registrations use the
 * same type filter as the listing, and a new monitor is first told of the devices already there.
 */
#include "fs/devices/table.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <cstring>

// A field that is zero in the mask accepts anything, so mask 0 matches every type. Mask 0x10020000
// takes type 0x10021234, as only the fields holding 1 and 2 are compared, but refuses 0x10031234.
bool fs_type_matches(std::uint32_t mask, std::uint32_t type) {
    constexpr std::uint32_t fields[] = {0xF0000000, 0x0FF00000, 0x000F0000, 0x0000FF00, 0x000000FF};
    return std::ranges::all_of(fields, [=](std::uint32_t field) {
        return (mask & field) == 0 || (mask & field) == (type & field);
    });
}

// Reads the user count and the parent, which the table guards; the callers here hold its lock.
fs_device_record fs_device_describe(const device_entry &entry) {
    return {entry.name, entry.info.type, entry.info.unit, entry.users,
            entry.parent != nullptr ? entry.parent->name : ""};
}

std::vector<fs_device_record> fs_get_device_list(std::uint32_t type_mask, bool top_level_only) {
    std::vector<fs_device_record> devices;
    const auto table = fs_devices().lock();
    for (const auto &[name, entry] : table->names) {
        if (!fs_type_matches(type_mask, entry->info.type)) continue;
        if (top_level_only && entry->parent != nullptr) continue;
        devices.push_back(fs_device_describe(*entry));
    }
    return devices;
}

namespace {

// Depth first: each child is followed by its own descendants before its next sibling. The caller
// holds the table, which guards these links.
void list_children(const device_entry &entry, std::vector<fs_device_record> &devices) {
    for (const device_entry *child : entry.children) {
        devices.push_back(fs_device_describe(*child));
        log_printf(LOG_DEBUG, "FS_FSDEV: dev_count %d, current_dev = %s\n",
                   static_cast<int>(devices.size()), child->name);
        list_children(*child, devices);
    }
}

} // namespace

int fs_get_child_device_list(const char *name, std::vector<fs_device_record> *devices) {
    // Emptied before the checks, so that an error leaves no old records behind.
    devices->clear();
    if (name == nullptr || name[0] == '\0') return -OS_EINVAL;
    log_printf(LOG_DEBUG, "FS_FSDEV: fs_get_child_device_list, root_dev = %s\n", name);
    const auto table = fs_devices().lock();
    const auto found = table->names.find(name);
    if (found == table->names.end()) return -OS_ENODEV;
    // The root itself isn't listed, only what hangs below it.
    list_children(*found->second, *devices);
    log_printf(LOG_DEBUG, "FS_FSDEV: fs_get_child_device_list, final dev_count = %d\n",
               static_cast<int>(devices->size()));
    return 0;
}

int fs_get_phys_devname(const char *name, char *physical) {
    if (name == nullptr || physical == nullptr) {
        log_printf(LOG_ERROR, "FS_FSDEV: fs_get_phys_devname, EINVAL\n");
        return -OS_EINVAL;
    }
    const auto table = fs_devices().lock();
    const auto found = table->names.find(name);
    if (found == table->names.end()) {
        log_printf(LOG_ERROR, "FS_FSDEV: fs_get_phys_devname, ENODEV\n");
        return -OS_ENODEV;
    }
    // Climbs to the entry without a parent, through several levels if need be. A device that has
    // none gives its own name.
    const device_entry *entry = found->second;
    while (entry->parent != nullptr) entry = entry->parent;
    // No size is passed in: the caller's buffer must hold the name and its final zero. On an error
    // it stays untouched.
    std::strcpy(physical, entry->name);
    return 0;
}

// ---------------------------------------------------------------- monitors

namespace {

// Callback and mask together identify a registration, so one callback with two masks counts as
// two.
struct monitor {
    fs_device_callback callback;
    std::uint32_t type_mask;
    bool operator==(const monitor &) const = default;
};

os_guarded<std::vector<monitor>> &monitors() {
    static os_guarded<std::vector<monitor>> the_monitors("DMON_SEM");
    return the_monitors;
}

} // namespace

void fs_device_announce(const fs_device_record &device, bool arrived) {
    // A callback may install what it finds on the device, and that is announced in turn.
    const std::vector<monitor> now = *monitors().lock();
    // The lock was held only for the copy, so a callback may itself call fs_device_monitor. A
    // monitor removed meanwhile can still be called from this copy.
    for (const monitor &each : now)
        if (fs_type_matches(each.type_mask, device.type)) each.callback(device, arrived);
}

int fs_device_monitor(fs_device_callback callback, std::uint32_t type_mask, bool add) {
    if (callback == nullptr) return -OS_EINVAL;
    const monitor wanted{callback, type_mask};
    {
        const auto list = monitors().lock();
        const auto found = std::ranges::find(*list, wanted);
        if (!add) {
            if (found == list->end()) return -OS_ENOENT;
            list->erase(found);
            return 0;
        }
        // Duplicates aren't merged: the same pair added twice is called twice for a device and
        // takes two removals.
        list->push_back(wanted);
    }
    // Registered first, listed second: a device arriving in between may be told twice, where the
    // other order could miss it.
    for (const fs_device_record &device : fs_get_device_list(type_mask, false))
        callback(device, true);
    return 0;
}

// Inside fs/devices, and for the resources dump: the table's entries.
#pragma once

#include "fs/devices/devices.h"
#include "fs/paths/names.h"

#include "runtime/sync/guarded.h"

#include <array>

inline constexpr std::size_t fs_most_devices = 1024;

// An entry is used from its installation until it was uninstalled and its last user has left. Its
// place is then taken again, so that a stale pointer meets an entry that says so.
struct device_entry : dte {
    blkdev_ops ops;
    std::atomic<int> writes_suspended{0};
    std::atomic<std::int64_t> last_access{0}; // seconds since 1970
    std::atomic<std::uint64_t> bytes{0};

    // Held while the driver opens or closes the device; taken before the table. It outlives the
    // device, whose last user still holds it.
    os_mutex gate{"DEV_GATE"};
    bool is_open = false;
    dte *lower = nullptr; // an open alias's device

    // Guarded by the table.
    unsigned users = 0;
    device_entry *parent = nullptr;
    std::vector<device_entry *> children;
    char thread[os_name_size] = {};
    std::int64_t installed = 0;

    std::vector<fs_device_setting> settings;
};

struct device_table {
    std::array<device_entry, fs_most_devices> entries;
    fs_name_map<device_entry *> names;
    std::size_t last_taken = fs_most_devices - 1;
    std::size_t used = 0;
};

os_guarded<device_table> &fs_devices();

fs_device_record fs_device_describe(const device_entry &entry);
// Tells the monitors. The table isn't held.
void fs_device_announce(const fs_device_record &device, bool arrived);

// One user less; the device goes when it was uninstalled and this was the last one.
void fs_device_release(device_entry &entry);

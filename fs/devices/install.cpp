/*
 * Puts devices into the table and takes them out again. An install holds the device below, if
 * there is one, open, fills a free entry under the table's lock and announces it after the lock is
 * gone. An uninstall takes the device and what lies on it out of the names at once, but entries in
 * use stay reserved until fs_device_release counts out their last user. Whichever of the two finds
 * an entry uninstalled and unused drops it: the driver's remove runs without the lock, then the
 * entry becomes free.
 */
#include "fs/devices/table.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <cstring>
#include <ctime>

os_guarded<device_table> &fs_devices() {
    // Built on first use, so it is ready even for a caller that runs during static initialization.
    static os_guarded<device_table> the_table("DTAB_SEM");
    return the_table;
}

namespace {

using table_access = os_guarded<device_table>::access;

bool is_valid_name(const char *name) {
    return name != nullptr && name[0] != '\0' && std::strlen(name) < os_name_size;
}

device_entry *take_free_entry(device_table &table) {
    // The loop below ends only because a free entry exists, so `used` has to agree with the
    // entries whose flags aren't 0.
    if (table.used == fs_most_devices) return nullptr;
    do {
        // Starts behind the entry taken last and wraps around, so an entry just freed isn't
        // normally the next one handed out.
        table.last_taken = (table.last_taken + 1) % fs_most_devices;
    } while (table.entries[table.last_taken].flags != 0);
    ++table.used;
    return &table.entries[table.last_taken];
}

void free_entry(device_table &table, device_entry &entry) {
    entry.settings.clear();
    entry.flags = 0;
    --table.used;
}

// The new entry, or null with the reason in `status`.
device_entry *add_entry(device_table &table, const char *name, const fs_device_info &info,
                        const blkdev_ops &ops, device_entry *parent, int &status) {
    // Everything that can fail comes before the entry is filled, so a refusal leaves the table as
    // it was. `status` is written on failure only; callers start it at 0.
    if (table.names.contains(name)) {
        status = -OS_EEXIST;
        return nullptr;
    }
    // The caller opened the parent before it took the lock, and an uninstall may have come in
    // between. A child added now would be missed by that uninstall.
    if (parent != nullptr && (parent->flags & FS_DFLAG_REMOVE) != 0) {
        status = -OS_EACCES;
        return nullptr;
    }
    device_entry *entry = take_free_entry(table);
    if (entry == nullptr) {
        status = -OS_ENFILE;
        return nullptr;
    }
    strncpy_term(entry->name, name);
    entry->info = info;
    entry->window = {};
    entry->on_other = parent != nullptr;
    entry->ops = ops;
    entry->writes_suspended = 0;
    entry->last_access = entry->installed = std::time(nullptr);
    entry->bytes = 0;
    entry->is_open = false;
    entry->lower = nullptr;
    entry->users = 0;
    entry->parent = parent;
    entry->children.clear();
    strncpy_term(entry->thread, os_thread_current_name());
    // Entries are reused, so the fields above are all set anew, and this drops flags of the
    // previous device.
    entry->flags = FS_DFLAG_USED | FS_DFLAG_VALID | FS_DFLAG_NEW;
    if (parent != nullptr) parent->children.push_back(entry);
    table.names.emplace(name, entry);
    return entry;
}

// Keeps a device open while something is put on it.
class open_device {
  public:
    // While this user counts, an uninstall can't free the entry, so the pointer stays good even
    // without the lock.
    explicit open_device(const char *name) : device_(fs_device_open(name, &status_)) {}
    ~open_device() {
        if (device_ != nullptr) fs_device_close(device_);
    }
    open_device(const open_device &) = delete;
    open_device &operator=(const open_device &) = delete;
    int status() const { return status_; }
    device_entry *entry() const { return static_cast<device_entry *>(device_); }

  private:
    // Has to stand before device_: members are initialized in this order, and a later `= 0` would
    // wipe out the reason that fs_device_open stored.
    int status_ = 0;
    dte *device_;
};

// The device was uninstalled and has no users: nobody can reach it but its driver.
void drop(device_entry &entry) {
    // The entry is freed after the driver is done with it; the other way round, a new device could
    // take it while remove still runs.
    entry.ops.remove(entry);
    const auto table = fs_devices().lock();
    free_entry(*table, entry);
}

// Under the table's lock. True when the caller has to drop the entry, which nobody else will.
bool is_last_trace(device_entry &entry) {
    if (entry.users > 0 || (entry.flags & FS_DFLAG_REMOVE) == 0) return false;
    // Clearing FS_DFLAG_REMOVE makes a second call answer false, so the entry is dropped once.
    // FS_DFLAG_USED stays, which keeps take_free_entry away until then.
    entry.flags = FS_DFLAG_USED;
    return true;
}

struct removal {
    std::vector<fs_device_record> gone; // what lies on a device comes before it
    std::vector<device_entry *> unused;
};

// Goes down to the children first. A child clears its own links but leaves its parent's list
// alone, which is being walked here; the parent empties that list afterwards.
void unlist(device_table &table, device_entry &entry, removal &result) {
    for (device_entry *child : entry.children) unlist(table, *child, result);
    // Described while its name is listed and its parent still linked.
    result.gone.push_back(fs_device_describe(entry));
    table.names.erase(entry.name);
    entry.children.clear();
    entry.parent = nullptr;
    entry.flags |= FS_DFLAG_REMOVE;
    if (is_last_trace(entry)) result.unused.push_back(&entry);
}

} // namespace

int fs_device_install(const char *name, const fs_device_info &info, const blkdev_ops &ops) {
    if (!is_valid_name(name)) return -OS_EINVAL;
    int status = 0;
    fs_device_record installed;
    {
        const auto table = fs_devices().lock();
        if (const device_entry *entry = add_entry(*table, name, info, ops, nullptr, status))
            installed = fs_device_describe(*entry);
    }
    if (status == -OS_ENFILE)
        log_printf(LOG_DEBUG, "FS_FSDEV: fs_device_install, alloc dte fail, %s\n", name);
    // Announced from a copy and outside the lock, as callbacks may use the device.
    if (status == 0) fs_device_announce(installed, true);
    return status;
}

int fs_device_install_as_child(const char *name, const fs_device_info &info, const blkdev_ops &ops,
                               const char *parent) {
    if (!is_valid_name(name) || !is_valid_name(parent)) return -OS_EINVAL;
    // Lives until the function returns, so the parent is still open during the announcement. The
    // lock's block ends earlier, and closing, which can need the lock, happens without it.
    const open_device below(parent);
    if (below.entry() == nullptr) return below.status();
    int status = 0;
    fs_device_record installed;
    {
        const auto table = fs_devices().lock();
        if (const device_entry *entry = add_entry(*table, name, info, ops, below.entry(), status))
            installed = fs_device_describe(*entry);
    }
    if (status == -OS_ENFILE)
        log_printf(LOG_DEBUG, "FS_FSDEV: fs_device_install_as_child, alloc dte fail, %s\n", name);
    if (status == 0) fs_device_announce(installed, true);
    return status;
}

int fs_device_duplicate(const char *name, const char *existing) {
    if (!is_valid_name(name) || !is_valid_name(existing)) {
        log_printf(LOG_ERROR, "FS_FSDEV: fs_device_duplicate, EINVAL\n");
        return -OS_EINVAL;
    }
    const open_device below(existing);
    if (below.entry() == nullptr) return below.status();
    int status = 0;
    fs_device_record installed;
    {
        device_entry &original = *below.entry();
        const auto table = fs_devices().lock();
        if (device_entry *alias =
                add_entry(*table, name, original.info, original.ops, &original, status)) {
            // Set under the same lock that listed the entry, so nobody who takes the lock finds it
            // without the flag.
            alias->flags |= FS_DFLAG_ALIAS;
            // The window and the settings are copies and go their own ways from here. The info is
            // copied as well, with the same `state` pointer, and the driver's remove runs for the
            // alias too.
            alias->window = original.window;
            alias->settings = original.settings;
            installed = fs_device_describe(*alias);
        }
    }
    if (status == -OS_EEXIST)
        log_printf(LOG_ERROR, "FS_FSDEV: fs_device_duplicate, duplicate lookup EEXIST\n");
    if (status == -OS_ENFILE)
        log_printf(LOG_DEBUG, "FS_FSDEV: fs_device_duplicate, alloc dte fail, %s %s\n", name,
                   existing);
    if (status == 0) fs_device_announce(installed, true);
    return status;
}

int fs_device_uninstall(const char *name) {
    if (name == nullptr) return -OS_EINVAL;
    removal result;
    {
        const auto table = fs_devices().lock();
        const auto found = table->names.find(name);
        if (found == table->names.end()) return -OS_ENODEV;
        device_entry &entry = *found->second;
        // Only the top of the subtree has to leave a list that lives on; the lists below are
        // emptied by unlist.
        if (entry.parent != nullptr) std::erase(entry.parent->children, &entry);
        unlist(*table, entry, result);
    }
    // Entries with users aren't in this list; their last fs_device_release drops them.
    for (device_entry *entry : result.unused) drop(*entry);
    for (const fs_device_record &device : result.gone) fs_device_announce(device, false);
    return 0;
}

void fs_device_release(device_entry &entry) {
    bool last = false;
    {
        const auto table = fs_devices().lock();
        --entry.users;
        // Decided under the lock together with the count, so of two users leaving at once just one
        // sees the last trace.
        last = is_last_trace(entry);
    }
    if (last) drop(entry);
}

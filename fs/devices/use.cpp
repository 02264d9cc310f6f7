/*
 * Opens, closes and drives devices on behalf of their users. An open counts the user under the
 * table's lock, then starts the device under its gate if it isn't running; a close stops it for
 * the last user and counts him out. Transfers and control codes take neither lock on their way to
 * the driver, except for settings, which the table guards. They rely on the caller's open to keep
 * the entry in place.
 */
#include "fs/devices/table.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <memory>
#include <utility>

namespace {

// Valid only because the table's entries are device_entry objects; a dte from elsewhere must not
// be passed in.
device_entry &entry_of(dte *device) {
    return static_cast<device_entry &>(*device);
}

// Found by its name and counted as used, which keeps it from being freed.
device_entry *find_and_use(const char *name, std::string &parent) {
    const auto table = fs_devices().lock();
    const auto found = table->names.find(name);
    if (found == table->names.end()) return nullptr;
    device_entry *entry = found->second;
    // Copied while the table is held, since the parent link may change once it is let go. An empty
    // string later means that this is no alias.
    if ((entry->flags & FS_DFLAG_ALIAS) != 0) parent = entry->parent->name;
    ++entry->users;
    return entry;
}

// The first user of an alias opens the device below, that of any other device its driver.
int start(device_entry &entry, const std::string &parent) {
    // Makes a second opener wait until the first has finished, after which it finds the device
    // open and needs no driver call.
    const os_mutex_guard hold(entry.gate);
    if (entry.is_open) return 0;
    int status = 0;
    if (!parent.empty()) {
        // Takes the gate of the device below while this one is held, so gates are locked from
        // alias to parent. However many users the alias has, they count as one user of the parent.
        entry.lower = fs_device_open(parent.c_str(), &status);
    } else {
        status = entry.ops.open(entry);
    }
    // Positive results count as success too. After a failure the device stays closed and the next
    // opener tries again.
    entry.is_open = status >= 0;
    if (entry.is_open) entry.flags &= static_cast<std::uint8_t>(~FS_DFLAG_NEW);
    return status;
}

// Called with the gate held and only on an open device. The state is cleared before the close, so
// even a failing close leaves the entry closed, and the next opener starts it afresh.
int stop(device_entry &entry) {
    dte *const lower = std::exchange(entry.lower, nullptr);
    entry.is_open = false;
    return lower != nullptr ? fs_device_close(lower) : entry.ops.close(entry);
}

// 0 when the device may be used.
int check(const device_entry &entry) {
    // Read once, so that both tests judge the same flags.
    const unsigned flags = entry.flags;
    if ((flags & FS_DFLAG_VALID) == 0) return -OS_ENXIO;
    return (flags & FS_DFLAG_REMOVE) != 0 ? -OS_EACCES : 0;
}

// Errors and empty transfers pass through unchanged; they renew the time of access but add no
// bytes.
std::int64_t account(device_entry &entry, std::int64_t moved) {
    entry.last_access = std::time(nullptr);
    if (moved > 0) entry.bytes += static_cast<std::uint64_t>(moved);
    return moved;
}

} // namespace

// Any result of 0 or more is a success and returns a device that the caller must give back with
// fs_device_close. The status pointer may be null.
dte *fs_device_open(const char *name, int *status) {
    int ignored = 0;
    int &result = status != nullptr ? *status : ignored;
    std::string parent;
    device_entry *entry = name != nullptr ? find_and_use(name, parent) : nullptr;
    if (entry == nullptr) {
        result = -OS_ENODEV;
        return nullptr;
    }
    // Counted out again when the driver refuses, or when the caller is cancelled meanwhile.
    struct release_entry {
        void operator()(device_entry *each) const { fs_device_release(*each); }
    };
    std::unique_ptr<device_entry, release_entry> opened(entry);
    // From here on the count belongs to the guard. Only success takes it out, which passes the use
    // on to the caller.
    result = start(*entry, parent);
    return result >= 0 ? opened.release() : nullptr;
}

int fs_device_close(dte *device) {
    const kernel::cancel_hold finish; // destructors close devices
    device_entry &entry = entry_of(device);
    const os_mutex_guard hold(entry.gate);
    bool last = false;
    {
        const auto table = fs_devices().lock();
        // A device marked for removal but still valid passes this test, so its users can close it
        // although they can no longer read or write.
        if ((entry.flags & FS_DFLAG_VALID) == 0 || entry.users == 0) return -OS_ENXIO;
        // The table is let go before the driver is called. If someone opens the device now, users
        // goes from 1 to 2 and he waits at the gate; after the stop he finds is_open false and
        // starts it again.
        last = entry.users == 1;
    }
    const int status = last && entry.is_open ? stop(entry) : 0;
    // Comes after the stop, because the entry may be freed with its last user. The status returned
    // is the driver's, and the user is gone even if that is an error.
    fs_device_release(entry);
    return status;
}

std::int64_t fs_device_read(dte *device, std::int64_t offset, std::size_t count, void *buffer,
                            int timeout) {
    device_entry &entry = entry_of(device);
    if (const int status = check(entry); status < 0) {
        log_printf(LOG_ERROR, "fs_device_read, %s, dte = %s\n",
                   status == -OS_ENXIO ? "( dte->v_flags & FS_DFLAG_VALID ) == 0"
                                       : "( dte->v_flags & FS_DFLAG_REMOVE ) != 0",
                   entry.name);
        return status;
    }
    return account(entry, entry.ops.read(entry, offset, count, buffer, timeout));
}

std::int64_t fs_device_write(dte *device, std::int64_t offset, std::size_t count,
                             const void *buffer, int timeout) {
    device_entry &entry = entry_of(device);
    if (const int status = check(entry); status < 0) return status;
    // Asked after the validity check and before the driver; a write that is already in the driver
    // isn't held up.
    if (entry.writes_suspended > 0) return -OS_EACCES;
    return account(entry, entry.ops.write(entry, offset, count, buffer, timeout));
}

// Whatever the driver returns, only the time of access is noted; the byte count stays as it was.
int fs_device_raw(dte *device, std::uint32_t first, std::uint32_t second) {
    device_entry &entry = entry_of(device);
    if (const int status = check(entry); status < 0) return status;
    const int result = entry.ops.raw(entry, first, second);
    entry.last_access = std::time(nullptr);
    return result;
}

// ---------------------------------------------------------------- control codes

namespace {

// Setting replaces a record of the same name or adds one. Getting and dropping need it to exist; a
// get overwrites the caller's record.
int control_setting(device_entry &entry, std::uint32_t code, fs_device_setting &record) {
    const auto table = fs_devices().lock();
    // The whole name field is compared, including what follows the terminator, so callers must
    // fill those bytes the same way each time.
    const auto found = std::ranges::find_if(entry.settings, [&](const fs_device_setting &each) {
        return std::memcmp(each.name, record.name, sizeof record.name) == 0;
    });
    const bool exists = found != entry.settings.end();
    if (code == FS_DEV_SET_SETTING) {
        if (exists) {
            *found = record;
        } else {
            entry.settings.push_back(record);
        }
        return 0;
    }
    if (!exists) return -OS_ENOENT;
    if (code == FS_DEV_GET_SETTING) {
        record = *found;
    } else {
        entry.settings.erase(found);
    }
    return 0;
}

int control(device_entry &entry, std::uint32_t code, void *argument) {
    switch (code) {
    case FS_DEV_SUSPEND_WRITES:
        // Suspensions nest: after two of them and one release the count is 1, and writes are still
        // refused. Each zero must answer an earlier nonzero value.
        entry.writes_suspended += *static_cast<const std::uint32_t *>(argument) != 0 ? 1 : -1;
        return 0;
    case FS_DEV_WRITES_SUSPENDED:
        *static_cast<std::uint32_t *>(argument) =
            static_cast<std::uint32_t>(entry.writes_suspended);
        return 0;
    case FS_DEV_SET_SETTING:
    case FS_DEV_GET_SETTING:
    case FS_DEV_DROP_SETTING:
        return control_setting(entry, code, *static_cast<fs_device_setting *>(argument));
    // Codes not handled here belong to the driver, which also decides what the argument means.
    default: return entry.ops.ioctl(entry, code, argument);
    }
}

} // namespace

int fs_device_ioctl(dte *device, std::uint32_t code, void *argument) {
    device_entry &entry = entry_of(device);
    if (const int status = check(entry); status < 0) return status;
    const int result = control(entry, code, argument);
    entry.last_access = std::time(nullptr);
    return result;
}

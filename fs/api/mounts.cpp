/*
 * Keeps the table of mounts, routes paths to them and tells monitors about changes. A mount takes
 * its name in the table while closed, is opened once the driver has mounted, and is then
 * announced; an unmount runs the other way, announcing first and calling the driver last. Paths
 * reach a mount through mount_call, which counts itself in so that an unmount waits for it.
 * Callbacks run after the table and monitor locks are let go.
 */
#include "fs/api/root.h"
#include "fs/api/tables.h"
#include "fs/paths/paths.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <cstring>
#include <ctime>

os_guarded<mount_table> &fs_mounts() {
    static os_guarded<mount_table> the_mounts("MTAB_SEM");
    return the_mounts;
}

mount_call::mount_call(std::string_view normalised_path) {
    {
        const auto table = fs_mounts().lock();
        const auto found = fs_find_longest(*table, normalised_path);
        // A mount that is closed, because it is coming or going, leaves the call empty; the path
        // doesn't fall to a shorter mount point.
        if (found == table->end() || !found->second->calls.enter()) return;
        mount_ = found->second;
    }
    mount_->last_reference = std::time(nullptr);
    // For /hdd0/inner/a on /HDD0 this is /inner/a. For /hdd0/ the lone slash is dropped below,
    // which leaves it empty.
    rest_ = normalised_path.substr(mount_->mount_point.size());
    if (rest_.ends_with('/')) rest_.pop_back();
}

// ---------------------------------------------------------------- monitors

namespace {

struct monitor {
    fs_mount_callback callback;
    std::string device;
    std::string mount_point;
    std::string type;
    bool operator==(const monitor &) const = default;

    bool wants(const fs_mount_record &mount) const {
        return fs_wildcard_match(device, mount.device) &&
               fs_wildcard_match(mount_point, mount.mount_point) &&
               fs_wildcard_match(type, mount.type);
    }
};

os_guarded<std::vector<monitor>> &monitors() {
    static os_guarded<std::vector<monitor>> the_monitors("MMON_SEM");
    return the_monitors;
}

void announce(const mount_entry &mount, bool mounted) {
    const fs_mount_record record{mount.mount_point, mount.device_name, mount.type->name};
    // A callback may mount and unmount in its turn.
    const std::vector<monitor> now = *monitors().lock();
    for (const monitor &each : now)
        if (each.wants(record)) each.callback(record, mounted);
}

// Null becomes a wildcard for anything. The capitals make /hdd* and /HDD* the same monitor when
// one is to be removed.
std::string pattern(const char *text) {
    return str_upper_copy(text != nullptr ? text : "*");
}

} // namespace

int fs_mount_monitor(fs_mount_callback callback, const char *device, const char *mount_point,
                     const char *type, bool add) {
    if (!fs_is_ready()) return -OS_ENODEV;
    if (callback == nullptr) return -OS_EINVAL;
    const monitor wanted{callback, pattern(device), pattern(mount_point), pattern(type)};
    {
        const auto list = monitors().lock();
        const auto found = std::ranges::find(*list, wanted);
        if (!add) {
            if (found == list->end()) return -OS_ENOENT;
            // One entry goes, so a monitor added twice has to be removed twice.
            list->erase(found);
            return 0;
        }
        list->push_back(wanted);
    }
    // The lock is free again here, so the callback may add or remove monitors.
    for (const fs_mount_record &mount : fs_get_mount_list())
        if (wanted.wants(mount)) callback(mount, true);
    return 0;
}

// ---------------------------------------------------------------- mounting

namespace {

// "/NAME" in capitals; empty when the text can't be a mount point.
std::string canonical(const char *text) {
    const std::string name = text != nullptr ? str_upper_copy(text) : "";
    const auto fits = [](char c) { return c >= ' ' && c <= '~' && c != '\\' && c != ':'; };
    // A slash alone also ends with one and is refused, so fs_mount and fs_umount don't accept the
    // root.
    if (!name.starts_with('/') || name.ends_with('/') || name.size() >= fs_path_size - 1 ||
        !std::ranges::all_of(name, fits))
        return {};
    return name;
}

// Takes the place in the table; calls are refused until the driver has mounted.
int reserve(const std::shared_ptr<mount_entry> &mount) {
    const auto table = fs_mounts().lock();
    if (table->size() >= fs_most_mounts) return -OS_ENFILE;
    return table->emplace(mount->mount_point, mount).second ? 0 : -OS_EEXIST;
}

void unlist(const mount_entry &mount) {
    fs_mounts().lock()->erase(mount.mount_point);
}

} // namespace

// `mount_point` has to be canonical already, as nothing checks it here, and `type` has to outlive
// the mount, which keeps a pointer to it.
int fs_mount_type(const char *device, std::string mount_point, const fs_filesys_entry &type) {
    const auto mount = std::make_shared<mount_entry>();
    OS_SEM_CREATE(&mount->idle, "MTE_IDLE", 0);
    mount->mount_point = std::move(mount_point);
    mount->device_name = device;
    mount->type = &type;
    strncpy_term(mount->thread, os_thread_current_name());
    mount->mounted = mount->last_reference = std::time(nullptr);

    const kernel::cancel_hold all_or_nothing;
    // Comes before the driver's part, so that of two mounts in the same place one gets EEXIST
    // without its driver being asked.
    int status = reserve(mount);
    if (status == -OS_ENFILE)
        log_printf(LOG_DEBUG, "FILEAPI: fs_mount, alloc mte fail, %s\n",
                   mount->mount_point.c_str());
    if (status < 0) return status;
    status = type.ops.mount(*mount);
    if (status < 0) {
        // The name was only reserved, and has to be free for the next try.
        unlist(*mount);
        return status;
    }
    mount->calls.open();
    announce(*mount, true);
    return 0;
}

int fs_mount(const char *device, const char *mount_point, const char *type) {
    if (const int status = fs_init(); status < 0) return status;
    if (type == nullptr || type[0] == '\0') return -OS_EINVAL;
    std::string name = canonical(mount_point);
    if (name.empty()) return -OS_EINVAL;
    if (device == nullptr) device = "";
    if (std::strlen(device) >= os_name_size) return -OS_EINVAL;
    const fs_filesys_entry *entry = fs_find_type(type);
    if (entry == nullptr) return -OS_ENOENT;
    return fs_mount_type(device, std::move(name), *entry);
}

int fs_umount(const char *mount_point) {
    if (!fs_is_ready()) return -OS_ENODEV;
    const std::string name = canonical(mount_point);
    if (name.empty()) return -OS_EINVAL;
    std::shared_ptr<mount_entry> mount;
    {
        const auto table = fs_mounts().lock();
        const auto found = table->find(name);
        if (found == table->end() || !found->second->calls.is_open()) return -OS_ENOENT;
        mount = found->second;
    }
    const kernel::cancel_hold all_or_nothing;
    // Comes before close(), so that callbacks can still reach the files on the mount.
    announce(*mount, false);
    if (!mount->calls.close()) return -OS_ENOENT; // another thread was quicker
    unlist(*mount);
    // Calls that got in before close() finish first, since the files they use are about to be
    // closed.
    mount->wait_until_idle();
    fs_close_files_of(*mount);
    // An fs_close may have entered since and still have its file at the driver; the driver's
    // umount must not overtake it.
    mount->wait_until_idle();
    return mount->type->ops.umount(*mount);
}

std::vector<fs_mount_record> fs_get_mount_list(const char *device, const char *mount_point,
                                               const char *type) {
    if (!fs_is_ready()) return {};
    const monitor wanted{nullptr, pattern(device), pattern(mount_point), pattern(type)};
    std::vector<fs_mount_record> list;
    const auto table = fs_mounts().lock();
    for (const auto &[name, mount] : *table) {
        const fs_mount_record record{name, mount->device_name, mount->type->name};
        // Leaves out mounts that are still being set up or already being taken down.
        if (mount->calls.is_open() && wanted.wants(record)) list.push_back(record);
    }
    return list;
}

void fs_print_mount_list(std::FILE *stream) {
    for (const fs_mount_record &mount : fs_get_mount_list())
        std::fprintf(stream, "%-16s%-16s%-16s\r\n", mount.mount_point.c_str(), mount.type.c_str(),
                     mount.device.c_str());
}

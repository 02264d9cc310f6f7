/*
 * Keeps the list of registered filesystem types and brings up the root mount. Registering copies a
 * type into the list under its lock; lookups by name then hand out pointers to that copy. fs_init
 * has to succeed before fs_is_ready says yes, and fs_format refuses to work until then.
 */
#include "fs/api/root.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"

#include <atomic>
#include <cstring>
#include <memory>

namespace {

constexpr std::size_t most_types = 32;

using type_list = std::vector<std::unique_ptr<const fs_filesys_entry>>;

os_guarded<type_list> &types() {
    // Built at the first call, so a type can be registered even while other static objects are
    // still being set up.
    static os_guarded<type_list> the_types("FSTB_SEM");
    return the_types;
}

const fs_filesys_entry *find(const type_list &list, std::string_view name) {
    // Case doesn't count: "fat" finds "FAT", and is refused as a duplicate of it.
    for (const auto &each : list)
        if (stricmp(each->name, name) == 0) return each.get();
    return nullptr;
}

std::atomic<bool> initialised{false};

int add_type(const char *name, const std::array<std::uint32_t, 3> &config, const fs_ops &ops) {
    if (name == nullptr || name[0] == '\0' || std::strlen(name) >= sizeof(fs_filesys_entry::name))
        return -OS_EINVAL;
    // Held until the entry is in the list, so two threads can't both find a name free and add it.
    const auto list = types().lock();
    if (find(*list, name) != nullptr) return -OS_EEXIST;
    if (list->size() == most_types) return -OS_ENFILE;
    // Each entry has its own allocation and is never removed, so pointers from fs_find_type and
    // fs_types stay valid when the vector grows.
    auto entry = std::make_unique<fs_filesys_entry>();
    strncpy_term(entry->name, name);
    entry->config = config;
    entry->ops = ops;
    list->push_back(std::move(entry));
    return 0;
}

const char *reason(int status) {
    if (status == -OS_EEXIST) return "EEXIST";
    return status == -OS_ENFILE ? "ENFILE" : "EINVAL";
}

} // namespace

bool fs_is_ready() {
    return initialised && OS_CURRENT_CONTEXT() == OS_CONTEXT_THREAD;
}

int fs_init() {
    static os_guarded<bool> started("FS_INIT");
    // Held during the mount, so a second caller waits for the outcome. After a failure the flag
    // stays false and the next call tries again.
    const auto is_started = started.lock();
    if (*is_started) return 0;
    const int status = fs_mount_type("", "/", fs_root_type);
    if (status < 0) return status;
    *is_started = true;
    initialised = true;
    return 0;
}

int fs_filesys_register(const char *name, const std::array<std::uint32_t, 3> &config,
                        const fs_ops &ops) {
    const int status = add_type(name, config, ops);
    if (status < 0)
        log_printf(LOG_ERROR, "FS_FSDEV: fs_filesys_register, name = %s, %s\n",
                   name != nullptr ? name : "", reason(status));
    return status;
}

const fs_filesys_entry *fs_find_type(std::string_view name) {
    return find(*types().lock(), name);
}

std::vector<const fs_filesys_entry *> fs_types() {
    std::vector<const fs_filesys_entry *> all;
    const auto held = types().lock();
    for (const auto &each : *held) all.push_back(each.get());
    return all;
}

int fs_format(const char *device, const char *type, const char *parameters) {
    if (!fs_is_ready()) return -OS_ENODEV;
    if (device == nullptr || device[0] == '\0' || type == nullptr || type[0] == '\0')
        return -OS_EINVAL;
    const fs_filesys_entry *entry = fs_find_type(type);
    return entry != nullptr ? entry->ops.format(device, parameters) : -OS_ENOENT;
}

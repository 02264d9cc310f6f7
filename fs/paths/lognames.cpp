/*
 * Keeps one table of logical names for the whole process and puts their targets into paths. Each
 * access to the table holds its lock; lookups first read a flag without it, and return at once
 * until a name has been stored. Listing and printing work on a copy.
 */
#include "fs/paths/lognames.h"
#include "fs/paths/names.h"
#include "fs/paths/paths.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/errors.h"

#include <atomic>

namespace {

constexpr std::size_t most_names = 1024;

os_guarded<fs_name_map<std::string>> &names() {
    static os_guarded<fs_name_map<std::string>> the_names("LTAB_SEM");
    return the_names;
}

// Most paths are looked up while there are no names at all.
std::atomic<bool> any_names{false};

} // namespace

bool fs_replace_logname(std::string &path) {
    if (!any_names) return false;
    const auto table = names().lock();
    const auto found = fs_find_longest(*table, path);
    if (found == table->end()) return false;
    path.replace(0, found->first.size(), found->second);
    return true;
}

int fs_set_logname(const char *name, const char *target) {
    if (name == nullptr || name[0] != '/') return -OS_EINVAL;
    if (target != nullptr && target[0] != '/') return -OS_EINVAL;
    const auto table = names().lock();
    if (target == nullptr) return table->erase(name) > 0 ? 0 : -OS_ENOENT;
    // A full table still takes a new target for a name it holds.
    if (table->size() >= most_names && !table->contains(name)) {
        log_printf(LOG_DEBUG, "FS_UTIL: fs_store_logname, log name table full, %s %s\n", name,
                   target);
        return -OS_ENOMEM;
    }
    table->insert_or_assign(name, target);
    // Set under the lock and after the insertion. It stays true when the last name is removed,
    // which only costs later lookups the lock.
    any_names = true;
    return 0;
}

std::vector<std::pair<std::string, std::string>> fs_get_lognames() {
    const auto table = names().lock();
    return {table->begin(), table->end()};
}

void fs_print_lognames(std::FILE *stream) {
    for (const auto &[name, target] : fs_get_lognames())
        std::fprintf(stream, "%-16s%-16s\r\n", name.c_str(), target.c_str());
}

/*
 * Carries out the operations that name a path instead of an open file. They go through on_path,
 * which normalises the path, finds its mount and holds it while the driver works on the rest of
 * the path. The real path, the free list and the flush are built on the driver's control call.
 */
#include "fs/api/tables.h"
#include "fs/paths/paths.h"

#include <array>

namespace {

// Routes a path and calls `operation(call)`.
template <typename operation_type> int on_path(const char *path, operation_type operation) {
    if (!fs_is_ready()) return -OS_ENODEV;
    if (path == nullptr) return -OS_EINVAL;
    char normalised[fs_path_size];
    if (const int status = fs_normalise_path(normalised, path); status < 0) return status;
    const mount_call call(normalised);
    return call ? operation(call) : -OS_ENODEV;
}

} // namespace

bool fs_is_covered(const char *path) {
    // The operation does nothing, so 0 means that a mount took the path; a null or malformed path
    // gives false.
    return on_path(path, [](const mount_call &) { return 0; }) == 0;
}

int fs_stat(const char *path, posix::stat_record *record) {
    if (record == nullptr) return -OS_EINVAL;
    return on_path(path, [record](const mount_call &call) {
        *record = {};
        return call.ops().stat(*call.mount(), call.rest(), *record);
    });
}

int fs_unlink(const char *path) {
    return on_path(
        path, [](const mount_call &call) { return call.ops().unlink(*call.mount(), call.rest()); });
}

int fs_mkdir(const char *path, std::uint32_t mode) {
    return on_path(path, [mode](const mount_call &call) {
        return call.ops().mkdir(*call.mount(), call.rest(), mode);
    });
}

int fs_rmdir(const char *path) {
    return on_path(
        path, [](const mount_call &call) { return call.ops().rmdir(*call.mount(), call.rest()); });
}

int fs_rename(const char *from, const char *to) {
    return on_path(from, [to](const mount_call &source) {
        const int status = on_path(to, [&source](const mount_call &target) {
            // Both mounts are held by now. Two mounts of one driver still differ, as the driver is
            // handed a single mount for both names.
            if (source.mount() != target.mount()) return -OS_EXDEV;
            return source.ops().rename(*source.mount(), source.rest(), target.rest());
        });
        // A target that no mount covers counts as lying on another device; for an uncovered source
        // ENODEV stays.
        return status == -OS_ENODEV ? -OS_EXDEV : status;
    });
}

int fs_control(const char *path, std::uint32_t code, void *argument) {
    return on_path(path, [=](const mount_call &call) {
        return call.ops().control(*call.mount(), call.rest(), code, argument);
    });
}

std::string fs_real_path(const char *path) {
    std::array<char, fs_path_size> normalised{};
    if (fs_normalise_path(normalised.data(), path) < 0) return {};
    std::string real;
    const int status = on_path(normalised.data(), [&](const mount_call &call) {
        return call.ops().control(*call.mount(), call.rest(), FS_VOL_REAL_PATH, &real);
    });
    // The driver writes its answer into `real`; when it has none, the normalised path is the
    // answer.
    return status == 0 ? real : normalised.data();
}

std::int64_t fs_get_free_list(const char *path, fs_region *regions, std::size_t capacity,
                              std::uint64_t minimum) {
    fs_free_list list{regions, capacity, minimum};
    const int status = fs_control(path, FS_VOL_FREE_LIST, &list);
    return status < 0 ? status : static_cast<std::int64_t>(list.found);
}

void fs_flush_all_mounts() {
    // Goes through a copy of the list, with the table unlocked, and drops the results, so one
    // failing mount doesn't keep the others from being flushed.
    for (const fs_mount_record &mount : fs_get_mount_list())
        fs_control(mount.mount_point.c_str(), FS_VOL_FLUSH, nullptr);
}

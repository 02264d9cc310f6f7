#include "fs/tree/tree.h"

#include "fs/api/api.h"
#include "fs/posix/descriptor.h"
#include "fs/posix/outside.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace {

int fail(int error) {
    os_error() = error;
    return -1;
}

} // namespace

// ---------------------------------------------------------------- searching

int fs_findfirst(fs_find_record *record, const char *pattern) {
    if (record == nullptr || pattern == nullptr || pattern[0] == '\0') return fail(OS_EINVAL);
    *record = {};
    if (const int status = fs_split_path(record->path, record->pattern, pattern); status < 0)
        return fail(-status);
    if (record->pattern[0] == '\0') std::strcpy(record->pattern, "*.*");
    record->directory = posix::opendir(record->path[0] != '\0' ? record->path : "/");
    if (record->directory == nullptr) return -1;
    if (fs_findnext(record) == 0) return 0;
    fs_findclose(record);
    return fail(OS_ENOENT);
}

int fs_findnext(fs_find_record *record) {
    if (record == nullptr) return fail(OS_EINVAL);
    if (record->directory == nullptr) return fail(OS_EBADF);
    while (const posix::dir_entry *entry = posix::readdir(record->directory)) {
        if (!fs_wildcard_match(record->pattern, entry->name)) continue;
        std::memcpy(record->name, entry->name, sizeof record->name);
        char path[fs_path_size];
        posix::stat_record found;
        if (fs_join_path(path, record->path, record->name) == 0 && posix::stat(path, &found) == 0) {
            record->mode = found.mode;
            record->size = found.size;
            record->modify_time = found.modify_time;
        }
        return 0;
    }
    return fail(OS_ENOENT);
}

int fs_findclose(fs_find_record *record) {
    if (record == nullptr) return fail(OS_EINVAL);
    if (record->directory == nullptr) return fail(OS_EBADF);
    return posix::closedir(std::exchange(record->directory, nullptr));
}

// ---------------------------------------------------------------- trees

namespace {

// Directories go with what is in them; neither files nor directories stay. 0 or an error.
int delete_entry(const char *directory, std::string_view name) {
    char path[fs_path_size];
    if (const int status = fs_join_path(path, directory, name); status < 0) return -status;
    posix::stat_record found;
    int status = posix::stat(path, &found);
    if (status == 0 && (found.mode & posix::MODE_DIR) != 0) {
        status = fs_deltree(path);
    } else if (status == 0 && (found.mode & posix::MODE_REG) != 0) {
        status = posix::unlink(path);
    }
    return status == 0 ? 0 : os_error();
}

// 0, or the first error met; the rest is deleted all the same.
int delete_contents(const char *path) {
    posix::open_directory directory(path);
    if (!directory) return os_error();
    int first_error = 0;
    while (const posix::dir_entry *entry = directory.next()) {
        const std::string_view name(entry->name);
        if (name == "." || name == "..") continue;
        const int error = delete_entry(path, name);
        if (first_error == 0) first_error = error;
    }
    return first_error;
}

} // namespace

int fs_deltree(const char *path) {
    if (const int error = delete_contents(path); error != 0) return fail(error);
    const int status = posix::rmdir(path);
    log_printf(LOG_DEBUG, "FILEAPI: fs_deltree, rmdir <%s>, status %d\r\n", path, status);
    return status;
}

int fs_mkdir_parents(const char *path) {
    char whole[fs_path_size];
    if (const int status = fs_normalise_path(whole, path); status < 0) return fail(-status);
    const auto exists = [&whole] {
        posix::stat_record found;
        return posix::stat(whole, &found) == 0;
    };
    // Mostly the directory is there already.
    char *const last = std::strrchr(whole, '/');
    if (last == whole) return 0;
    *last = '\0';
    if (exists()) return 0;
    *last = '/';
    for (char *slash = whole; slash != last;) {
        slash = std::strchr(slash + 1, '/');
        *slash = '\0';
        if (!exists() && posix::mkdir(whole) != 0) return -1;
        *slash = '/';
    }
    return 0;
}

bool fs_is_mount_point(const char *path) {
    char whole[fs_path_size];
    if (fs_normalise_path(whole, path) < 0) return false;
    std::string_view name(whole);
    if (name.size() > 1 && name.ends_with('/')) name.remove_suffix(1);
    if (posix::is_outside_mount(name)) return true;
    return std::ranges::any_of(fs_get_mount_list(), [name](const fs_mount_record &mount) {
        return stricmp(mount.mount_point, name) == 0;
    });
}

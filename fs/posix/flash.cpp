/*
 * Carries file calls for "/nvd0" over to a folder of the host, and picks out the paths on "/tool".
 * find_outside normalises a path and tells which mount it lies on; the flash functions then take
 * the host name it made, not the unit's path. Flags and modes are translated on the way in, modes
 * and error numbers on the way out.
 */
#include "fs/posix/outside.h"

#include "fs/api/api.h"
#include "fs/paths/paths.h"
#include "platform/machine/machine.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"

#include <cerrno>
#include <cstdio>
#include <string_view>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

namespace posix {

namespace {

constexpr std::string_view flash_mount = "/nvd0";
constexpr std::string_view tool_mount = "/tool";

std::string flash_folder() {
    return machine::home() + std::string(flash_mount);
}

bool is_flash_root(std::string_view name) {
    return str_trim_right_set(name, "/") == flash_folder();
}

int result(std::int64_t status) {
    return static_cast<int>(linux_result(status));
}

// The three permission bits of owner, group and others stand the other way round.
std::uint32_t unit_mode(mode_t linux_mode) {
    std::uint32_t mode = 0;
    // Linux has the owner's read bit at 8, the unit at 0x10000: 0644 becomes 0x4B0000, and
    // linux_mode turns that back into 0644.
    for (unsigned bit = 0; bit < 9; ++bit)
        if ((linux_mode >> (8 - bit) & 1) != 0) mode |= 0x10000U << bit;
    if (S_ISDIR(linux_mode)) return mode | MODE_DIR;
    if (S_ISREG(linux_mode)) return mode | MODE_REG;
    return S_ISCHR(linux_mode) ? mode | MODE_CHR : mode;
}

mode_t linux_mode(std::uint32_t mode) {
    mode_t result = 0;
    for (unsigned bit = 0; bit < 9; ++bit)
        if ((mode >> 16 >> bit & 1) != 0) result |= 0400U >> bit;
    return result | 0600; // the unit itself always gets at its flash
}

int linux_flags(int flags) {
    constexpr int access[] = {O_RDONLY, O_RDONLY, O_WRONLY, O_RDWR};
    // RDWR is the mask for the access part, which picks one of the four entries; 0 reads like 1.
    // O_CLOEXEC keeps the descriptor from programs that the process starts.
    int result = access[flags & RDWR] | O_CLOEXEC;
    if ((flags & CREAT) != 0) result |= O_CREAT;
    if ((flags & EXCL) != 0) result |= O_EXCL;
    if ((flags & TRUNC) != 0) result |= O_TRUNC;
    if ((flags & APPEND) != 0) result |= O_APPEND;
    return result;
}

bool lies_on(std::string_view path, std::string_view mount) {
    // The character behind the mount decides: "/NVD0/a" lies on "/nvd0", "/nvd01" doesn't.
    return stricmp(path.substr(0, mount.size()), mount) == 0 &&
           (path.size() == mount.size() || path[mount.size()] == '/');
}

} // namespace

void describe(const struct ::stat &found, stat_record &record) {
    record.mode = unit_mode(found.st_mode);
    record.inode = static_cast<std::uint32_t>(found.st_ino);
    record.links = static_cast<std::uint16_t>(found.st_nlink);
    record.size = static_cast<std::uint64_t>(found.st_size);
    record.access_time = static_cast<std::uint32_t>(found.st_atime);
    record.modify_time = static_cast<std::uint32_t>(found.st_mtime);
    record.change_time = static_cast<std::uint32_t>(found.st_ctime);
}

outside_path find_outside(const char *path) {
    char normalised[fs_path_size];
    if (const int status = fs_normalise_path(normalised, path); status < 0)
        return {outside_kind::none, {}, status};
    const std::string_view whole(normalised);
    // Only the mount gets a fixed spelling: "/NVD0/Dir" leads to "/nvd0/Dir" below the home
    // folder, and the rest keeps its case.
    if (lies_on(whole, flash_mount))
        return {outside_kind::flash,
                flash_folder() + std::string(whole.substr(flash_mount.size()))};
    // The rest goes without its leading '/'. For "/tool" alone it would start at 6 in a text of 5,
    // where substr throws, so the minimum makes it empty.
    if (lies_on(whole, tool_mount))
        return {outside_kind::tool,
                std::string(whole.substr(std::min(whole.size(), tool_mount.size() + 1)))};
    // A drive of the file layer says so itself when its device is gone.
    return {outside_kind::none, {}, fs_is_covered(normalised) ? -OS_ENODEV : -OS_ENOENT};
}

bool is_outside_mount(std::string_view normalised) {
    return stricmp(normalised, flash_mount) == 0 || stricmp(normalised, tool_mount) == 0;
}

int flash_open(const std::string &name, int flags, std::uint32_t mode) {
    return linux_keep(result(::open(name.c_str(), linux_flags(flags), linux_mode(mode))));
}

int flash_stat(const std::string &name, stat_record &record) {
    struct stat found {};
    const int status = result(::stat(name.c_str(), &found));
    if (status == 0) describe(found, record);
    return status;
}

int flash_unlink(const std::string &name) {
    return result(::unlink(name.c_str()));
}
int flash_mkdir(const std::string &name) {
    return result(::mkdir(name.c_str(), 0777));
}

// The flash drive itself stays, also when somebody deletes all that is on it.
int flash_rmdir(const std::string &name) {
    return is_flash_root(name) ? -OS_EACCES : result(::rmdir(name.c_str()));
}
int flash_rename(const std::string &from, const std::string &to) {
    return is_flash_root(from) ? -OS_EACCES : result(std::rename(from.c_str(), to.c_str()));
}

int flash_control(const std::string &name, std::uint32_t code, void *argument) {
    // The code decides what `argument` points to: a 32-bit mode that is read, or a 64-bit count
    // that is written only on success.
    switch (code) {
    case FS_VOL_SET_MODE:
        return result(::chmod(name.c_str(), linux_mode(*static_cast<std::uint32_t *>(argument))));
    case FS_VOL_FREE_BYTES: {
        struct statvfs volume {};
        const int status = result(::statvfs(name.c_str(), &volume));
        // Blocks open to ordinary users times the fragment size: 1,000 of 4,096 bytes give
        // 4,096,000.
        if (status == 0)
            *static_cast<std::uint64_t *>(argument) = volume.f_bavail * volume.f_frsize;
        return status;
    }
    default: return -OS_ENOTSUP;
    }
}

void flash_sync() {
    // syncfs takes a descriptor on a file system and writes back all of that file system, so the
    // folder is opened just for this.
    const int folder = ::open(flash_folder().c_str(), O_RDONLY | O_CLOEXEC);
    if (folder < 0) return;
    ::syncfs(folder);
    ::close(folder);
}

bool flash_read_dir(DIR *directory, dir_entry &entry) {
    const dirent *found = ::readdir(directory);
    if (found == nullptr) return false;
    // Has to come before the copy, which adds no end itself: at most size - 1 characters are
    // copied, and the last one stays zero.
    entry = {};
    std::string_view(found->d_name).copy(entry.name, sizeof entry.name - 1);
    struct stat details {};
    // Links are followed. When that fails, as with a dangling link, the entry still counts, with
    // mode, size and time zero.
    if (::fstatat(::dirfd(directory), found->d_name, &details, 0) == 0) {
        entry.mode = unit_mode(details.st_mode);
        entry.size = static_cast<std::uint64_t>(details.st_size);
        entry.modify_time = static_cast<std::uint32_t>(details.st_mtime);
    }
    return true;
}

} // namespace posix

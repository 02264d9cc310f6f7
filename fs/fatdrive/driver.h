// What the driver's files share: the operations behind "FAT" in the file-system switch.
#pragma once

#include "fs/api/api.h"
#include "fs/fat/fat.h"
#include "fs/fatdrive/drives.h"

#include <string_view>

namespace fat {

inline volume &drive_of(const mte &mount) {
    return *static_cast<volume *>(mount.state);
}

// Runs `work(drive)` as one operation on the mount's volume, if its medium is still there.
template <typename operation> auto on_drive(const mte &mount, operation work) {
    volume &drive = drive_of(mount);
    const drive_hold hold(drive);
    const int status = rtfs_check_drive(drive);
    using result = decltype(work(drive));
    return status < 0 ? static_cast<result>(status) : work(drive);
}

// Threads without system access neither see hidden entries nor touch system files.
bool has_system_access();
inline bool is_protected(std::uint8_t attributes) {
    return (attributes & attr_system) != 0 && !has_system_access();
}

// What a path names.
struct target {
    directory *parent = nullptr;
    std::string_view name; // empty for the volume's root
    std::optional<entry> found;
    int status = 0; // -OS_ENOENT or -OS_ENOTDIR when there is no such directory

    slot own() const { return parent->at(found->last); }
    // The volume's label isn't in the way of a file with its name.
    bool is_taken() const { return found && !own().is_label(); }
};
target find_target(volume &drive, std::string_view path);

void fill_stat(volume &drive, const directory &parent, slot own, std::uint32_t number,
               posix::stat_record &record);
posix::stat_record root_stat(const volume &drive);

// What CHKDSK returns. The drive is held.
int check_volume(volume &drive, std::FILE *out);

// The operations, by file.
int rtfs_open(mte &mount, const char *path, int flags, std::uint32_t mode, fte &file);
// Closes a file through which nothing was written, without storing anything.
void rtfs_release(fte &file);
int rtfs_unlink(mte &mount, const char *path);
int rtfs_mkdir(mte &mount, const char *path, std::uint32_t mode);
// Those that are missing there. The drive is held.
int create_folders(volume &drive, std::string_view path, const std::vector<std::string> &names);
int rtfs_rmdir(mte &mount, const char *path);
int rtfs_rename(mte &mount, const char *from, const char *to);
int rtfs_stat(mte &mount, const char *path, posix::stat_record &record);
int rtfs_opendir(mte &mount, const char *path, fte &directory);
int rtfs_fsctl(mte &mount, const char *path, std::uint32_t code, void *argument);
int rtfs_format(const char *device, const char *parameters);

extern const fs_file_ops file_operations;

} // namespace fat

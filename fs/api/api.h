// The file-system switch: file-system types, what is mounted where, and the open files.
//
// Services use the file calls of fs/posix, which come here first; the drive management mounts and
// formats through this header, and file systems plug in through it.
//
// For threads, after fs_init. Every function and every driver operation returns 0, a count or a
// handle, or minus an error number: -OS_ENODEV for a path that no mount covers.
#pragma once

#include "fs/devices/devices.h"
#include "fs/posix/posix.h"

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

// ---------------------------------------------------------------- file systems

struct mte;
struct fte;

struct fs_dir_entry : posix::dir_entry {
    // Where the file's data begins, for file systems on disks.
    std::uint32_t first_cluster = 0;
    std::uint64_t data_address = 0; // bytes from the start of the device
};

// What can be done with an open file. The default of each entry refuses.
struct fs_file_ops {
    std::int64_t (*read)(fte &file, void *buffer, std::size_t length) = no_transfer<void>;
    std::int64_t (*write)(fte &file, const void *buffer,
                          std::size_t length) = no_transfer<const void>;
    // `whence`: 0 start, 1 here, 2 end. The new position.
    std::int64_t (*lseek)(fte &file, std::int64_t offset, int whence) =
        [](fte &, std::int64_t, int) -> std::int64_t { return -OS_EINVAL; };
    int (*ioctl)(fte &file, std::uint32_t code, void *argument) = [](fte &, std::uint32_t, void *) {
        return -OS_EBADF;
    };
    // fs_file_command, with a number or a pointer.
    std::int64_t (*control)(fte &file, int command, std::intptr_t argument) = no_control;
    int (*fstat)(fte &file, posix::stat_record &record) = [](fte &, posix::stat_record &) {
        return -OS_EBADF;
    };
    int (*close)(fte &file) = [](fte &) { return 0; };

    template <typename buffer> static std::int64_t no_transfer(fte &, buffer *, std::size_t) {
        return -OS_EBADF;
    }
    static std::int64_t no_control(fte &, int, std::intptr_t) { return -OS_ENOTSUP; }
};

// What can be done with an open directory.
struct fs_dir_ops {
    // 1 with the next entry, 0 at the end. `entry` comes empty.
    int (*read)(fte &directory, fs_dir_entry &entry) = [](fte &, fs_dir_entry &) { return 0; };
    int (*rewind)(fte &directory) = [](fte &) { return -OS_EINVAL; };
    std::int64_t (*control)(fte &directory, int command,
                            std::intptr_t argument) = fs_file_ops::no_control;
    int (*close)(fte &directory) = [](fte &) { return 0; };
};

// The operations of a file-system type. A path is what follows the mount point: empty for the mount
// point itself, else beginning with '/'.
struct fs_ops {
    int (*mount)(mte &mount) = [](mte &) { return 0; };
    // Every file of the mount has been closed, and no other call for it runs or comes.
    int (*umount)(mte &mount) = [](mte &) { return 0; };
    // Sets `file.ops` and what the driver keeps with the file. `flags` and `mode` as in fs/posix.
    int (*open)(mte &mount, const char *path, int flags, std::uint32_t mode, fte &file) =
        [](mte &, const char *, int, std::uint32_t, fte &) { return -OS_EINVAL; };
    int (*unlink)(mte &mount, const char *path) = no_path;
    int (*mkdir)(mte &mount, const char *path, std::uint32_t mode) =
        [](mte &, const char *, std::uint32_t) { return -OS_EINVAL; };
    int (*rmdir)(mte &mount, const char *path) = no_path;
    int (*rename)(mte &mount, const char *from, const char *to) = no_paths;
    int (*link)(mte &mount, const char *from, const char *to) = no_paths;
    // Sets `directory.dir_ops`.
    int (*opendir)(mte &mount, const char *path, fte &directory) = [](mte &, const char *, fte &) {
        return -OS_EINVAL;
    };
    int (*stat)(mte &mount, const char *path, posix::stat_record &record) =
        [](mte &, const char *, posix::stat_record &) { return -OS_EINVAL; };
    // fs_volume_code.
    int (*control)(mte &mount, const char *path, std::uint32_t code, void *argument) =
        [](mte &, const char *, std::uint32_t, void *) { return -OS_EINVAL; };
    int (*format)(const char *device, const char *parameters) = [](const char *, const char *) {
        return -OS_EINVAL;
    };

    // The type's part of the resources dump.
    void (*print_resources)(std::FILE *stream) = [](std::FILE *) {};

    static int no_path(mte &, const char *) { return -OS_EINVAL; }
    static int no_paths(mte &, const char *, const char *) { return -OS_EINVAL; }
};

struct fs_filesys_entry {
    char name[16] = {};
    std::array<std::uint32_t, 3> config{};
    fs_ops ops;
};

// A mount.
struct mte {
    std::string mount_point; // "/HDD0"
    std::string device_name; // may be empty
    const fs_filesys_entry *type = nullptr;
    dte *device = nullptr;    // the driver's, kept here for who asks what lies below
    void *state = nullptr;    // the driver's record of the volume
    std::uint32_t number = 0; // and a number for it
};

// An open file or directory.
struct fte {
    void *state = nullptr; // the driver's record of the file
    std::uint32_t number = 0;
    std::int64_t position = 0;
    const fs_file_ops *ops = nullptr;
    const fs_dir_ops *dir_ops = nullptr;
    // Set when the volume went away under the file, by an unmount or by the driver: calls answer
    // -OS_EACCES from then on. A driver that sets it still gets the `close`.
    std::atomic<bool> invalidated{false};
    std::atomic<int> open_flags{0};
    mte *mount = nullptr;
    std::string path; // the whole path, normalised
};

// A name of at most 15 characters; types stay for good. -OS_EEXIST, -OS_ENFILE, -OS_EINVAL.
int fs_filesys_register(const char *name, const std::array<std::uint32_t, 3> &config,
                        const fs_ops &ops);

// ---------------------------------------------------------------- control codes

// For fs_control and posix::fsctl, on a path.
enum fs_volume_code : std::uint32_t {
    FS_VOL_FLUSH = 0x2000F001,
    FS_VOL_MARK_DIRTY = 0x2000F00A,
    FS_VOL_MARK_CLEAN = 0x2000F00B,
    FS_VOL_SET_MODE = 0x4004F005,      // std::uint32_t, a mode word
    FS_VOL_CLUSTER_SIZE = 0x8004F003,  // std::uint32_t
    FS_VOL_FREE_BYTES = 0x8008F002,    // std::uint64_t
    FS_VOL_INFO = 0x8040F000,          // fs_volume_info
    FS_VOL_PARAMETER = 0xC008F007,     // fs_volume_parameter
    FS_VOL_CREATE_CONTIG = 0xC014F004, // fs_contig_request; makes the file
    FS_VOL_FREE_LIST = 0xC014F006,     // fs_free_list
    FS_VOL_REAL_PATH = 0x8008F00B,     // std::string; see fs_real_path
    // std::vector<std::string>, names of folders that shall be there; quicker than one by one
    FS_VOL_CREATE_FOLDERS = 0x4008F00C,
};

// For posix::fcntl and fs_fcntl, on an open file.
enum fs_file_command : int {
    FS_FILE_FLUSH = 256,
    FS_FILE_SET_LENGTH = 257, // the length
    FS_FILE_EXTEND = 258,     // the bytes to add
    FS_FILE_CONTIG = 259,     // fs_contig_request *
    FS_FILE_LOCATION = 260,   // fs_file_location *
    FS_FILE_EXTENTS = 261,    // fs_free_list *, without a minimum; returns the number of extents
    FS_DIR_PATTERN = 512,     // const char *, on a directory
};

struct fs_volume_info {
    char type[16] = {};
    char device[32] = {};
    std::uint64_t capacity = 0;
    std::uint64_t data_start = 0; // where the cluster area begins, in bytes
};
struct fs_volume_parameter {
    std::uint32_t code = 0;
    std::uint32_t value = 0;
};
struct fs_contig_request {
    std::uint64_t size = 0;
    std::uint64_t wanted_address = 0; // bytes from the start of the device
    std::uint64_t address = 0;        // where the run begins
};
struct fs_region {
    std::uint64_t address = 0; // bytes from the start of the device
    std::uint64_t length = 0;
};
struct fs_free_list {
    fs_region *regions = nullptr;
    std::size_t capacity = 0;
    std::uint64_t minimum = 0;
    std::size_t found = 0; // may exceed the capacity
};
struct fs_file_location {
    std::uint64_t address = 0;
    dte *device = nullptr;
};

// ---------------------------------------------------------------- mounting

// Mounts the root as well. Later calls do nothing.
int fs_init();

// `parameters` are the type's own.
int fs_format(const char *device, const char *type, const char *parameters);
// Types that live on no device take "". A mount point is "/NAME".
int fs_mount(const char *device, const char *mount_point, const char *type);
// Waits for the calls that are under way, then closes what is open.
int fs_umount(const char *mount_point);

// Whether a mount has the path, whatever lies there.
bool fs_is_covered(const char *path);

struct fs_mount_record {
    std::string mount_point;
    std::string device;
    std::string type;
};
// Null patterns match everything.
std::vector<fs_mount_record> fs_get_mount_list(const char *device = nullptr,
                                               const char *mount_point = nullptr,
                                               const char *type = nullptr);

// Called after a mount (true), before an unmount, and at once for every matching mount.
using fs_mount_callback = void (*)(const fs_mount_record &mount, bool mounted);
int fs_mount_monitor(fs_mount_callback callback, const char *device, const char *mount_point,
                     const char *type, bool add);

// ---------------------------------------------------------------- files
//
// What fs/posix builds on. A descriptor is 0 to 2047, the lowest free one.

int fs_open(const char *path, int flags, std::uint32_t mode);
int fs_close(int file);
std::int64_t fs_read(int file, void *buffer, std::size_t length);
std::int64_t fs_write(int file, const void *buffer, std::size_t length);
std::int64_t fs_lseek(int file, std::int64_t offset, int whence);
std::int64_t fs_fcntl(int file, int command, std::intptr_t argument);
int fs_ioctl(int file, std::uint32_t code, void *argument);
int fs_fstat(int file, posix::stat_record *record);
bool fs_isatty(int file);
int fs_fsync(int file);
int fs_set_length(int file, std::int64_t length);
// Makes the file at least as long as `size`, with its room taken.
int fs_preallocate(int file, std::int64_t size);

struct fs_dir;
fs_dir *fs_opendir(const char *path, int *status = nullptr);
// Null at the end and on errors; valid until the next call on the same directory.
const fs_dir_entry *fs_readdir(fs_dir *directory, int *status = nullptr);
int fs_rewinddir(fs_dir *directory);
int fs_dir_control(fs_dir *directory, int command, std::intptr_t argument);
int fs_closedir(fs_dir *directory);

int fs_stat(const char *path, posix::stat_record *record);
int fs_unlink(const char *path);
int fs_mkdir(const char *path, std::uint32_t mode);
int fs_rmdir(const char *path);
int fs_rename(const char *from, const char *to);
int fs_control(const char *path, std::uint32_t code, void *argument);
// The one name of what a path leads to, for checks that no other spelling may get past: logical and
// short names are resolved, and what drives ignore at the end of a name is gone. Names that nobody
// has yet stay as they are. Compare without regard to case; empty when it is no path.
std::string fs_real_path(const char *path);
// The free regions of at least `minimum` bytes of the volume below a path; the number found.
std::int64_t fs_get_free_list(const char *path, fs_region *regions, std::size_t capacity,
                              std::uint64_t minimum);
void fs_flush_all_mounts();

// The console's "MOUNT LIST" and "FILESYS_DEBUG".
void fs_print_mount_list(std::FILE *stream);
void fs_print_resources(std::FILE *stream);

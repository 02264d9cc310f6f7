// For fs/posix and fs/tree: the file systems that aren't the file layer's own. The flash drive
// "/nvd0" is a folder of the machine's home; "/tool" holds the character devices.
#pragma once

#include "fs/posix/posix.h"

#include <string>
#include <string_view>

#include <dirent.h>
#include <sys/stat.h>

namespace posix {

// Descriptors below the first are Linux's; those of the file layer follow, then the "/tool"
// devices.
inline constexpr int first_fs_fd = 10000;
inline constexpr int first_tool_fd = 20000;

enum class outside_kind { none, flash, tool };

// Where a path leads that no mount of the file layer covers.
struct outside_path {
    outside_kind kind = outside_kind::none;
    std::string name; // flash: the path on the host; tool: what follows "/tool/"
    int status = 0;   // a path that can't be normalised
};
outside_path find_outside(const char *path);
bool is_outside_mount(std::string_view normalised);

// ---------------------------------------------------------------- flash
//
// 0, a count or a descriptor of Linux, or minus an error number of the unit.

int flash_open(const std::string &name, int flags, std::uint32_t mode);
int flash_stat(const std::string &name, stat_record &record);
int flash_unlink(const std::string &name);
int flash_mkdir(const std::string &name);
int flash_rmdir(const std::string &name);
int flash_rename(const std::string &from, const std::string &to);
int flash_control(const std::string &name, std::uint32_t code, void *argument);
void flash_sync();
bool flash_read_dir(DIR *directory, dir_entry &entry);

// ---------------------------------------------------------------- Linux's descriptors
//
// Open files of the flash, and sockets.

// A file that was just opened; minus an error number when it doesn't fit below `first_fs_fd`.
int linux_keep(int fd);
int linux_close(int fd);
std::int64_t linux_read(int fd, void *buffer, std::size_t length);
std::int64_t linux_write(int fd, const void *buffer, std::size_t length);
std::int64_t linux_seek(int fd, std::int64_t offset, int whence);
int linux_fstat(int fd, stat_record &record);
int linux_fsync(int fd);
int linux_truncate(int fd, std::int64_t length);
int linux_duplicate(int fd, int lowest);

// 0 or more as it is; for -1, minus the unit's number for errno.
std::int64_t linux_result(std::int64_t result);
// Where a file's details come from; kept with the flash's other names.
void describe(const struct ::stat &found, stat_record &record);

// ---------------------------------------------------------------- "/tool"

int tool_open(const std::string &name, int flags);
int tool_close(int fd);
std::int64_t tool_read(int fd, void *buffer, std::size_t length);
std::int64_t tool_write(int fd, const void *buffer, std::size_t length);
std::int64_t tool_seek(int fd, std::int64_t offset, int whence);
int tool_stat(int fd, stat_record &record);
int tool_ioctl(int fd, std::uint32_t code, void *argument);
// A device whose full buffer has room again in a moment, as a serial port's. A pipe's only has when
// somebody reads.
bool tool_empties_itself(int fd);

} // namespace posix

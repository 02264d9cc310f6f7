// For fs/posix and fs/tree: the file systems that aren't the file layer's own. The flash drive
// "/nvd0" is a folder of the machine's home; "/tool" holds the character devices.
#pragma once

#include "fs/posix/posix.h"

#include <string>
#include <string_view>

#include <dirent.h>

namespace posix {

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

// Any descriptor of Linux, sockets included.
int linux_fstat(int fd, stat_record &record);
// The unit's number for errno.
int unit_error(int linux_error);

// ---------------------------------------------------------------- "/tool"

// Descriptors from here on are open "/tool" devices.
inline constexpr int first_tool_fd = 20000;

int tool_open(const std::string &name, int flags);
int tool_close(int fd);
std::int64_t tool_read(int fd, void *buffer, std::size_t length);
std::int64_t tool_write(int fd, const void *buffer, std::size_t length);
std::int64_t tool_seek(int fd, std::int64_t offset, int whence);
int tool_stat(int fd, stat_record &record);
int tool_ioctl(int fd, std::uint32_t code, void *argument);

} // namespace posix

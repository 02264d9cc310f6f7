// The character devices under "/tool": serial ports, log sinks, named pipes, network endpoints and
// the like, each a row in one table. "/tool/com1" opens the row "COM1"; what follows the device's
// name is the device's own business.
#pragma once

#include "fs/posix/posix.h"

#include <cstddef>
#include <cstdint>
#include <span>

enum class tool_kind { null_device = 0, character = 1, virtual_file = 2, network = 3, stream = 5 };

// A row. An operation that a device doesn't have keeps the default, so that no caller tests for
// null. All return -1 with the reason in os_error().
struct tool_device {
    const char *name; // upper case, at most 16 characters

    // `path` is what follows "/tool/", the device's name included. A handle of 0 or more.
    int (*open)(const char *path, int flags) = tool_default_open;
    int (*close)(int handle) = tool_default_close;
    int (*read)(int handle, void *buffer, std::size_t length) = tool_default_read;
    int (*write)(int handle, const void *buffer, std::size_t length) = tool_default_write;
    int (*ioctl)(int handle, std::uint32_t command, void *argument) = tool_default_ioctl;
    int (*stat)(int handle, posix::stat_record *record) = tool_default_stat;
    std::int64_t (*seek)(int handle, std::int64_t offset, int whence) = tool_default_seek;
    tool_kind kind = tool_kind::character;

    // What "/tool/nil" does: it takes everything and gives nothing.
    static int tool_default_open(const char *path, int flags);
    static int tool_default_close(int handle);
    static int tool_default_read(int handle, void *buffer, std::size_t length);
    static int tool_default_write(int handle, const void *buffer, std::size_t length);
    static int tool_default_ioctl(int handle, std::uint32_t command, void *argument);
    static int tool_default_stat(int handle, posix::stat_record *record);
    static std::int64_t tool_default_seek(int handle, std::int64_t offset, int whence);
};

std::span<const tool_device> tool_device_table();

// From now on the logger's output and the threads' standard streams go through "/tool". 0.
int tool_mount();

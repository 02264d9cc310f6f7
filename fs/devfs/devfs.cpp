/*
 * Passes the ordinary file calls on to devices of the device table. Opening turns the path into a
 * device name and keeps the open device in the file's state. The operations fetch it from there,
 * check the access flags and move the file's position by what was transferred, until close gives
 * the device back.
 */
#include "fs/devfs/devfs.h"

#include "fs/api/api.h"
#include "runtime/logger/logger.h"

namespace {

dte *device_of(fte &file) {
    return static_cast<dte *>(file.state);
}

int timeout_of(const fte &file) {
    return (file.open_flags & posix::NONBLOCK) != 0 ? 0 : fs_wait_forever;
}

// Errors arrive as negative counts and must leave the position alone: 512 bytes moved at 512 give
// 1024, an error keeps 512.
std::int64_t advance(fte &file, std::int64_t moved) {
    if (moved > 0) file.position += moved;
    return moved;
}

// Whoever opens a file hands over plain bytes, as scripts do. These records hold more than that.
bool is_for_program(std::uint32_t code) {
    // Their arguments are a std::string, a std::vector or a record with a FILE pointer, so a
    // driver would follow a caller's bytes as pointers.
    return code == FS_DEV_READ_CONFIG || code == FS_DEV_WRITE_CONFIG || code == FS_DEV_DIAGNOSE ||
           code == FS_CD_CUE_SHEET;
}

constexpr fs_file_ops file_ops{
    .read = [](fte &file, void *buffer, std::size_t length) -> std::int64_t {
        if ((file.open_flags & posix::RDONLY) == 0) return -OS_EACCES;
        return advance(
            file, fs_device_read(device_of(file), file.position, length, buffer, timeout_of(file)));
    },
    .write = [](fte &file, const void *buffer, std::size_t length) -> std::int64_t {
        if ((file.open_flags & posix::WRONLY) == 0) return -OS_EACCES;
        return advance(file, fs_device_write(device_of(file), file.position, length, buffer,
                                             timeout_of(file)));
    },
    .lseek = [](fte &file, std::int64_t offset, int whence) -> std::int64_t {
        // Whence 2, counting from the end, is refused.
        if (whence != 0 && whence != 1) return -OS_EINVAL;
        return file.position = whence == 1 ? file.position + offset : offset;
    },
    .ioctl =
        [](fte &file, std::uint32_t code, void *argument) {
            if (is_for_program(code)) return -OS_ENOTSUP;
            return fs_device_ioctl(device_of(file), code, argument);
        },
    .fstat = [](fte &, posix::stat_record &) { return -OS_EINVAL; },
    .close = [](fte &file) { return fs_device_close(device_of(file)); },
};

int open(mte &, const char *path, int flags, std::uint32_t mode, fte &file) {
    log_printf(LOG_ERROR, "DEVICE_FS: dev_open, name %s, oflag 0x%X, omode 0x%X\n", path,
               static_cast<unsigned>(flags), mode);
    // The mount point alone leaves an empty path. Otherwise the slash is skipped: "/dr0" opens
    // "dr0".
    if (path[0] == '\0') return -OS_EINVAL;
    int status = 0;
    file.state = fs_device_open(path + 1, &status);
    file.ops = &file_ops;
    return status;
}

} // namespace

int dev_fs_register() {
    return fs_filesys_register("DEV_FS", {}, {.open = open});
}

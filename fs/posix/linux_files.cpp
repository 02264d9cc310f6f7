/*
 * Wraps Linux descriptor calls so that a failure comes back as minus the unit's error number. A
 * table remembers which descriptors are files: linux_keep sets the mark, linux_close clears it,
 * and reads and writes go by it to choose whether to step outside the kernel during the call.
 */
#include "fs/posix/outside.h"

#include "platform/kernel/kernel.h"
#include "runtime/threads/errors.h"

#include <array>
#include <atomic>
#include <cerrno>

#include <fcntl.h>
#include <unistd.h>

namespace posix {

namespace {

// The unit's number.
int unit_error(int linux_error) {
    switch (linux_error) {
    case EACCES:
    case EPERM:
    case EROFS: return OS_EACCES;
    case EEXIST: return OS_EEXIST;
    case ENXIO: return OS_ENXIO;
    case ENAMETOOLONG: return OS_ENAMETOOLONG;
    case ENOTEMPTY: return OS_ENOTEMPTY;
    case ETIMEDOUT: return OS_ETIMEDOUT;
    default: return linux_error; // the same up to 34, and unknown to the unit above
    }
}

// Files answer at once. A socket may wait for its peer, and nobody else waits for that.
std::array<std::atomic<bool>, first_fs_fd> is_file;

template <typename call_type> std::int64_t transfer(int fd, call_type call) {
    if (fd >= 0 && is_file[static_cast<std::size_t>(fd)]) return linux_result(call());
    // Lives until the call has returned and errno has been read, as the result is worked out
    // before this is destroyed.
    const kernel::outside_kernel others_need_not_wait;
    return linux_result(call());
}

} // namespace

std::int64_t linux_result(std::int64_t result) {
    // A later library call may change errno, so nothing may come between the failing call and
    // this.
    return result < 0 ? -unit_error(errno) : result;
}

int linux_keep(int fd) {
    // is_file has first_fs_fd places, so a descriptor from that number on is closed and refused.
    // An error passes through unchanged.
    if (fd < first_fs_fd) {
        if (fd >= 0) is_file[static_cast<std::size_t>(fd)] = true;
        return fd;
    }
    ::close(fd);
    return -OS_EMFILE;
}

int linux_close(int fd) {
    // Cleared before the close: once closed, the number can go to another thread at once, whose
    // fresh mark would be lost.
    if (fd >= 0) is_file[static_cast<std::size_t>(fd)] = false;
    return static_cast<int>(linux_result(::close(fd)));
}

std::int64_t linux_read(int fd, void *buffer, std::size_t length) {
    return transfer(fd, [=] { return ::read(fd, buffer, length); });
}

std::int64_t linux_write(int fd, const void *buffer, std::size_t length) {
    return transfer(fd, [=] { return ::write(fd, buffer, length); });
}

std::int64_t linux_seek(int fd, std::int64_t offset, int whence) {
    return linux_result(::lseek(fd, offset, whence));
}

int linux_fstat(int fd, stat_record &record) {
    struct ::stat found {};
    const auto status = static_cast<int>(linux_result(::fstat(fd, &found)));
    if (status == 0) describe(found, record);
    return status;
}

int linux_fsync(int fd) {
    return static_cast<int>(linux_result(::fsync(fd)));
}

int linux_truncate(int fd, std::int64_t length) {
    return static_cast<int>(linux_result(::ftruncate(fd, length)));
}

int linux_duplicate(int fd, int lowest) {
    return static_cast<int>(linux_result(::fcntl(fd, F_DUPFD_CLOEXEC, lowest)));
}

} // namespace posix

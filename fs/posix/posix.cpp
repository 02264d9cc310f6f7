/*
 * Sends file calls to the file layer, the flash, the "/tool" devices or Linux's descriptors. A
 * call on a descriptor chooses by the number alone, and the file layer's own numbers are shifted
 * by first_fs_fd on the way in and out. A call on a path asks the file layer first and looks
 * further when that says -OS_ENODEV. Underneath, a failure travels as a minus error number;
 * answer() turns it into -1 and os_error() at the edge. A result must pass through it once: a
 * second pass would take the -1 for error number 1.
 */
#include "fs/posix/posix.h"

#include "fs/api/api.h"
#include "fs/paths/paths.h"
#include "fs/posix/outside.h"
#include "fs/tree/tree.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <limits>
#include <memory>

namespace posix {

namespace {

// Who handles a descriptor. Open files of the flash count as linux, because they are plain Linux
// descriptors.
enum class owner { linux, file_layer, tool };

// The ranges are tested from the top: 20003 is a device's, 10003 is the file layer's number 3, and
// 7 is Linux's. A negative number falls through to linux as well, so the -1 of a failed open ends
// up in the Linux calls.
owner owner_of(int fd) {
    if (fd >= first_tool_fd) return owner::tool;
    return fd >= first_fs_fd ? owner::file_layer : owner::linux;
}

// What a call returns: -1 with the reason in os_error(), or the result.
std::int64_t answer(std::int64_t result) {
    // Success leaves os_error() as it was, so callers may look at it only after a failure.
    if (result >= 0) return result;
    os_error() = static_cast<int>(-result);
    return -1;
}

// For results that fit an int: statuses, descriptors, and counts that went through limited().
// Positions in a file need answer() itself.
int answer_int(std::int64_t result) {
    return static_cast<int>(answer(result));
}

// The count comes back in an int.
std::size_t limited(std::size_t length) {
    // A longer request is cut, not refused: asked for 3,000,000,000 bytes, read() passes on
    // 2,147,483,647, and the caller sees a short count.
    return std::min<std::size_t>(length, std::numeric_limits<int>::max());
}

// Asks the file layer, then the flash. The names of "/tool" can't be worked with.
template <typename first_type, typename second_type>
int on_path(const char *path, first_type in_file_layer, second_type in_flash) {
    // Any other status is final, errors included: a file missing on a mounted drive is never
    // looked for in the flash.
    const int status = in_file_layer(path);
    if (status != -OS_ENODEV) return answer_int(status);
    const outside_path outside = find_outside(path);
    if (outside.kind == outside_kind::none) return answer_int(outside.status);
    return answer_int(outside.kind == outside_kind::tool ? -OS_EINVAL : in_flash(outside.name));
}

// Returns minus an error number and leaves os_error() to open().
int open_outside(const char *path, int flags, std::uint32_t mode) {
    // RDWR is RDONLY and WRONLY together, so this asks for at least one of the two. Flags of 0, or
    // CREAT alone, are refused before a path is looked up.
    if ((flags & RDWR) == 0) return -OS_EINVAL;
    const outside_path outside = find_outside(path);
    switch (outside.kind) {
    case outside_kind::flash: return flash_open(outside.name, flags, mode);
    case outside_kind::tool: return tool_open(outside.name, flags);
    default: return outside.status;
    }
}

} // namespace

// ---------------------------------------------------------------- open files

int open(const char *path, int flags, std::uint32_t mode) {
    if (path == nullptr) return answer_int(-OS_EINVAL);
    if ((flags & CREAT) != 0) {
        // Put back afterwards, so that nothing the folder step leaves in os_error() shows after an
        // open that succeeds.
        const int error = os_error();
        fs_mkdir_parents(path); // when it can't, the open says why
        os_error() = error;
    }
    const int file = fs_open(path, flags, mode);
    // The file layer counts from its own zero: its file 3 is given out as 10003, and the calls
    // below subtract the same amount.
    if (file >= 0) return first_fs_fd + file;
    return answer_int(file == -OS_ENODEV ? open_outside(path, flags, mode) : file);
}

// Closing is no place to leave for a cancelled thread: destructors close.
int close(int fd) {
    const kernel::cancel_hold hold;
    switch (owner_of(fd)) {
    case owner::file_layer: return answer_int(fs_close(fd - first_fs_fd));
    case owner::tool: return answer_int(tool_close(fd));
    default: return answer_int(linux_close(fd));
    }
}

int read(int fd, void *buffer, std::size_t length) {
    length = limited(length);
    switch (owner_of(fd)) {
    case owner::file_layer: return answer_int(fs_read(fd - first_fs_fd, buffer, length));
    case owner::tool: return answer_int(tool_read(fd, buffer, length));
    default: return answer_int(linux_read(fd, buffer, length));
    }
}

int write(int fd, const void *buffer, std::size_t length) {
    length = limited(length);
    switch (owner_of(fd)) {
    case owner::file_layer: return answer_int(fs_write(fd - first_fs_fd, buffer, length));
    case owner::tool: return answer_int(tool_write(fd, buffer, length));
    default: return answer_int(linux_write(fd, buffer, length));
    }
}

// Gives the bytes written over all vectors. An error after some bytes have gone out returns their
// count instead of -1, as those bytes can't be taken back.
int writev(int fd, const io_vector *vectors, int count) {
    int total = 0;
    for (const io_vector *each = vectors; each != vectors + count; ++each) {
        const int written = write(fd, each->data, each->length);
        if (written < 0) return total > 0 ? total : -1;
        total += written;
        // A vector taken in part ends the call, or the next one would follow a gap. With lengths
        // 4, 4 and 5, where the second write takes 2, the result is 6 and the third is never
        // tried.
        if (static_cast<std::size_t>(written) < each->length) break;
    }
    return total;
}

// Uses answer(), not answer_int(): a position may lie beyond 2 GB and would be cut in an int.
std::int64_t lseek(int fd, std::int64_t offset, int whence) {
    switch (owner_of(fd)) {
    case owner::file_layer: return answer(fs_lseek(fd - first_fs_fd, offset, whence));
    case owner::tool: return answer(tool_seek(fd, offset, whence));
    default: return answer(linux_seek(fd, offset, whence));
    }
}

int fstat(int fd, stat_record *record) {
    // Checked here for all three owners, since the record is cleared before any of them is asked.
    // Fields that an owner doesn't fill then read as 0.
    if (record == nullptr) return answer_int(-OS_EINVAL);
    *record = {};
    switch (owner_of(fd)) {
    case owner::file_layer: return answer_int(fs_fstat(fd - first_fs_fd, record));
    case owner::tool: return answer_int(tool_stat(fd, *record));
    default: return answer_int(linux_fstat(fd, *record));
    }
}

int fsync(int fd) {
    switch (owner_of(fd)) {
    case owner::file_layer: return answer_int(fs_fsync(fd - first_fs_fd));
    case owner::tool: return answer_int(-OS_EINVAL);
    default: return answer_int(linux_fsync(fd));
    }
}

namespace {

// Writes zeros behind the end, and leaves the position where it was.
int grow(int fd, std::int64_t missing) {
    static constexpr std::array<std::byte, 16384> zeros{};
    // Asking for the current position is a move by 0 from here; the last line of the function goes
    // back to it. The writes between start at the end of the file.
    const std::int64_t position = lseek(fd, 0, 1);
    if (position < 0 || lseek(fd, 0, 2) < 0) return -1;
    int written = 0;
    // Goes on after short writes, taking off what was written. From 40,000 missing bytes, full
    // writes leave 23,616, then 7,232, then 0. A failed write ends the loop through the second
    // condition, with its reason already in os_error().
    for (; missing > 0 && written >= 0; missing -= written) {
        written = write(fd, zeros.data(), std::min<std::size_t>(zeros.size(), missing));
        // A write of nothing would repeat forever, so it counts as a full drive.
        if (written == 0) return answer_int(-OS_ENOSPC);
    }
    return written < 0 || lseek(fd, position, 0) < 0 ? -1 : 0;
}

} // namespace

// Linux sets the length in one call, in both directions. For the file layer, fs_set_length serves
// only to shorten; a longer length is reached by writing zeros. From 3 bytes to 20, grow() adds
// 17.
int ftruncate(int fd, std::int64_t length) {
    if (length < 0) return answer_int(-OS_EINVAL);
    if (owner_of(fd) == owner::tool) return answer_int(-OS_EINVAL);
    if (owner_of(fd) == owner::linux) return answer_int(linux_truncate(fd, length));
    stat_record now;
    // A plain -1, because fstat() has already set os_error().
    if (fstat(fd, &now) < 0) return -1;
    const std::int64_t missing = length - static_cast<std::int64_t>(now.size);
    if (missing == 0) return 0;
    return missing > 0 ? grow(fd, missing) : answer_int(fs_set_length(fd - first_fs_fd, length));
}

int fcntl(int fd, int command, std::intptr_t argument) {
    if (owner_of(fd) == owner::file_layer)
        return answer_int(fs_fcntl(fd - first_fs_fd, command, argument));
    // Linux's descriptors know just F_DUP here, with the lowest acceptable number as the argument.
    // The flag commands are for the file layer.
    if (owner_of(fd) == owner::tool || command != F_DUP) return answer_int(-OS_ENOTSUP);
    return answer_int(linux_duplicate(fd, static_cast<int>(argument)));
}

int ioctl(int fd, std::uint32_t code, void *argument) {
    switch (owner_of(fd)) {
    case owner::file_layer: return answer_int(fs_ioctl(fd - first_fs_fd, code, argument));
    case owner::tool: return answer_int(tool_ioctl(fd, code, argument));
    default: return answer_int(-OS_ENOTSUP);
    }
}

int isatty(int fd) {
    if (owner_of(fd) == owner::file_layer) return fs_isatty(fd - first_fs_fd) ? 1 : 0;
    stat_record record;
    // The types are separate bits, so a regular file (0x08) or a folder (0x01) doesn't match 0x02.
    // A descriptor that can't be examined gives 0, not -1.
    return fstat(fd, &record) == 0 && (record.mode & MODE_CHR) != 0 ? 1 : 0;
}

// ---------------------------------------------------------------- names

int stat(const char *path, stat_record *record) {
    return on_path(
        path, [=](const char *name) { return fs_stat(name, record); },
        [=](const std::string &name) {
            *record = {};
            return flash_stat(name, *record);
        });
}

// Succeeds whenever stat() does. Of the mode, just the bit 0x08 matters: it turns "not found" into
// OS_EACCES, while other errors stay as they are.
int access(const char *path, int mode) {
    constexpr int must_exist = 0x08;
    stat_record record;
    if (stat(path, &record) == 0) return 0;
    if (os_error() == OS_ENOENT && (mode & must_exist) != 0) os_error() = OS_EACCES;
    return -1;
}

int unlink(const char *path) {
    return on_path(path, fs_unlink, flash_unlink);
}

int mkdir(const char *path, std::uint32_t mode) {
    return on_path(
        path, [=](const char *name) { return fs_mkdir(name, mode); }, flash_mkdir);
}

int rmdir(const char *path) {
    return on_path(path, fs_rmdir, flash_rmdir);
}

// The source decides who does the work. When it is in the flash, the target must be too; a target
// elsewhere gives -OS_EXDEV, and nothing is copied between file systems.
int rename(const char *from, const char *to) {
    return on_path(
        from, [=](const char *name) { return fs_rename(name, to); },
        [=](const std::string &source) {
            const outside_path target = find_outside(to);
            return target.kind == outside_kind::flash ? flash_rename(source, target.name)
                                                      : -OS_EXDEV;
        });
}

// Goes through fsctl(), so a drive and the flash each get the mode as a control code, by pointer.
int chmod(const char *path, std::uint32_t mode) {
    return fsctl(path, FS_VOL_SET_MODE, &mode);
}

int fsctl(const char *path, std::uint32_t code, void *argument) {
    return on_path(
        path, [=](const char *name) { return fs_control(name, code, argument); },
        [=](const std::string &name) { return flash_control(name, code, argument); });
}

int chdir(const char *path) {
    if (path == nullptr) return answer_int(-OS_EINVAL);
    if (path[0] == '\0') return answer_int(-OS_ENOENT);
    char normalised[fs_path_size];
    if (const int status = fs_normalise_path(normalised, path); status < 0)
        return answer_int(status);
    std::string_view directory(normalised);
    // The stored directory has no slash at its end, except for the root, which the size test
    // leaves whole: "/hdd0/" becomes "/hdd0", "/" stays.
    if (directory.size() > 1 && directory.ends_with('/')) directory.remove_suffix(1);
    // The root is accepted without a lookup. Every other directory must exist and be a folder, or
    // the current one stays unchanged.
    if (directory != "/") {
        stat_record record;
        if (stat(normalised, &record) < 0) return -1;
        if ((record.mode & MODE_DIR) == 0) return answer_int(-OS_ENOTDIR);
    }
    fs_set_current_directory(directory);
    return 0;
}

char *getcwd(char *buffer, std::size_t size) {
    const std::string directory = fs_current_directory();
    if (buffer == nullptr || size == 0) {
        os_error() = OS_EINVAL;
    } else if (directory.size() >= size) {
        os_error() = OS_ERANGE;
    } else {
        return std::strcpy(buffer, directory.c_str());
    }
    return nullptr;
}

void sync_all() {
    fs_flush_all_mounts();
    flash_sync();
}

// ---------------------------------------------------------------- directories

struct dir {
    // opendir() sets exactly one of the two pointers, and the other calls test folder to tell
    // which.
    fs_dir *listing = nullptr; // of the file layer, or
    DIR *folder = nullptr;     // of the flash
    // Filled by readdir() for the flash alone; the file layer hands out an entry of its own.
    dir_entry entry;
};

dir *opendir(const char *path) {
    // Stands for a null path; otherwise fs_opendir replaces it when it fails.
    int status = -OS_EINVAL;
    if (path != nullptr) {
        if (fs_dir *listing = fs_opendir(path, &status)) return new dir{listing, nullptr, {}};
    }
    if (status == -OS_ENODEV) {
        const outside_path outside = find_outside(path);
        status = outside.kind == outside_kind::tool ? -OS_EINVAL : outside.status;
        if (outside.kind == outside_kind::flash) {
            if (DIR *folder = ::opendir(outside.name.c_str())) return new dir{nullptr, folder, {}};
            // Must follow the failed ::opendir directly, as it reads errno.
            status = static_cast<int>(linux_result(-1));
        }
    }
    // Called for os_error() alone; the -1 it returns has no use here.
    answer(status);
    return nullptr;
}

const dir_entry *readdir(dir *directory) {
    if (directory->folder != nullptr)
        return flash_read_dir(directory->folder, directory->entry) ? &directory->entry : nullptr;
    int status = 0;
    const fs_dir_entry *entry = fs_readdir(directory->listing, &status);
    // Null means the end or an error. With a status of 0, os_error() keeps its value, so a caller
    // who clears it first can tell the two apart.
    if (entry == nullptr) answer(status);
    return entry;
}

void rewinddir(dir *directory) {
    if (directory->folder != nullptr) {
        ::rewinddir(directory->folder);
    } else {
        // There is no return value, so os_error() is the one sign of a failure.
        answer(fs_rewinddir(directory->listing));
    }
}

int closedir(dir *directory) {
    const kernel::cancel_hold hold;
    // Frees the dir on return, after the listing or folder inside it has been closed and whatever
    // that result was. The pointer is dead afterwards, even when -1 comes back.
    const std::unique_ptr<dir> owned(directory);
    return directory->folder != nullptr ? ::closedir(directory->folder)
                                        : answer_int(fs_closedir(directory->listing));
}

} // namespace posix

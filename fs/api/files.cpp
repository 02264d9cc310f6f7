/*
 * Opens, uses and closes files and directories by descriptor, passing the work to the driver of
 * the mount they lie on. Opening routes the path, takes a table entry, lets the driver fill it and
 * only then opens it to other threads. Later calls go through a file_call, which holds the entry
 * and its mount until they return; closing goes through close_entry instead, as it must still work
 * after an unmount. Directories take their numbers from the same table and differ by a flag.
 */
#include "fs/api/tables.h"
#include "fs/paths/paths.h"

#include "runtime/logger/logger.h"

#include <ctime>

namespace {

constexpr int access_bits = posix::RDWR;
constexpr std::uint32_t permission_bits = 0x7FF0000;

// One call on an open file: keeps the entry, and its mount from being unmounted.
class file_call {
  public:
    file_call(int index, bool is_directory) {
        if (!fs_is_ready() || index < 0 || index >= static_cast<int>(fs_most_files)) return;
        file_entry &file = fs_files()[static_cast<std::size_t>(index)];
        if (!file.users.enter()) return;
        if (file.is_directory != is_directory) {
            fs_leave_file(file);
            return;
        }
        file_ = &file;
        // After an unmount `file_` is set all the same, so that the destructor lets go of the
        // entry, but the driver can't be called any more.
        if (!file.lies_on->calls.enter()) {
            status_ = -OS_EACCES;
            return;
        }
        is_calling_ = true;
        status_ = file.invalidated ? -OS_EACCES : 0;
        file.last_reference = std::time(nullptr);
    }
    ~file_call() {
        // The mount goes first, because letting go of the entry may drop `lies_on`.
        if (is_calling_) file_->lies_on->leave();
        if (file_ != nullptr) fs_leave_file(*file_);
    }
    file_call(const file_call &) = delete;
    file_call &operator=(const file_call &) = delete;

    // 0, or why the driver can't be called.
    int status() const { return status_; }
    file_entry *operator->() const { return file_; }
    file_entry &operator*() const { return *file_; }

  private:
    file_entry *file_ = nullptr;
    bool is_calling_ = false;
    int status_ = -OS_EBADF;
};

// A descriptor, once `open_it` has had the driver fill the entry.
template <typename opener>
int open_entry(const char *caller, const char *path, int flags, bool is_directory, opener open_it) {
    if (!fs_is_ready()) return -OS_ENODEV;
    if (path == nullptr) return -OS_EINVAL;
    char normalised[fs_path_size];
    if (const int status = fs_normalise_path(normalised, path); status < 0) return status;
    const mount_call call(normalised);
    if (!call) return -OS_ENODEV;

    file_entry *file = fs_take_file(call.mount(), normalised, is_directory);
    if (file == nullptr) {
        log_printf(LOG_DEBUG, "FILEAPI: %s, alloc fte fail, %s\n", caller, normalised);
        return -OS_EMFILE;
    }
    // Lets go on every way out. After a failure the entry is still closed, so this frees the
    // descriptor; after open() it just ends the opener's own use.
    struct holder {
        file_entry &file;
        ~holder() { fs_leave_file(file); }
    } const hold{*file};
    file->open_flags = flags;
    if (const int status = open_it(call, *file); status < 0) return status;
    // Set before open(), since from then on another thread may close the file, and without the
    // mark the driver would not be told.
    file->driver_has_it = true;
    file->users.open();
    return file->index;
}

int close_entry(int index, bool is_directory) {
    if (!fs_is_ready() || index < 0 || index >= static_cast<int>(fs_most_files)) return -OS_EBADF;
    file_entry &file = fs_files()[static_cast<std::size_t>(index)];
    if (!file.users.enter()) return -OS_EBADF;
    int status = -OS_EBADF;
    if (file.is_directory == is_directory) {
        // An unmount under way waits for this call, so that the driver gets each file back once.
        mount_entry &mount = *file.lies_on;
        // Entered even when the mount is closed, so that a file can be closed after an unmount. It
        // has to come before users.close(): fs_close_files_of passes over a closed entry, and then
        // only this count tells the unmount that the driver is still busy with the file.
        mount.calls.enter_closed();
        // False when another thread closed it first, which leaves this caller with EBADF.
        if (file.users.close()) status = fs_close_driver_file(file);
        mount.leave();
    }
    fs_leave_file(file);
    return status;
}

} // namespace

int fs_open(const char *path, int flags, std::uint32_t mode) {
    if ((flags & access_bits) == 0) return -OS_EINVAL;
    // Only these bits count: 0777 octal is 0x1FF and has none of them, so a file created with it
    // gets MODE_ALL. Without CREAT the mode is 0.
    mode &= permission_bits;
    if ((flags & posix::CREAT) == 0) {
        mode = 0;
    } else if (mode == 0) {
        mode = posix::MODE_ALL;
    }
    return open_entry("fs_open", path, flags, false, [=](const mount_call &call, file_entry &file) {
        return call.ops().open(*call.mount(), call.rest(), flags, mode, file);
    });
}

int fs_close(int file) {
    return close_entry(file, false);
}

std::int64_t fs_read(int file, void *buffer, std::size_t length) {
    const file_call call(file, false);
    if (call.status() < 0) return call.status();
    if (buffer == nullptr) return -OS_EINVAL;
    if (length == 0) return 0;
    const std::int64_t count = call->ops->read(*call, buffer, length);
    // Reads and writes add to the same sum; an error, or a count of 0, leaves it alone.
    if (count > 0) call->bytes += static_cast<std::uint64_t>(count);
    return count;
}

std::int64_t fs_write(int file, const void *buffer, std::size_t length) {
    const file_call call(file, false);
    if (call.status() < 0) return call.status();
    if (buffer == nullptr) return -OS_EINVAL;
    if (length == 0) return 0;
    const std::int64_t count = call->ops->write(*call, buffer, length);
    if (count > 0) call->bytes += static_cast<std::uint64_t>(count);
    return count;
}

std::int64_t fs_lseek(int file, std::int64_t offset, int whence) {
    const file_call call(file, false);
    return call.status() < 0 ? call.status() : call->ops->lseek(*call, offset, whence);
}

std::int64_t fs_fcntl(int file, int command, std::intptr_t argument) {
    const file_call call(file, false);
    if (call.status() < 0) return call.status();
    constexpr int kept = access_bits | posix::CREAT | posix::EXCL | posix::NOCTTY | posix::TRUNC;
    switch (command) {
    case posix::F_GETFLAGS: return call->open_flags;
    case posix::F_SETFLAGS:
        // What describes the opening stays and the other bits are replaced: on RDWR | CREAT |
        // APPEND, setting NONBLOCK gives RDWR | CREAT | NONBLOCK.
        call->open_flags = (call->open_flags & kept) | (static_cast<int>(argument) & ~kept);
        return call->open_flags;
    default: return call->ops->control(*call, command, argument);
    }
}

int fs_ioctl(int file, std::uint32_t code, void *argument) {
    constexpr std::uint32_t takes_no_argument = 0x20000000;
    const file_call call(file, false);
    if (call.status() < 0) return call.status();
    // The code itself tells whether there is an argument; with that bit set the driver gets null,
    // whatever the caller passed.
    return call->ops->ioctl(*call, code, (code & takes_no_argument) != 0 ? nullptr : argument);
}

int fs_fstat(int file, posix::stat_record *record) {
    const file_call call(file, false);
    if (call.status() < 0) return call.status();
    if (record == nullptr) return -OS_EINVAL;
    *record = {};
    return call->ops->fstat(*call, *record);
}

bool fs_isatty(int file) {
    constexpr std::uint32_t terminal_mask = 0x2000FF00;
    constexpr std::uint32_t terminal = 0x20000600;
    const file_call call(file, false);
    const dte *device = call.status() < 0 ? nullptr : call->mount->device;
    // The low byte doesn't matter: 0x20000601 is a terminal, 0x20000700 is not.
    return device != nullptr && (device->info.type & terminal_mask) == terminal;
}

int fs_fsync(int file) {
    return static_cast<int>(fs_fcntl(file, FS_FILE_FLUSH, 0));
}

int fs_set_length(int file, std::int64_t length) {
    return static_cast<int>(fs_fcntl(file, FS_FILE_SET_LENGTH, length));
}

int fs_preallocate(int file, std::int64_t size) {
    posix::stat_record now;
    if (const int status = fs_fstat(file, &now); status < 0) return status;
    // Only grows: for a size of 1000 a file of 600 is extended by 400, and one of 1000 or more is
    // left alone.
    const std::int64_t missing = size - static_cast<std::int64_t>(now.size);
    return missing <= 0 ? 0 : static_cast<int>(fs_fcntl(file, FS_FILE_EXTEND, missing));
}

// ---------------------------------------------------------------- directories

struct fs_dir {
    int index;
    fs_dir_entry entry;
};

fs_dir *fs_opendir(const char *path, int *status) {
    const int index = open_entry(
        "fs_opendir", path, posix::RDONLY, true, [](const mount_call &call, file_entry &directory) {
            return call.ops().opendir(*call.mount(), call.rest(), directory);
        });
    if (status != nullptr) *status = index < 0 ? index : 0;
    return index < 0 ? nullptr : new fs_dir{index, {}};
}

// Null with a status of 0 means the end, null with a negative one a failure. The entry belongs to
// the directory and lasts until the next read or the close.
const fs_dir_entry *fs_readdir(fs_dir *directory, int *status) {
    int ignored = 0;
    int &result = status != nullptr ? *status : ignored;
    result = -OS_EBADF;
    if (directory == nullptr) return nullptr;
    const file_call call(directory->index, true);
    result = call.status();
    if (result < 0) return nullptr;
    directory->entry = {};
    const int count = call->dir_ops->read(*call, directory->entry);
    result = count < 0 ? count : 0;
    return count > 0 ? &directory->entry : nullptr;
}

int fs_rewinddir(fs_dir *directory) {
    if (directory == nullptr) return -OS_EBADF;
    const file_call call(directory->index, true);
    return call.status() < 0 ? call.status() : call->dir_ops->rewind(*call);
}

int fs_dir_control(fs_dir *directory, int command, std::intptr_t argument) {
    if (directory == nullptr) return -OS_EBADF;
    const file_call call(directory->index, true);
    return call.status() < 0 ? call.status()
                             : static_cast<int>(call->dir_ops->control(*call, command, argument));
}

int fs_closedir(fs_dir *directory) {
    if (directory == nullptr) return -OS_EBADF;
    const int status = close_entry(directory->index, true);
    // Deleted whatever the status, so the caller must not use it again even after an error.
    delete directory;
    return status;
}

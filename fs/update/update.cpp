/*
 * Connects the file system's operation tables to update_file and to the plain calls on the volume
 * underneath. An open file keeps an update_file in its `state`, made by open() and destroyed by
 * the close operation; a directory keeps the underlying directory handle there. Opening, deleting
 * and renaming files goes through the update layer, while directories are handled by the plain
 * calls, with companions left out of listings. Errors are handed back as negative numbers, and the
 * caller's own error word is put back afterwards.
 */
#include "fs/update/update.h"

#include "fs/api/api.h"
#include "fs/update/update_file.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <memory>
#include <string_view>

namespace {

// The calls below leave their own errors in the caller's error word.
class keep_error {
  public:
    // Runs after the return value has been worked out, so `return result(...)` still reads the
    // error of the failed call before the old one is put back.
    ~keep_error() { os_error() = before_; }

  private:
    int before_ = os_error();
};

int result(int posix_result) {
    return posix_result < 0 ? -os_error() : 0;
}

bool is_companion(std::string_view name) {
    constexpr std::string_view ending = "_upd";
    // A file called just "_upd" has no name in front of the ending and counts as an ordinary one.
    return name.size() > ending.size() &&
           stricmp(name.substr(name.size() - ending.size()), ending) == 0;
}

// ---------------------------------------------------------------- files

update_file &file_of(fte &file) {
    return *static_cast<update_file *>(file.state);
}

constexpr fs_file_ops file_ops{
    .read =
        [](fte &file, void *buffer, std::size_t length) {
            const keep_error keep;
            return file_of(file).read(file.position, buffer, length);
        },
    .write =
        [](fte &file, const void *buffer, std::size_t length) {
            const keep_error keep;
            // Set again for each write, so an earlier lseek has no say in where appended data
            // goes.
            if ((file.open_flags & posix::APPEND) != 0) file.position = file_of(file).length();
            return file_of(file).write(file.position, buffer, length);
        },
    .lseek = [](fte &file, std::int64_t offset, int whence) -> std::int64_t {
        if (whence < 0 || whence > 2) return -OS_EINVAL;
        if (whence == 1) offset += file.position;
        if (whence == 2) offset += file_of(file).length();
        // A refused offset leaves the position as it was. One behind the end is accepted, and a
        // later write fills the gap.
        return offset < 0 ? -OS_EINVAL : file.position = offset;
    },
    .ioctl =
        [](fte &file, std::uint32_t code, void *argument) {
            const keep_error keep;
            // For a writer this descriptor is the companion's, not the file's.
            return result(posix::ioctl(file_of(file).fd(), code, argument));
        },
    .fstat =
        [](fte &file, posix::stat_record &record) {
            const keep_error keep;
            return file_of(file).fstat(record);
        },
    .close =
        [](fte &file) {
            const keep_error keep;
            // Deletes the object once close() has given its result, even a failure; for a writer,
            // that also ends its turn. The error word is put back last.
            const std::unique_ptr<update_file> owned(&file_of(file));
            return owned->close();
        },
};

int open(mte &, const char *path, int flags, std::uint32_t mode, fte &file) {
    const keep_error keep;
    if (path[0] == '\0') return -OS_EINVAL;
    auto opened = std::make_unique<update_file>();
    const int status = opened->open(path, flags, mode);
    // A failed open destroys the object here, and with it a writer's turn and its claim on the
    // companion.
    if (status < 0) return status;
    file.state = opened.release();
    file.ops = &file_ops;
    return 0;
}

// ---------------------------------------------------------------- directories

posix::dir *directory_of(fte &directory) {
    return static_cast<posix::dir *>(directory.state);
}

constexpr fs_dir_ops dir_ops{
    .read =
        [](fte &directory, fs_dir_entry &entry) {
            const keep_error keep;
            // A null from readdir means the end or an error, and only the error word tells which.
            // Cleared beforehand, it makes the end come out as 0.
            os_error() = 0;
            const posix::dir_entry *found = posix::readdir(directory_of(directory));
            while (found != nullptr && is_companion(found->name))
                found = posix::readdir(directory_of(directory));
            if (found == nullptr) return -os_error();
            std::string_view(found->name).copy(entry.name, sizeof entry.name - 1);
            return 1;
        },
    .rewind =
        [](fte &directory) {
            posix::rewinddir(directory_of(directory));
            return 0;
        },
    .close =
        [](fte &directory) {
            const keep_error keep;
            return result(posix::closedir(directory_of(directory)));
        },
};

int opendir(mte &, const char *path, fte &directory) {
    const keep_error keep;
    // An empty path is the root of the mount and stands for the root of what lies underneath.
    directory.state = posix::opendir(path[0] != '\0' ? path : "/");
    directory.dir_ops = &dir_ops;
    return directory.state != nullptr ? 0 : -os_error();
}

// ---------------------------------------------------------------- names

int stat(mte &, const char *path, posix::stat_record &record) {
    const keep_error keep;
    if (path[0] == '\0') {
        record.mode = posix::MODE_ALL | posix::MODE_DIR;
        record.links = 1;
        return 0;
    }
    // A directory is answered directly. With a file, trailer and padding would count towards the
    // size, so it is opened as a reader, which also finishes an interrupted copy first.
    if (posix::stat(path, &record) == 0 && (record.mode & posix::MODE_DIR) != 0) return 0;
    update_file file;
    const int status = file.open(path, posix::RDONLY, 0);
    return status < 0 ? status : file.fstat(record);
}

constexpr fs_ops update_ops{
    .open = open,
    .unlink =
        [](mte &, const char *path) {
            const keep_error keep;
            return update_unlink(path);
        },
    .mkdir =
        [](mte &, const char *path, std::uint32_t mode) {
            const keep_error keep;
            return result(posix::mkdir(path, mode));
        },
    .rmdir =
        [](mte &, const char *path) {
            const keep_error keep;
            return result(posix::rmdir(path));
        },
    .rename =
        [](mte &, const char *from, const char *to) {
            const keep_error keep;
            return update_rename(from, to);
        },
    .link =
        [](mte &, const char *from, const char *to) {
            const keep_error keep;
            return update_rename(from, to);
        },
    .opendir = opendir,
    .stat = stat,
    .control =
        [](mte &, const char *path, std::uint32_t code, void *argument) {
            // The only code answered here; `argument` has to point to a std::string.
            if (code != FS_VOL_REAL_PATH) return -OS_EINVAL;
            *static_cast<std::string *>(argument) = fs_real_path(path);
            return 0;
        },
};

} // namespace

int update_fs_register() {
    return fs_filesys_register("UPDATE_FS", {7, 0, 0}, update_ops);
}

// What can be done with an open file.
#include "fs/fatdrive/driver.h"

#include <ctime>

namespace fat {

namespace {

// With the drive held: null when another thread has closed the file meanwhile.
open_file *opened(fte &file) {
    return static_cast<open_file *>(file.state);
}

// Called with the drive held. The order decides the error: a closed file comes first because
// `used` is null then, and a drive that fails its check comes before a lost entry.
int check_file(volume &drive, fte &file) {
    const open_file *const used = opened(file);
    if (used == nullptr) return -OS_EBADF;
    if (const int status = rtfs_check_drive(drive); status < 0) return status;
    if (!used->file->lost) return 0;
    file.invalidated = true;
    return -OS_EACCES;
}

// Runs `work(drive, opened)` as one operation, if the medium and the file's entry are still there.
template <typename operation> auto on_file(fte &file, operation work) {
    volume &drive = drive_of(*file.mount);
    // release() clears file.state under this same hold, so once check_file has seen the state
    // here, it stays valid until `work` returns.
    const drive_hold hold(drive);
    using result = decltype(work(drive, *opened(file)));
    if (const int status = check_file(drive, file); status < 0) return static_cast<result>(status);
    opened(file)->last_used = std::time(nullptr);
    return work(drive, *opened(file));
}

// The position is kept twice, in the driver's record with 32 bits and in the file layer's with 64;
// changing one alone would let them drift apart.
void move_to(fte &file, std::int64_t position) {
    opened(file)->position = static_cast<std::uint32_t>(position);
    file.position = position;
}

// A failure or a count of 0 moves nothing and comes back as it is. From position 10, a read of 3
// bytes leads to 13 and adds 3 to `bytes`, which counts reads and writes together.
std::int64_t moved(fte &file, std::int64_t count) {
    if (count > 0) {
        move_to(file, opened(file)->position + count);
        opened(file)->bytes += count;
    }
    return count;
}

std::int64_t read(fte &file, void *buffer, std::size_t length) {
    return on_file(file, [&](volume &drive, open_file &used) {
        return moved(file, read_file(drive, *used.file, used.position, buffer, length));
    });
}

std::int64_t write(fte &file, const void *buffer, std::size_t length) {
    return on_file(file, [&](volume &drive, open_file &used) -> std::int64_t {
        if (!may_write(used.flags)) return -OS_EACCES;
        // Done anew at each write and under the same hold, so that nobody can lengthen the file
        // between the move and the write.
        if ((file.open_flags & posix::APPEND) != 0) move_to(file, used.file->size);
        return moved(file, write_file(drive, *used.file, used.position, buffer, length));
    });
}

// There is nothing to seek to behind the end.
std::int64_t seek(fte &file, std::int64_t offset, int whence) {
    return on_file(file, [&](volume &, open_file &used) -> std::int64_t {
        const std::int64_t size = used.file->size;
        const std::int64_t start = whence == 0 ? 0 : whence == 1 ? used.position : size;
        // Compared without adding first, so that a huge offset can't overflow. At position 10,
        // whence 1 and offset -11 give -11 < -10 and are refused.
        if (whence < 0 || whence > 2 || offset < -start) return -OS_EINVAL;
        // With size 10 and start 0, an offset of 100 exceeds 10 - 0 and stops at 10; the sum is
        // formed only when it fits.
        move_to(file, offset > size - start ? size : start + offset);
        return file.position;
    });
}

// Stores the entry, then the table, then settles the disk. The first failure ends the chain, and
// whatever its code, the caller gets -OS_EIO.
int flush(volume &drive, open_file &used) {
    return store_file(drive, *used.file) < 0 || write_table(drive) < 0 || drive.disk.settle() < 0
               ? -OS_EIO
               : 0;
}

int device_control(fte &file, std::uint32_t code, void *argument) {
    dte *const device = file.mount->device;
    if (code == FS_DEV_FLUSH || code == FS_DEV_SYNC)
        if (const int status = on_file(file, flush); status < 0) return status;
    return fs_device_ioctl(device, code, argument);
}

int set_length(volume &drive, open_file &used, std::int64_t length) {
    node &file = *used.file;
    if (length == file.size) return 0;
    if (length < 0) return -OS_EINVAL;
    if (length > file.size) return -OS_ENOSPC;
    // Others who have the file open keep positions of their own, which could end up behind the new
    // end.
    if (file.users > 1) return -OS_ESHARING;
    used.position = static_cast<std::uint32_t>(length);
    return shorten_file(drive, file, used.position);
}

int extend(volume &drive, open_file &used, std::int64_t count) {
    if (count <= 0) return -OS_EINVAL;
    if (used.file->users > 1) return -OS_ESHARING;
    const int status = extend_file(drive, *used.file, static_cast<std::uint64_t>(count));
    // Set even when extending failed, since the file may have grown part of the way.
    used.position = used.file->size;
    return status;
}

std::int64_t run_command(volume &drive, open_file &used, int command, std::intptr_t argument) {
    const bool changes =
        command == FS_FILE_SET_LENGTH || command == FS_FILE_EXTEND || command == FS_FILE_CONTIG;
    if (changes && !may_write(used.flags)) return -OS_EACCES;
    switch (command) {
    case FS_FILE_FLUSH: return flush(drive, used);
    case FS_FILE_SET_LENGTH: return set_length(drive, used, argument);
    case FS_FILE_EXTEND: return extend(drive, used, argument);
    case FS_FILE_CONTIG: {
        auto &request = *reinterpret_cast<fs_contig_request *>(argument);
        return extend_contiguous(drive, *used.file, request.size, request.wanted_address,
                                 request.address);
    }
    case FS_FILE_LOCATION: {
        auto &location = *reinterpret_cast<fs_file_location *>(argument);
        location.address = address_of(drive, used.file->clusters.first());
        location.device = drive.disk.device();
        return 0;
    }
    case FS_FILE_EXTENTS: {
        auto &list = *reinterpret_cast<fs_free_list *>(argument);
        return list_extents(drive, *used.file, list.regions, list.capacity);
    }
    default: return -OS_ENOTSUP;
    }
}

std::int64_t control(fte &file, int command, std::intptr_t argument) {
    return on_file(file, [&](volume &drive, open_file &used) {
        const std::int64_t result = run_command(drive, used, command, argument);
        file.position = used.position;
        return result;
    });
}

int stat(fte &file, posix::stat_record &record) {
    return on_file(file, [&](volume &drive, open_file &used) {
        int status = 0;
        directory *const parent = drive.open_directory(used.file->parent, status);
        if (parent == nullptr) return status;
        fill_stat(drive, *parent, parent->at(used.file->slot), used.file->slot, record);
        return 0;
    });
}

// With the drive held.
void release(volume &drive, fte &file) {
    // Once the state is null, later calls on this file get -OS_EBADF from check_file. The node is
    // released before the record, because it is reached through the record.
    open_file *const used = opened(file);
    file.state = nullptr;
    drive.release(*used->file);
    give_back_file(*used);
}

int close(fte &file) {
    volume &drive = drive_of(*file.mount);
    const drive_hold hold(drive);
    const open_file *const used = opened(file);
    int status = 0;
    // Only a writer can have something to store, and a lost file has no entry left to store it in.
    if (may_write(used->flags) && !used->file->lost) {
        status = rtfs_check_drive(drive);
        if (status >= 0) status = store_file(drive, *used->file);
    }
    // A failed store doesn't keep the file open; the caller gets the error, but the record is
    // gone.
    release(drive, file);
    return status;
}

} // namespace

// Unlike close, this stores nothing and doesn't check the drive.
void rtfs_release(fte &file) {
    volume &drive = drive_of(*file.mount);
    const drive_hold hold(drive);
    release(drive, file);
}

const fs_file_ops file_operations{
    .read = read,
    .write = write,
    .lseek = seek,
    .ioctl = device_control,
    .control = control,
    .fstat = stat,
    .close = close,
};

} // namespace fat

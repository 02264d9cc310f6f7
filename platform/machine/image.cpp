/*
 * Reads and writes a drive's image file at a given offset. Each transfer runs through `move_all`,
 * which repeats a system call until the whole length is done. Written data may still wait in the
 * system's cache: `begin_sync` starts it on its way, and `sync` waits for it.
 */
#include "platform/machine/internal.h"
#include "platform/machine/machine.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace machine {

namespace {

// To the unit it looks like a failing drive.
void complain_of_full_disk() {
    static std::atomic<bool> told{false};
    // `exchange` lets one caller through, even when several threads run into the full disk
    // together.
    if (!told.exchange(true)) complain("no room is left on this computer for the unit's drives");
}

// Linux may move less than it was asked for.
template <typename transfer> std::int64_t move_all(std::size_t length, transfer move) {
    std::size_t done = 0;
    while (done < length) {
        const ssize_t moved = move(done);
        if (moved < 0 && errno == EINTR) continue;
        if (moved < 0 && errno == ENOSPC) complain_of_full_disk();
        // An error gives -1 even if a part was moved before; the end of the file gives the shorter
        // count.
        if (moved < 0) return -1;
        if (moved == 0) break;
        done += static_cast<std::size_t>(moved);
    }
    return static_cast<std::int64_t>(done);
}

} // namespace

std::unique_ptr<image> image::open(const std::string &path) {
    int file = ::open(path.c_str(), O_RDWR | O_CLOEXEC);
    const bool write_protected = file < 0 && (errno == EACCES || errno == EROFS);
    // An image that can't be written still opens for reading.
    if (write_protected) file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return nullptr;
    struct stat now {};
    fstat(file, &now);
    // Accounts and keys lie in it, so that nobody else may read it. Of a card that isn't ours the
    // rights stay as they are.
    if ((now.st_mode & 0077) != 0) static_cast<void>(fchmod(file, now.st_mode & 0700));
    return std::unique_ptr<image>(
        new image(file, static_cast<std::uint64_t>(now.st_size), write_protected));
}

image::~image() {
    ::close(file_);
}

std::int64_t image::read(std::uint64_t offset, void *data, std::size_t length) const {
    return move_all(length, [&](std::size_t done) {
        return pread(file_, static_cast<char *>(data) + done, length - done,
                     static_cast<off_t>(offset + done));
    });
}

std::int64_t image::write(std::uint64_t offset, const void *data, std::size_t length) {
    // No data means zeros. A hole gives the blocks back and reads as zeros, and the file keeps its
    // size.
    if (data == nullptr) {
        if (fallocate(file_, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, static_cast<off_t>(offset),
                      static_cast<off_t>(length)) == 0)
            return static_cast<std::int64_t>(length);
        // Where no hole can be made, zeros are written in pieces: 150 KiB go as 64, 64 and 22.
        static constexpr std::array<char, 64 * 1024> zeros{};
        return move_all(length, [&](std::size_t done) {
            return pwrite(file_, zeros.data(), std::min(zeros.size(), length - done),
                          static_cast<off_t>(offset + done));
        });
    }
    return move_all(length, [&](std::size_t done) {
        return pwrite(file_, static_cast<const char *>(data) + done, length - done,
                      static_cast<off_t>(offset + done));
    });
}

bool image::sync() {
    return fdatasync(file_) == 0;
}

void image::begin_sync() {
    // A length of 0 means up to the end of the file. This doesn't tell whether the data has
    // arrived; `sync` does.
    sync_file_range(file_, 0, 0, SYNC_FILE_RANGE_WRITE);
}

} // namespace machine

/*
 * Opens a partition file and moves ranges of bytes in and out of it. If the file is one piece on a
 * known drive, reads go straight to the drive's sectors; otherwise they seek and read through the
 * descriptor. Writes use the descriptor in both cases. The length noted at opening is the limit
 * for both.
 */
#include "store/partition/partition.h"

#include "fs/api/api.h"

#include <algorithm>

std::unique_ptr<partition_file> partition_file::open(const std::string &path, int flags,
                                                     int *status) {
    auto opened = std::make_unique<partition_file>();
    opened->file_ = posix::descriptor(path, flags);
    *status = opened->file_.error();
    if (!opened->file_) return nullptr;
    const int fd = opened->file_.fd();
    posix::stat_record record;
    // Offsets in a partition have 32 bits, so nothing behind 4 GB could be reached.
    if (posix::fstat(fd, &record) != 0 || record.size > 0xFFFFFFFF) {
        *status = -OS_EINVAL;
        return nullptr;
    }
    opened->length_ = static_cast<std::uint32_t>(record.size);
    opened->drive_ = store_drive(path);

    fs_region piece;
    // The list has room for one piece. With any answer but 1 `address_` stays 0, and reads go
    // through the descriptor.
    fs_free_list pieces{&piece, 1, 0, 0};
    const auto argument = reinterpret_cast<std::intptr_t>(&pieces);
    if (posix::fcntl(fd, FS_FILE_EXTENTS, argument) == 1) opened->address_ = piece.address;
    return opened;
}

int partition_file::read(std::uint32_t offset, std::span<std::uint8_t> into) const {
    int status = read_once(offset, into);
    // Up to four more tries, for I/O errors only; a read that came back short counts as one. Other
    // errors would just repeat.
    for (int again = 4; status == -OS_EIO && again > 0; --again) status = read_once(offset, into);
    return status;
}

int partition_file::read_once(std::uint32_t offset, std::span<std::uint8_t> into) const {
    // The size is compared first, so that the subtraction can't wrap.
    if (into.size() > length_ || offset > length_ - into.size()) return -OS_EINVAL;
    if (address_ == 0 || !drive_) {
        if (posix::lseek(file_.fd(), offset, 0) != offset) return -os_error();
        const int count = posix::read(file_.fd(), into.data(), into.size());
        return count == static_cast<int>(into.size()) ? 0 : count < 0 ? -os_error() : -OS_EIO;
    }
    // The drive takes whole sectors, so the range is widened and then cut out: 100 bytes at 700
    // skip 188, read the one sector at 512, and copy its bytes 188 to 287.
    const std::uint32_t skipped = offset % par_sector;
    if (skipped == 0 && into.size() % par_sector == 0)
        return drive_.read(address_ + offset, into.size(), into.data());
    std::vector<std::uint8_t> sectors(
        par_round_up(skipped + static_cast<std::uint32_t>(into.size())));
    const int status = drive_.read(address_ + offset - skipped, sectors.size(), sectors.data());
    std::copy_n(sectors.begin() + skipped, into.size(), into.begin());
    return status;
}

int partition_file::write(std::uint32_t offset, std::span<const std::uint8_t> sectors) {
    // Beyond its end the file would grow, and the drive's tables change.
    if (sectors.size() > length_ || offset > length_ - sectors.size()) return -OS_ENOSPC;
    if (posix::lseek(file_.fd(), offset, 0) != offset) return -os_error();
    const int count = posix::write(file_.fd(), sectors.data(), sectors.size());
    return count == static_cast<int>(sectors.size()) ? 0 : count < 0 ? -os_error() : -OS_EIO;
}

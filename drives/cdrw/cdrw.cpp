// Disc writers as devices of the table: "CD0".
#include "drives/cdrw/writer.h"

#include "fs/guid/guid.h"
#include "platform/scsi/protocol.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <memory>

namespace cdrw {

namespace {

// The commands have two bytes for the number of blocks; `transfer` splits what is longer.
constexpr std::size_t most_blocks = 65535; // of one command

// Also without a disc: somebody may want to put one in.
int open(dte &device) {
    writer &drive = writer_of(device);
    const scsi_lock hold(drive.device());
    if (!hold) return -OS_EIO;
    // A drive marked offline gets a chance to answer before opening fails.
    if (drive.is_offline() && !drive.check_alive()) return -OS_EIO;
    const int status = drive.check_disc();
    return status == DSTAT_DEAD || status == DSTAT_FAULT || status == DSTAT_BUSY ? -OS_EIO : 0;
}

// One command. The gap before the first sector of a CD has numbers below 0.
int move_blocks(writer &drive, scsi::command command, std::int64_t offset, std::size_t blocks,
                char *data, std::int32_t &moved) {
    // Divided as signed numbers, so the sector before the first gives -1, which the command
    // carries as 0xFFFFFFFF. An unsigned division would give some other, huge sector.
    const auto place = static_cast<std::uint32_t>(offset / std::int64_t{sector_size});
    const auto part = [](std::size_t value, int shift) {
        return static_cast<std::uint8_t>(value >> shift);
    };
    const auto length = static_cast<std::int32_t>(blocks * sector_size);
    const int status = drive.run({command, 0, part(place, 24), part(place, 16), part(place, 8),
                                  part(place, 0), 0, part(blocks, 8), part(blocks, 0), 0},
                                 240, data, command == scsi::write_10 ? -length : length, &moved);
    // The sign of a length only tells the direction; callers need the number of bytes.
    moved = std::abs(moved);
    if (status == DSTAT_OK && moved != length)
        log_printf(
            LOG_DEBUG, "SCSI_CDRW: Drive %s, %s - requested byte count %d not equal to actual %d\n",
            drive.name().c_str(), command == scsi::write_10 ? "write" : "read", length, moved);
    return status;
}

// With the device locked. Whole sectors only.
std::int64_t transfer(writer &drive, scsi::command command, std::int64_t offset, std::size_t count,
                      char *data) {
    if (drive.is_offline()) return -OS_ENXIO;
    // Also holds for negative offsets, whose remainder is 0 or negative.
    if (offset % sector_size != 0) return -OS_EINVAL;
    std::size_t done = 0;
    // What is left below a whole sector isn't moved: of 5000 bytes in sectors of 2048, 4096 are. A
    // count below one sector gives 0 without a command.
    while (count - done >= sector_size) {
        const std::size_t blocks = std::min((count - done) / sector_size, most_blocks);
        std::int32_t moved = 0;
        const int status = move_blocks(drive, command, offset + static_cast<std::int64_t>(done),
                                       blocks, data != nullptr ? data + done : nullptr, moved);
        // An error is returned only if nothing was moved before it. Later on the caller gets the
        // count up to the failed command, and meets the error when he goes on from there.
        if (status != DSTAT_OK && done == 0) return disk_status_to_errno(status);
        if (status != DSTAT_OK) break;
        done += static_cast<std::size_t>(moved);
        // After a short command the next one would start in the wrong place, so the transfer ends
        // with what it has.
        if (static_cast<std::size_t>(moved) != blocks * sector_size) break;
    }
    return static_cast<std::int64_t>(done);
}

std::int64_t read(dte &device, std::int64_t offset, std::size_t count, void *buffer, int) {
    writer &drive = writer_of(device);
    const scsi_lock hold(drive.device());
    if (!hold) return -OS_EIO;
    // Reads refuse the sectors before the first, whereas writes accept them for the gap.
    if (offset < 0) return -OS_EINVAL;
    // The offset is cut to the capacity first, so the difference can't wrap around: with a
    // capacity of 10000, an offset of 12000 leaves 0 and the read returns 0.
    const std::uint64_t left =
        drive.capacity - std::min(static_cast<std::uint64_t>(offset), drive.capacity);
    return transfer(drive, scsi::read_10, offset,
                    static_cast<std::size_t>(std::min<std::uint64_t>(count, left)),
                    static_cast<char *>(buffer));
}

std::int64_t write(dte &device, std::int64_t offset, std::size_t count, const void *buffer, int) {
    writer &drive = writer_of(device);
    const scsi_lock hold(drive.device());
    if (!hold) return -OS_EIO;
    // Set before the transfer, because one that fails halfway may have given the drive data as
    // well. Without this mark `store` would return without a flush.
    drive.has_unstored = true;
    return transfer(drive, scsi::write_10, offset, count,
                    const_cast<char *>(static_cast<const char *>(buffer)));
}

void remove(dte &device) {
    if (device.on_other) return;
    const std::unique_ptr<writer> drive(&writer_of(device));
    // The number was taken by scsi_cdrw_install and is given back here once the device is gone.
    // The writer itself is freed on return.
    fs_devnum_free(drive->number, FS_UNITS_OPTICAL);
}

constexpr blkdev_ops operations{
    .open = open,
    .read = read,
    .write = write,
    .ioctl = control,
    .remove = remove,
};

int install(std::unique_ptr<writer> drive) {
    {
        // The block ends the lock before the device is put into the table, and before a failure
        // destroys the writer that it belongs to.
        const scsi_lock hold(drive->device());
        // A drive that can't be locked is treated like a dead one.
        const int status = hold ? drive->check_disc() : int{DSTAT_DEAD};
        if (status == DSTAT_DEAD || status == DSTAT_FAULT || status == DSTAT_BUSY) return -OS_EIO;
    }
    constexpr std::uint32_t interface_bits = 0x1ffffff;
    const std::uint32_t type = (scsi_bus_of(*drive->device()).interface & interface_bits) |
                               FS_TYPE_OPTICAL |
                               (drive->identity().removable ? FS_TYPE_REMOVABLE : FS_TYPE_FIXED);
    const int status = fs_device_install(
        drive->name().c_str(),
        {.type = type, .unit = static_cast<std::uint16_t>(drive->number), .state = drive.get()},
        operations);
    if (status == 0) static_cast<void>(drive.release()); // the device's until it is removed
    return status;
}

} // namespace

} // namespace cdrw

int scsi_cdrw_install(const scsi_handle &device, int lun, std::string *name) {
    // Comes first because the writer is made with its number. Until the device is installed, each
    // way out after a failure has to give the number back.
    const int number = fs_devnum_alloc(FS_UNITS_OPTICAL);
    if (number < 0) {
        log_printf(LOG_DEBUG, "SCSI_CDRW: scsi_cdrw_install, fs alloc devnum fail, %d\n", number);
        return -OS_ENFILE;
    }
    auto drive = std::make_unique<cdrw::writer>(device, lun, number);
    // Copied now, since the writer is moved into `install` and is gone afterwards if that fails.
    // The caller's string is set only on success.
    const std::string given = drive->name();
    const int status = cdrw::install(std::move(drive));
    if (status == 0)
        *name = given;
    else
        fs_devnum_free(number, FS_UNITS_OPTICAL);
    return status;
}

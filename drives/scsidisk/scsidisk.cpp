#include "drives/scsidisk/disk.h"

#include "fs/guid/guid.h"
#include "platform/scsi/protocol.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <memory>

namespace {

constexpr std::uint32_t attachment = 0x000F0000;
constexpr std::uint32_t usb = 0x00040000;
constexpr std::uint32_t can_be_unplugged = 0x01000000;

fs_device_group group_of(const scsi_device &device) {
    const bool is_usb = (scsi_bus_of(device).interface & attachment) == usb;
    return is_usb ? FS_UNITS_REMOVABLE : FS_UNITS_FIXED;
}

scsi_disk &disk_of(const dte &device) {
    return *static_cast<scsi_disk *>(device.info.state);
}

// ---------------------------------------------------------------- operations

int open(dte &device) {
    scsi_disk &disk = disk_of(device);
    const scsi_lock hold(disk.device());
    if (!hold) return -OS_EIO;
    disk.wake();
    if (disk.is_usable() && disk.capacity() != 0) return 0;
    if (!disk.check_alive()) return -OS_EIO;
    disk.check_medium();
    return disk.is_usable() ? 0 : -OS_EIO;
}

std::int64_t transfer(dte &device, std::int64_t offset, std::size_t count, void *data,
                      bool is_write) {
    constexpr std::size_t most_blocks = 65535, most_bytes = 32 << 20;
    scsi_disk &disk = disk_of(device);
    const scsi_lock hold(disk.device());
    if (!hold) return -OS_EIO;
    if (!disk.is_usable()) return -OS_ENXIO;
    const std::uint32_t size = disk.block_size();
    const fs_span span = fs_find_span(device, disk.capacity(), size, offset, count);
    if (span.start < 0) return span.start;
    for (std::size_t done = 0; done < span.count;) {
        const auto blocks = static_cast<std::uint32_t>(
            std::min({(span.count - done) / size, most_blocks, most_bytes / size}));
        const std::uint32_t start = disk_qos_timestamp();
        std::int32_t moved = 0;
        const int status = disk.move_blocks(
            (static_cast<std::uint64_t>(span.start) + done) / size, blocks,
            data != nullptr ? static_cast<std::byte *>(data) + done : nullptr, is_write, &moved);
        if (status != DSTAT_OK) return disk_status_to_errno(status);
        disk_qos_update(&disk.transfers, start, disk_qos_timestamp(),
                        static_cast<std::uint32_t>(moved), is_write);
        if (static_cast<std::uint32_t>(moved) != blocks * size) {
            log_printf(LOG_DEBUG,
                       "SCSI_DISK: Disk %s, %s - requested byte count %u not equal to actual %d\n",
                       disk.name().c_str(), is_write ? "write" : "read", blocks * size, moved);
            return -OS_EIO;
        }
        done += static_cast<std::size_t>(moved);
    }
    return static_cast<std::int64_t>(span.count);
}

std::int64_t read(dte &device, std::int64_t offset, std::size_t count, void *buffer, int) {
    return transfer(device, offset, count, buffer, false);
}

std::int64_t write(dte &device, std::int64_t offset, std::size_t count, const void *buffer, int) {
    return transfer(device, offset, count, const_cast<void *>(buffer), true);
}

int ioctl(dte &device, std::uint32_t code, void *argument) {
    scsi_disk &disk = disk_of(device);
    const scsi_lock hold(disk.device());
    if (!hold) return code == FS_DEV_READY ? -OS_ENXIO : -OS_EIO;
    switch (code) {
    case FS_DEV_READY: return disk.check_alive() ? 0 : -OS_ENXIO;
    case FS_DEV_FLUSH:
    case FS_DEV_SYNC: return disk_status_to_errno(disk.synchronize());
    case FS_DEV_STANDBY: return disk_status_to_errno(disk.stop());
    case FS_DEV_WAKE: return disk_status_to_errno(disk.wake());
    case FS_DEV_ACTIVITY: return 1;
    case FS_DEV_CHECK: return 0;
    case FS_DEV_QOS:
        return disk_qos_get_stats(&disk.transfers, static_cast<disk_qos_report *>(argument));
    case FS_DEV_SMART: return disk.read_smart(static_cast<fs_smart_data *>(argument));
    case FS_DEV_QUIRKS: {
        const int status = disk.try_quirks();
        *static_cast<fs_device_quirks *>(argument) = {disk.type(), disk.quirks()};
        return status;
    }
    default:
        return fs_disk_ioctl(device, code, argument,
                             {disk.capacity(), disk.media(device), disk.identify(device)});
    }
}

void remove(dte &device) {
    if (device.on_other) return;
    const std::unique_ptr<scsi_disk> disk(&disk_of(device));
    disk_qos_unregister(&disk->transfers);
    fs_devnum_free(disk->number(), group_of(*disk->device()));
}

constexpr blkdev_ops operations{
    .open = open, .read = read, .write = write, .ioctl = ioctl, .remove = remove};

} // namespace

scsi_disk::scsi_disk(const scsi_handle &its_device, int its_lun, int its_number)
    : scsi_unit(its_device, its_lun, "SCSI_DISK"), number_(its_number),
      type_((scsi_bus_of(*its_device).interface & 0x01ffffff) | FS_TYPE_DISK |
            (group_of(*its_device) == FS_UNITS_REMOVABLE ? can_be_unplugged : 0) |
            (scsi_lun_of(*its_device, its_lun).removable ? FS_TYPE_REMOVABLE : FS_TYPE_FIXED)) {
    name_ = (group_of(*its_device) == FS_UNITS_REMOVABLE ? "DU" : "DI") + std::to_string(number_);
}

fs_media_info scsi_disk::media(const dte &shown) const {
    constexpr std::uint64_t large = std::uint64_t{2} << 30, middle = 0x1fffffff;
    const std::uint64_t size = capacity();
    return {.capacity = fs_window_length(shown, size),
            .block_size = block_size_,
            .alignment = size >= large   ? 32'768
                         : size > middle ? 8192
                                         : block_size_,
            .flags = FS_MEDIA_READABLE | FS_MEDIA_WRITABLE |
                     (identity().removable ? std::uint32_t{FS_MEDIA_REMOVABLE} : 0) |
                     (size != 0 ? std::uint32_t{FS_MEDIA_PRESENT} : 0) |
                     (is_write_protected_ ? std::uint32_t{FS_MEDIA_WRITE_PROTECTED} : 0),
            .changes = changes_};
}

int scsi_disk::move_blocks(std::uint64_t block, std::uint32_t count, void *data, bool is_write,
                           std::int32_t *moved) {
    const auto size = static_cast<std::int32_t>(count * block_size_);
    scb wanted{.data = data, .length = is_write ? -size : size, .timeout_ms = 30'000};
    if (needs_long_commands_) {
        wanted.command[0] = is_write ? scsi::write_16 : scsi::read_16;
        bytes::store(&wanted.command[2], block, std::endian::big);
        bytes::store_be32(&wanted.command[10], count);
        wanted.command_length = 16;
    } else {
        wanted.command[0] = is_write ? scsi::write_10 : scsi::read_10;
        bytes::store_be32(&wanted.command[2], static_cast<std::uint32_t>(block));
        bytes::store(&wanted.command[7], static_cast<std::uint16_t>(count), std::endian::big);
        wanted.command_length = 10;
    }
    const int status = command(wanted);
    *moved = std::abs(wanted.moved);
    return status;
}

int scsi_disk_install(const scsi_handle &device, int lun, std::string *name) {
    log_printf(LOG_DEBUG, "SCSI_DISK: scsi_disk_install, lun %d\n", lun);
    const fs_device_group group = group_of(*device);
    const int number = fs_devnum_alloc(group);
    if (number < 0) {
        log_printf(LOG_DEBUG,
                   "SCSI_DISK: scsi_disk_install, lun %d, Unable to allocate drive name\n", lun);
        return -OS_ENODEV;
    }
    auto disk = std::make_unique<scsi_disk>(device, lun, number);
    log_printf(LOG_DEBUG, "SCSI_DISK: scsi_disk_install, lun %d, allocated drive name %s\n", lun,
               disk->name().c_str());
    int status = -OS_EIO;
    {
        const scsi_lock hold(device);
        if (hold) {
            disk->learn_quirks();
            if (!disk->is_offline()) disk->check_medium();
            if (!disk->is_offline()) {
                disk->enable_smart();
                status = 0;
            }
        }
    }
    if (status == 0) {
        const scsi_inquiry &identity = disk->identity();
        log_printf(LOG_DEBUG, "SCSI_DISK: scsi_disk_install, make <%s> model <%s> revision <%s>\n",
                   identity.vendor.c_str(), identity.product.c_str(), identity.revision.c_str());
        disk_qos_register(&disk->transfers);
        *name = disk->name();
        status = fs_device_install(
            name->c_str(),
            {.type = disk->type(), .unit = static_cast<std::uint16_t>(number), .state = disk.get()},
            operations);
        if (status != 0) disk_qos_unregister(&disk->transfers);
    }
    if (status != 0)
        fs_devnum_free(number, group);
    else
        static_cast<void>(disk.release()); // the device's until it is removed
    return status;
}

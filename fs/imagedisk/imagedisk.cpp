/*
 * Makes image files of the machine usable as block devices. Installing opens an image, wraps it in
 * an image_disk and hands that to the device as its state, where each operation finds it again
 * through disk_of. Reads and writes turn their offset into a span of the image first and then move
 * the data, keeping statistics. The state belongs to the device from a successful install until
 * remove.
 */
#include "fs/imagedisk/imagedisk.h"

#include "fs/qos/qos.h"
#include "platform/machine/health.h"
#include "platform/machine/machine.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/threads/errors.h"

#include <atomic>
#include <filesystem>
#include <memory>
#include <string_view>

namespace {

constexpr std::uint32_t sector = 512;

// Created by image_disk_install and freed by remove. Its address must not change while it is
// installed, since the device and the list of statistics point into it. window_lock guards the
// device's window and not the transfers.
struct image_disk {
    std::unique_ptr<machine::image> image;
    image_disk_info info;
    std::uint64_t capacity; // whole sectors
    os_mutex window_lock;
    disk_qos_stats transfers;
    // The image's file name without its extension, which is also the key for its health data.
    std::string name;                  // "hdd0"
    std::atomic<bool> was_used{false}; // since somebody asked
};

image_disk &disk_of(const dte &device) {
    return *static_cast<image_disk *>(device.info.state);
}

fs_span find_span(dte &device, std::int64_t offset, std::size_t count) {
    image_disk &disk = disk_of(device);
    // Held only for the lookup, so a slow transfer doesn't keep others from the window.
    const os_mutex_guard hold(disk.window_lock);
    return fs_find_span(device, disk.capacity, sector, offset, count);
}

template <typename operation>
std::int64_t transfer(image_disk &disk, bool written, operation move) {
    const std::uint32_t start = disk_qos_timestamp();
    // Set before the data moves, so even a failed attempt counts as use. The statistics take only
    // what succeeded.
    disk.was_used = true;
    const std::int64_t moved = move();
    if (moved < 0) return -OS_EIO;
    disk_qos_update(&disk.transfers, start, disk_qos_timestamp(), static_cast<std::uint32_t>(moved),
                    written);
    return moved;
}

std::int64_t read(dte &device, std::int64_t offset, std::size_t count, void *buffer, int) {
    const fs_span span = find_span(device, offset, count);
    // A negative start is the error number itself. Otherwise it is a place in the image, and
    // span.count is what may be moved there, not the caller's count.
    if (span.start < 0) return span.start;
    image_disk &disk = disk_of(device);
    return transfer(disk, false, [&] {
        return disk.image->read(static_cast<std::uint64_t>(span.start), buffer, span.count);
    });
}

std::int64_t write(dte &device, std::int64_t offset, std::size_t count, const void *buffer, int) {
    const fs_span span = find_span(device, offset, count);
    if (span.start < 0) return span.start;
    image_disk &disk = disk_of(device);
    // Asked at every write; a bad offset has already been answered with its own error by then.
    if (disk.image->is_write_protected()) return -OS_EACCES;
    return transfer(disk, true, [&] {
        return disk.image->write(static_cast<std::uint64_t>(span.start), buffer, span.count);
    });
}

fs_media_info media_of(const dte &device, const image_disk &disk) {
    fs_media_info media;
    // The length of the device's window and not of the image, so that a device covering a part
    // reports its own size.
    media.capacity = fs_window_length(device, disk.capacity);
    media.block_size = sector;
    media.alignment = disk.info.alignment;
    media.flags =
        FS_MEDIA_PRESENT | FS_MEDIA_READABLE |
        (disk.image->is_write_protected() ? FS_MEDIA_WRITE_PROTECTED : FS_MEDIA_WRITABLE) |
        ((disk.info.type & FS_TYPE_REMOVABLE) != 0 ? FS_MEDIA_REMOVABLE : 0U);
    return media;
}

// Each of the 30 attributes takes 12 bytes, with its number first and its value from the sixth on.
bool expects_to_fail(const fs_smart_data &health) {
    constexpr std::uint8_t replaced_sectors = 5;
    constexpr unsigned most_replaced = 34;
    // The table starts behind two bytes, so the first number is at 2 with its value at 7, and the
    // last number is at 350. 34 replaced sectors still pass, 35 don't.
    for (std::size_t at = 2; at < 2 + std::size_t{30} * 12; at += 12)
        if (health.at(at) == replaced_sectors &&
            bytes::load_le32(&health.at(at + 5)) > most_replaced)
            return true;
    return false;
}

int tell_health(const image_disk &disk, std::uint32_t code, void *argument) {
    const auto health = machine::smart_data(disk.name);
    // Without health data a check passes, while a request for the data itself fails. Only the
    // latter writes through `argument`, which must then point to an fs_smart_data.
    if (code == FS_DEV_CHECK) return health && expects_to_fail(*health) ? -OS_EINVAL : 0;
    if (!health) return -OS_EACCES;
    *static_cast<fs_smart_data *>(argument) = *health;
    return 0;
}

int ioctl(dte &device, std::uint32_t code, void *argument) {
    image_disk &disk = disk_of(device);
    // Reads and clears in one step, so a transfer that starts in between is not lost but reported
    // next time.
    if (code == FS_DEV_ACTIVITY) return disk.was_used.exchange(false) ? 1 : 0;
    if (code == FS_DEV_SMART || code == FS_DEV_CHECK) return tell_health(disk, code, argument);
    if (code == FS_DEV_FLUSH || code == FS_DEV_SYNC) return disk.image->sync() ? 0 : -OS_EIO;
    if (code == FS_DEV_READY) return 0;
    if (code == FS_DEV_QOS)
        return disk_qos_get_stats(&disk.transfers, static_cast<disk_qos_report *>(argument));
    // The codes above don't touch the window. From here on it is read, by media_of among others,
    // so it must not change until the answer is complete.
    const os_mutex_guard hold(disk.window_lock);
    return fs_disk_ioctl(device, code, argument,
                         {disk.capacity, media_of(device, disk),
                          fs_identify(device, "ZRK", disk.info.product, "1.0", "")});
}

void remove(dte &device) {
    // A device that stands on another one doesn't own the state, so only the underlying device may
    // free it.
    if (device.on_other) return;
    const std::unique_ptr<image_disk> disk(&disk_of(device));
    // The statistics lie inside the disk, so they have to leave the list before `disk` frees it at
    // the end.
    disk_qos_unregister(&disk->transfers);
}

constexpr blkdev_ops operations{.read = read, .write = write, .ioctl = ioctl, .remove = remove};

} // namespace

int image_disk_install(const char *name, const std::string &path, const image_disk_info &info) {
    auto image = machine::image::open(path);
    if (image == nullptr) return -OS_ENOMEDIUM;
    // Bytes behind the last whole sector are out of reach: an image of 1300 bytes has a capacity
    // of 1024.
    const std::uint64_t capacity = image->size() / sector * sector;
    std::unique_ptr<image_disk> disk(new image_disk{
        std::move(image), info, capacity, {}, {}, std::filesystem::path(path).stem()});
    os_mutex_create(&disk->window_lock, "IMG_DSK");
    // Comes before the install, because the device can be used as soon as that succeeds.
    disk_qos_register(&disk->transfers);
    const int status = fs_device_install(
        name, {.type = info.type, .unit = info.unit, .state = disk.get()}, operations);
    // After a failure the disk is still owned here and is freed on return, so its statistics have
    // to be taken off the list first.
    if (status < 0)
        disk_qos_unregister(&disk->transfers);
    else
        static_cast<void>(disk.release()); // the device's until it is removed
    return status;
}

void image_disks_install_all() {
    constexpr std::string_view kind = "hdd";
    for (const machine::drive &each : machine::drives()) {
        if (!each.name.starts_with(kind)) continue;
        // "hdd0" becomes "DH0". Drives of other kinds are passed over, and an image that can't be
        // installed is logged without stopping the rest.
        const std::string name = "DH" + each.name.substr(kind.size());
        const int status = image_disk_install(name.c_str(), each.path);
        if (status != 0)
            log_printf(LOG_ERROR, "DRIVES: %s can't be used, %s\n", each.path.c_str(),
                       os_error_text(-status));
    }
}

/*
 * Offers a zeroed block of memory as a disk device. One ram_disk object holds the storage, its
 * capacity and a change counter, and the device's operations take its lock before they touch them,
 * so a resize can't free memory in the middle of a copy. Installing allocates the default size,
 * and an FS_RAM_RESIZE request may replace it later. A failed allocation leaves the device without
 * a medium.
 */
#include "fs/ramdisk/ramdisk.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"

#include <cstdlib>
#include <cstring>
#include <memory>

namespace {

constexpr std::uint32_t sector = 512;
constexpr ram_disk_size default_size{32, 2 * sector};

// The storage comes from calloc, so it has to go back through free rather than delete.
struct free_memory {
    void operator()(std::byte *memory) const { std::free(memory); }
};

struct ram_disk {
    os_mutex lock{"RAM_DSK"};
    bool installed = false;
    std::unique_ptr<std::byte[], free_memory> storage;
    std::uint64_t capacity = 0;
    std::uint16_t changes = 0; // whoever mounted the old contents notices

    void clear() {
        ++changes;
        if (storage != nullptr) std::memset(storage.get(), 0, capacity);
    }

    // False without memory; there is no medium then.
    bool resize(ram_disk_size size) {
        if (size.pages == 0) size = default_size;
        // Rounds a page up to whole sectors: 1000 bytes become 2 sectors, or 1024 bytes. The sum
        // is done in 64 bits, as a page size near the 32-bit limit would overflow.
        const std::uint64_t page_sectors = (std::uint64_t{size.page_size} + sector - 1) / sector;
        const std::uint64_t wanted = size.pages * page_sectors * sector;
        // The same size keeps its memory and is only zeroed.
        if (wanted == capacity) {
            clear();
            return true;
        }
        ++changes;
        // The old block goes first, so the two never take up memory together. The old contents are
        // therefore lost even if the allocation fails.
        storage.reset();
        // Takes memory only where something is written, and no time to clear it.
        storage.reset(static_cast<std::byte *>(std::calloc(wanted, 1)));
        // A capacity of 0 after a failure makes a later request for a real size allocate again
        // instead of taking the shortcut above.
        capacity = storage != nullptr ? wanted : 0;
        return storage != nullptr;
    }
};

ram_disk &disk() {
    static ram_disk the_disk;
    return the_disk;
}

int ram_open(dte &device) {
    const os_mutex_guard hold(disk().lock);
    if (!disk().installed) return -OS_ENXIO;
    if (!device.on_other && (device.flags & FS_DFLAG_NEW) != 0) device.window = {};
    // A failed resize leaves the disk installed but without storage, which is told apart from a
    // disk that isn't installed.
    return disk().storage != nullptr ? 0 : -OS_ENOMEDIUM;
}

std::int64_t ram_read(dte &device, std::int64_t offset, std::size_t count, void *buffer, int) {
    const os_mutex_guard hold(disk().lock);
    if (disk().storage == nullptr) return -OS_ENXIO;
    // The span is in bytes from the start of the storage, or carries a negative error in `start`.
    // Its count, not the caller's, is what gets copied and returned.
    const fs_span span = fs_find_span(device, disk().capacity, sector, offset, count);
    if (span.start < 0) return span.start;
    std::memcpy(buffer, disk().storage.get() + span.start, span.count);
    return static_cast<std::int64_t>(span.count);
}

std::int64_t ram_write(dte &device, std::int64_t offset, std::size_t count, const void *buffer,
                       int) {
    const os_mutex_guard hold(disk().lock);
    if (disk().storage == nullptr) return -OS_ENXIO;
    const fs_span span = fs_find_span(device, disk().capacity, sector, offset, count);
    if (span.start < 0) return span.start;
    std::byte *const target = disk().storage.get() + span.start;
    // A null buffer asks for zeros.
    if (buffer != nullptr) {
        std::memcpy(target, buffer, span.count);
    } else {
        std::memset(target, 0, span.count);
    }
    return static_cast<std::int64_t>(span.count);
}

// Doesn't lock, so the caller must hold the disk's lock, as ram_ioctl does.
fs_media_info media_of(const dte &device) {
    fs_media_info media;
    media.capacity = fs_window_length(device, disk().capacity);
    media.block_size = media.alignment = sector;
    if (disk().storage != nullptr)
        media.flags = FS_MEDIA_PRESENT | FS_MEDIA_READABLE | FS_MEDIA_WRITABLE;
    media.changes = disk().changes;
    return media;
}

int ram_ioctl(dte &device, std::uint32_t code, void *argument) {
    const os_mutex_guard hold(disk().lock);
    switch (code) {
    case FS_DEV_READY:
    case FS_DEV_FLUSH:
    // Writes land in the storage at once, so there is nothing to flush; these requests only tell
    // whether there is storage.
    case FS_DEV_SYNC: return disk().storage != nullptr ? 0 : -OS_ENXIO;
    case FS_RAM_RESIZE:
        if (device.on_other) return -OS_EACCES;
        return disk().resize(*static_cast<const ram_disk_size *>(argument)) ? 0 : -OS_ENOMEM;
    default:
        return fs_disk_ioctl(device, code, argument,
                             {disk().capacity, media_of(device),
                              fs_identify(device, "ZRK", "GEN3 RAMDISK", "1.0", "0000")});
    }
}

void ram_remove(dte &device) {
    if (device.on_other) return;
    const os_mutex_guard hold(disk().lock);
    disk().installed = false;
    disk().storage.reset();
    // Without this a new installation would find the default size already in place, and resize()
    // would return true with no storage behind it.
    disk().capacity = 0;
}

constexpr blkdev_ops ram_ops{
    .open = ram_open,
    .read = ram_read,
    .write = ram_write,
    .ioctl = ram_ioctl,
    .remove = ram_remove,
};

int install(int disk_num) {
    if (disk_num != 0) return -OS_EINVAL;
    {
        const os_mutex_guard hold(disk().lock);
        if (disk().installed) {
            disk().clear();
            return 0;
        }
        if (!disk().resize(default_size)) return -OS_ENOMEDIUM;
        // Set before the device is installed, because ram_open turns callers away until then.
        disk().installed = true;
    }
    const int status = fs_device_install("DR0", {.type = FS_TYPE_RAM_DISK}, ram_ops);
    if (status < 0)
        log_printf(LOG_DEBUG,
                   "RAM_DISK: ram_disk_install, disk_num %d - fs_device_install fail\r\n",
                   disk_num);
    return status;
}

} // namespace

int ram_disk_install(int disk_num) {
    log_printf(LOG_DEBUG, "RAM_DISK: ram_disk_install, disk_num %d\r\n", disk_num);
    const int status = install(disk_num);
    log_printf(LOG_DEBUG, " - status %d\n", -status);
    return status;
}

// What can be asked of a RAM disk, and how its medium is changed.
#include "fs/nandram/disk.h"

#include "runtime/format/held_text.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <utility>

namespace nandram {

std::unique_ptr<backed_memory> find_memory(const std::string &nand,
                                           const nand_ramdisk_extent &extent, int *status) {
    auto place = backing::open(nand, extent.start, extent.length, status);
    return place ? std::make_unique<backed_memory>(std::move(*place)) : nullptr;
}

namespace {

constexpr int soon_seconds = 10;
constexpr std::uint32_t performance_check = 0x20001014; // the drive manager's, for the NAND device

// ---------------------------------------------------------------- loading and unloading

int unload(ram_disk &disk, bool discard) {
    if (disk.memory == nullptr) return 0;
    log_printf(LOG_DEBUG, "NAND_RAMDISK: %s media unload request\n", disk.nand.c_str());
    const int status = discard ? 0 : disk.flush();
    const os_mutex_guard reading(disk.reading);
    disk.memory.reset();
    return status;
}

int load(dte &device, ram_disk &disk, const nand_ramdisk_load &wanted) {
    if ((wanted.flags & NAND_RAM_UNLOAD) != 0)
        return unload(disk, (wanted.flags & NAND_RAM_DISCARD) != 0);
    log_printf(LOG_DEBUG, "NAND_RAMDISK: %s media load request\n", disk.nand.c_str());
    int status = 0;
    auto next = find_memory(disk.nand, wanted.extent, &status);
    if (next == nullptr) return status;
    if (disk.memory != nullptr && disk.memory->nand().place() == next->nand().place()) return 0;
    unload(disk, (wanted.flags & NAND_RAM_DISCARD) != 0);
    status = next->load();
    if (status < 0) return status;
    const os_mutex_guard reading(disk.reading);
    disk.memory = std::move(next);
    device.window = {};
    return 0;
}

nand_ramdisk_load loaded(const ram_disk &disk) {
    if (disk.memory == nullptr) return {NAND_RAM_UNLOAD, {0, 0}};
    const extent &place = disk.memory->nand().place();
    return {0,
            {std::int64_t{place.first} * place.block_size,
             std::int64_t{place.count} * place.block_size}};
}

// ---------------------------------------------------------------- control codes

fs_media_info media_of(const dte &device, const ram_disk &disk) {
    fs_media_info media;
    if (disk.memory != nullptr) {
        fs_device_ioctl(disk.memory->nand().device(), FS_DEV_MEDIA, &media);
        media.capacity = fs_window_length(device, disk.memory->size());
    }
    media.block_size = media.alignment = sector;
    return media;
}

fs_geometry geometry_of(const dte &device, const ram_disk &disk) {
    const std::uint64_t size = disk.memory != nullptr ? disk.memory->size() : 0;
    fs_geometry geometry;
    geometry.block_size = sector;
    geometry.heads = geometry.sectors = 1;
    geometry.cylinders = static_cast<std::uint16_t>(std::min<std::uint64_t>(size / sector, 1024));
    geometry.size = std::uint64_t{geometry.cylinders} * sector;
    geometry.media_descriptor =
        (media_of(device, disk).flags & FS_MEDIA_REMOVABLE) != 0 ? 0xF0 : 0xF8;
    return geometry;
}

void print_summary(std::FILE *output, const backed_memory &memory) {
    const backing &nand = memory.nand();
    const extent &place = nand.place();
    const std::uint64_t capacity = std::uint64_t{nand.device_blocks()} * place.block_size;
    std::fprintf(output, "NLBA device for NRAMDISK backing store = %s\r\n", nand.device()->name);
    std::fprintf(
        output,
        "NLBA block size = %u bytes, total block count = %u, total capacity %llu kbytes\r\n",
        place.block_size, nand.device_blocks(), static_cast<unsigned long long>(capacity / 1024));
    std::fprintf(
        output,
        "NLBA extent mapped for NRAMDISK use = %u blocks (first LBA = %u, last LBA = %u)\r\n",
        place.count, place.first, place.first + place.count - 1);
    std::fprintf(output,
                 "Using 2 data copies (primary and mirror) => resulting NRAMDISK capacity = %zu "
                 "kbytes\r\n",
                 memory.size() / 1024);
    std::fprintf(output, "Write access counter = %llu\r\nRead access counter = %llu\r\n",
                 static_cast<unsigned long long>(memory.write_count()),
                 static_cast<unsigned long long>(memory.read_count()));
}

int diagnose(const dte &device, const ram_disk &disk, std::FILE *output, fs_diagnosis &wanted) {
    wanted.result = FS_DIAGNOSIS_GOOD;
    if (wanted.test == 0) {
        std::fprintf(output,
                     "%s: Available diagnostics tests =>\r\n"
                     "0 - Show list of available diagnostic tests\r\n"
                     "1 - Show summary of device configuration and status\r\n",
                     device.name);
    } else if (wanted.test == 1) {
        if (disk.memory == nullptr) return -OS_ENOMEDIUM;
        print_summary(output, *disk.memory);
    } else {
        std::fprintf(output, "%s: Invalid test number %d\r\n", device.name, wanted.test);
        wanted.result = FS_DIAGNOSIS_FAULT;
    }
    return 0;
}

int set_window(dte &device, ram_disk &disk, const fs_window &window) {
    const os_mutex_guard reading(disk.reading);
    return fs_set_window(device, window, disk.memory != nullptr ? disk.memory->size() : 0);
}

} // namespace

int control(dte &device, std::uint32_t code, void *argument) {
    ram_disk &disk = disk_of(device);
    if (code == FS_DEV_QOS)
        return disk_qos_get_stats(&disk.stats, static_cast<disk_qos_report *>(argument));
    if (code == FS_DEV_DIAGNOSE) {
        auto &wanted = *static_cast<fs_diagnosis *>(argument);
        const held_text text(wanted.output);
        const os_mutex_guard hold(disk.writing);
        return diagnose(device, disk, text.stream(), wanted);
    }
    const os_mutex_guard hold(disk.writing);
    switch (code) {
    case FS_DEV_READY:
    case FS_DEV_WAKE: return 0;
    case FS_DEV_FLUSH: disk.seconds_left = std::min(disk.seconds_left, soon_seconds); return 0;
    case FS_DEV_SYNC:
    case FS_DEV_STANDBY: return disk.flush();
    case FS_DEV_SET_WINDOW:
        return set_window(device, disk, *static_cast<const fs_window *>(argument));
    case FS_DEV_GET_WINDOW: *static_cast<fs_window *>(argument) = device.window; return 0;
    case FS_DEV_MEDIA: *static_cast<fs_media_info *>(argument) = media_of(device, disk); return 0;
    case FS_DEV_GEOMETRY:
        *static_cast<fs_geometry *>(argument) = geometry_of(device, disk);
        return 0;
    case FS_DEV_IDENTITY:
        *static_cast<fs_device_identity *>(argument) =
            fs_identify(device, "ZRK", "NAND RAMDISK", "1.0", "0000");
        return 0;
    case FS_NAND_RAM_LOAD:
        return load(device, disk, *static_cast<const nand_ramdisk_load *>(argument));
    case FS_NAND_RAM_LOADED: *static_cast<nand_ramdisk_load *>(argument) = loaded(disk); return 0;
    case performance_check:
        if (disk.memory == nullptr) return -OS_ENOMEDIUM;
        return fs_device_ioctl(disk.memory->nand().device(), code, argument);
    default: return -OS_ENOTSUP;
    }
}

} // namespace nandram

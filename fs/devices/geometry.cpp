/*
 * Finds the heads, sectors and cylinders of a disk, from its driver or else from its size and a
 * table of shapes.
 */
#include "fs/devices/devices.h"

#include <algorithm>
#include <array>

namespace {

// How old systems, which count in cylinders, see a medium of so many blocks.
struct shape {
    std::uint64_t most_blocks;
    std::uint16_t heads;
    std::uint16_t sectors;
};
// Sorted by size, as the first shape that fits is taken. The limits keep the cylinders below 1024:
// 1'032'191 blocks at 16 * 63 per cylinder give 1023.
constexpr std::array shapes{
    shape{511, 1, 2},          shape{2047, 2, 4},          shape{8095, 2, 16},
    shape{1'032'191, 16, 63},  shape{2'064'383, 32, 63},   shape{4'128'767, 64, 63},
    shape{8'257'535, 128, 63}, shape{16'450'559, 255, 63},
};
constexpr std::uint16_t largest_cylinders = 1024; // of anything larger

} // namespace

int fs_device_get_geometry(dte *device, fs_geometry *geometry) {
    *geometry = {};
    // RAM disks pass this test too, optical drives and plain NAND don't.
    if (!fs_is_disk(device->info.type)) return -OS_ENOTBLK;
    // A size of 0 counts as no answer, and whatever the driver left in the record is cleared.
    if (fs_device_ioctl(device, FS_DEV_GEOMETRY, geometry) >= 0 && geometry->size != 0) return 0;
    *geometry = {};

    fs_media_info media;
    if (const int status = fs_device_ioctl(device, FS_DEV_MEDIA, &media); status < 0) return status;
    // Without a block size there is nothing to divide by; the caller gets success and a record of
    // zeros.
    if (media.block_size == 0) return 0;
    const std::uint64_t blocks = media.capacity / media.block_size;
    const auto *const fitting = std::ranges::find_if(
        shapes, [blocks](const shape &each) { return blocks <= each.most_blocks; });
    const bool fits = fitting != shapes.end();
    geometry->block_size = media.block_size;
    geometry->heads = fits ? fitting->heads : 16;
    geometry->sectors = fits ? fitting->sectors : 63;
    const std::uint64_t track_blocks = std::uint64_t{geometry->heads} * geometry->sectors;
    // Rounded down: 1'000'000 blocks / 1008 give 992 cylinders, so the size below can be less than
    // the medium's capacity.
    geometry->cylinders =
        fits ? static_cast<std::uint16_t>(blocks / track_blocks) : largest_cylinders;
    geometry->size = geometry->cylinders * track_blocks * media.block_size;
    geometry->media_descriptor = (media.flags & FS_MEDIA_REMOVABLE) != 0 ? 0xF0 : 0xF8;
    return 0;
}

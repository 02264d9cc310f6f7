/*
 * Keeps sixteen sectors and, for one it doesn't have, reads over the buffer that was used longest
 * ago; empty buffers, with a last use of 0, go first.
 */
#include "fs/iso9660/sectors.h"

#include <algorithm>

namespace iso {

std::span<const std::uint8_t> sector_cache::read(std::uint32_t sector) {
    const auto known = std::ranges::find_if(
        buffers_, [=](const buffer &each) { return each.last_used != 0 && each.sector == sector; });
    if (known != buffers_.end()) {
        known->last_used = ++clock_;
        return known->bytes;
    }
    buffer &oldest = *std::ranges::min_element(buffers_, {}, &buffer::last_used);
    // Marked empty before reading: a failed read may leave mixed bytes, which mustn't be found
    // under the old sector number.
    oldest.last_used = 0;
    const std::int64_t count = fs_device_read(device_, std::int64_t{sector} * sector_size,
                                              oldest.bytes.size(), oldest.bytes.data());
    if (count != sector_size) return {};
    oldest.sector = sector;
    oldest.last_used = ++clock_;
    return oldest.bytes;
}

} // namespace iso

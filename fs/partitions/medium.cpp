/*
 * Vets a device, moves blocks to and from it, and works out where partitions go. A format calls
 * look_at first, and the medium it returns carries the block size that read and write turn block
 * numbers into bytes with. `place` serves making a table and answers in units; find_hole serves
 * loading one and works in bytes.
 */
#include "fs/partitions/internal.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <limits>

namespace partitions {

// A short read counts as a failure. The buffer may have been changed even then.
bool medium::read(std::int64_t block, std::span<std::uint8_t> data) const {
    return fs_device_read(device, block * block_size, data.size(), data.data()) ==
           static_cast<std::int64_t>(data.size());
}

// The device's own error is passed on; a short write has none and becomes -OS_EIO.
int medium::write(std::int64_t block, std::span<const std::uint8_t> data) const {
    const std::int64_t written =
        fs_device_write(device, block * block_size, data.size(), data.data());
    if (written == static_cast<std::int64_t>(data.size())) return 0;
    return written < 0 ? static_cast<int>(written) : -OS_EIO;
}

std::optional<medium> look_at(dte *device, bool to_write, std::int64_t smallest_block,
                              const log_names &names, int *status) {
    const auto refuse = [&](int error, const char *why) {
        log_printf(LOG_DEBUG, "%s: %s_%s_partitions, %s\n", names.prefix,
                   to_write ? "make" : "load", names.format, why);
        *status = error;
        return std::nullopt;
    };
    fs_media_info media;
    if (fs_device_ioctl(device, FS_DEV_MEDIA, &media) != 0)
        return refuse(-OS_ENOMEDIUM, "get media info fail");
    if ((media.flags & FS_MEDIA_PRESENT) == 0) return refuse(-OS_ENOMEDIUM, "ENOMEDIUM");
    const std::uint32_t needed = to_write ? FS_MEDIA_WRITABLE : FS_MEDIA_READABLE;
    if (media.block_size < smallest_block || media.capacity == 0 || (media.flags & needed) == 0) {
        std::array<char, 96> why{};
        std::snprintf(why.data(), why.size(),
                      "EBADFORMAT, blocksize %u, capacity %llu, media flags 0x%X", media.block_size,
                      0ULL + media.capacity, media.flags);
        return refuse(-OS_EBADFORMAT, why.data());
    }
    fs_window window;
    if (fs_device_ioctl(device, FS_DEV_GET_WINDOW, &window) != 0)
        return refuse(-OS_ENOTSUP, "get log addr fail");
    medium found;
    found.device = device;
    found.block_size = media.block_size;
    found.blocks = static_cast<std::int64_t>(media.capacity / media.block_size);
    found.absolute_start = window.start;
    // At least 1, since round_up and round_down divide by it. An alignment of 1 MiB with blocks of
    // 512 bytes gives 2048.
    found.alignment = std::max<std::int64_t>(media.alignment / media.block_size, 1);
    found.flags = media.flags;
    *status = 0;
    return found;
}

// Walks the entries in order with `next` as the first free unit, so starts must ascend. With units
// of 512, alignment 2048 and a room from 1, an entry of 1000000 bytes without a start goes to
// 2048; its 1954 units round up to 2048, and `next` becomes 4096. With only_aligned they round
// down to 0 and the layout is refused.
std::optional<std::vector<placement>> place(const std::vector<partition_entry> &entries,
                                            const usable_room &room, const log_names &names) {
    std::vector<placement> places(entries.size());
    std::int64_t next = room.first;
    for (std::size_t i = 0; i < entries.size(); ++i) {
        const partition_entry &wanted = entries[i];
        if (wanted.size == 0) continue;
        std::int64_t first =
            wanted.start > 0 ? round_up(wanted.start, room.unit) / room.unit : next;
        // A start that the caller gave keeps its place, unless the room takes only aligned ones.
        if (wanted.start <= 0 || room.only_aligned) first = round_up(first, room.alignment);
        if (first < next || first > room.last) {
            log_printf(LOG_DEBUG, "%s: %s, part_num %d, start %s %lld invalid\n", names.prefix,
                       names.builder, static_cast<int>(i), names.unit,
                       static_cast<long long>(first));
            return std::nullopt;
        }
        std::int64_t count = 0;
        // A negative size asks for the rest of the room, rounded down so that it can't pass the
        // end.
        if (wanted.size < 0)
            count = round_down(std::min(room.last - first + 1, room.longest), room.alignment);
        else if (room.only_aligned)
            count = round_down(round_up(wanted.size, room.unit) / room.unit, room.alignment);
        else
            count = round_up(round_up(wanted.size, room.unit) / room.unit, room.alignment);
        if (count <= 0 || first + count - 1 > room.last) {
            log_printf(LOG_DEBUG, "%s: %s, part_num %d, size_%ss %lld invalid\n", names.prefix,
                       names.builder, static_cast<int>(i), names.unit,
                       static_cast<long long>(count));
            return std::nullopt;
        }
        places[i] = {first, count};
        next = first + count;
    }
    return places;
}

void find_hole(partition_info &info, std::int64_t first_usable, std::int64_t unit,
               const log_names &names) {
    // The largest value stands for "no partition found". Empty slots are skipped, as their start
    // of 0 would hide any hole.
    std::int64_t lowest = std::numeric_limits<std::int64_t>::max();
    for (const partition_entry &each : info.entries)
        if (each.size > 0) lowest = std::min(lowest, each.start);
    // first_usable is in bytes, like the starts; `unit` only scales the log. A first partition at
    // 1048576 with 512 usable leaves a hole of 1048064 bytes.
    const bool any = lowest != std::numeric_limits<std::int64_t>::max() && lowest > first_usable;
    info.hole_start = any ? first_usable : 0;
    info.hole_size = any ? lowest - first_usable : 0;
    if (any)
        log_printf(LOG_DEBUG, "%s: partition hole start %s %llu, size %llu %ss\n\r", names.prefix,
                   names.position, 0ULL + info.hole_start / unit, 0ULL + info.hole_size / unit,
                   names.unit);
    else
        log_printf(LOG_DEBUG, "%s: no partition hole\n\r", names.prefix);
}

} // namespace partitions

// What the table formats share.
#pragma once

#include "fs/devices/devices.h"
#include "fs/partitions/partitions.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace partitions {

// What a format's log lines call it and what it counts in.
struct log_names {
    const char *prefix;   // "PART_GPT"
    const char *format;   // "gpt", as in load_gpt_partitions
    const char *builder;  // whoever places new partitions
    const char *unit;     // "block"
    const char *position; // "LBA"
};

// An open device as the formats see it.
struct medium {
    dte *device = nullptr;
    std::int64_t block_size = 0;
    std::int64_t blocks = 0;
    std::int64_t absolute_start = 0; // of the device's window on the physical medium
    std::int64_t alignment = 1;      // blocks that a partition should begin and end on
    std::uint32_t flags = 0;

    bool read(std::int64_t block, std::span<std::uint8_t> data) const;
    // 0 or minus an error number.
    int write(std::int64_t block, std::span<const std::uint8_t> data) const;
};
// Nothing with the reason in `status`, for a device without a usable medium.
std::optional<medium> look_at(dte *device, bool to_write, std::int64_t smallest_block,
                              const log_names &names, int *status);

constexpr std::int64_t round_up(std::int64_t value, std::int64_t to) {
    return (value + to - 1) / to * to;
}
constexpr std::int64_t round_down(std::int64_t value, std::int64_t to) {
    return value / to * to;
}

// Where the wanted partitions go, in units of the format (blocks or sectors).
struct placement {
    std::int64_t first;
    std::int64_t count;
};
struct usable_room {
    std::int64_t unit;      // bytes
    std::int64_t first;     // usable unit
    std::int64_t last;      // usable unit
    std::int64_t alignment; // units
    std::int64_t longest;   // units that a partition of "the rest" may have
    // Partitions begin and end on the alignment: a start is rounded up to it, a size down.
    bool only_aligned = false;
};
// A place for every entry, {0, 0} for empty ones; nothing when one doesn't fit.
std::optional<std::vector<placement>> place(const std::vector<partition_entry> &entries,
                                            const usable_room &room, const log_names &names);

// The unused room before the first partition. `unit` is what the format counts in, in bytes.
void find_hole(partition_info &info, std::int64_t first_usable, std::int64_t unit,
               const log_names &names);

// 0 or minus an error number each. A table that fails its checks still fills the record, so that a
// console can show it.
int load_mbr(dte *device, partition_info &info);
int make_mbr(dte *device, const partition_info &info);
int load_gpt(dte *device, partition_info &info);
int make_gpt(dte *device, const partition_info &info);
int load_nlba(dte *device, partition_info &info);
int make_nlba(dte *device, const partition_info &info);

// What load_partitions and unload_partitions do for a managed NAND device, also for one that has
// gone.
int configure_ram_disks(const std::string &nand, partition_info &info);
int unload_ram_disks(const std::string &nand);

// An MBR's table of four entries, in block 0.
inline constexpr std::size_t mbr_table = 446;
inline constexpr std::size_t mbr_entry_size = 16;
inline constexpr std::size_t mbr_signature = 510;

} // namespace partitions

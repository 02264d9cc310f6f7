// The header and entries of a GUID partition table, which disks and managed NAND devices place
// differently.
#pragma once

#include "fs/partitions/internal.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace partitions {

inline constexpr std::size_t gpt_header_size = 512;
inline constexpr std::size_t gpt_entry_size = 128;
inline constexpr int gpt_least_entries = 128;

// Units are blocks on a disk, sectors of 512 bytes on NAND.
struct gpt_header {
    std::int64_t own_unit = 0;
    std::int64_t other_unit = 0;
    std::int64_t first_usable = 0;
    std::int64_t last_usable = 0;
    guid_record disk;
    std::int64_t entries_unit = 0;
    std::uint32_t entries = 0;
    std::uint32_t entry_size = gpt_entry_size;
    std::uint32_t entries_crc = 0;
};

// A copy of the table: its header and its entries' bytes.
struct gpt_copy {
    gpt_header header;
    std::vector<std::uint8_t> array;
};

void write_header(std::uint8_t *block, const gpt_header &header);
// Nothing, with a log line, for a header that isn't sound by itself. `available` bytes are there.
std::optional<gpt_header> read_header(const std::uint8_t *block, std::size_t available,
                                      std::int64_t unit, const log_names &names);

std::uint32_t crc_of(std::span<const std::uint8_t> data);

// The entries' array for a new table; nothing when a partition doesn't fit.
std::optional<std::vector<std::uint8_t>> build_entries(const partition_info &info, int slots,
                                                       const usable_room &room,
                                                       const log_names &names);

// Fills the record from the table. 0, or -OS_EBADFORMAT when an entry lies outside the usable room.
int fill_from_entries(partition_info &info, const gpt_copy &table, std::int64_t unit,
                      std::int64_t absolute_start, const log_names &names);

// The entry in an MBR that keeps other systems off the disk.
void write_protective_mbr(std::uint8_t *block, std::int64_t units);
bool is_protective_mbr(const std::uint8_t *block, std::int64_t units, const log_names &names);

// Of two good copies that differ, the second was written first and is the newer one.
bool same_entries(const gpt_copy &a, const gpt_copy &b);

int new_slot_count(const partition_info &info);

} // namespace partitions

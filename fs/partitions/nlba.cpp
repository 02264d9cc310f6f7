// Tables of managed NAND devices, which are written a whole block at a time: block 0 holds the
// protective MBR, a header and the entries, the last block the entries and a header. Positions
// count sectors of 512 bytes.
#include "fs/partitions/gpt.h"

#include "runtime/logger/logger.h"

#include <algorithm>

namespace partitions {

namespace {

constexpr std::int64_t sector = 512;
constexpr std::int64_t smallest_block = 34 * sector; // MBR, header and 128 entries
constexpr std::int64_t most_sectors = 0xFFFFFF80;    // of a partition of "the rest"
constexpr log_names names{"PART_NLBA", "nlba", "build_gpt_info", "sector", "LSN"};

using block_buffer = std::vector<std::uint8_t>;

// Turns the geometry of a device into sectors. A device of 40 blocks with 34 sectors each has 1360
// sectors, so last() is 1359 and last_block() is 1359 / 34 * 34 = 1326, the first sector of the
// last block.
struct layout {
    std::int64_t per_block; // sectors
    std::int64_t sectors;   // of the device
    std::int64_t last() const { return sectors - 1; }
    std::int64_t last_block() const { return last() / per_block * per_block; }
};

layout layout_of(const medium &nand) {
    return {nand.block_size / sector, nand.blocks * nand.block_size / sector};
}

enum class which { primary, backup };

// One write a copy, so that a power cut leaves the other one whole.
int write_copy(const medium &nand, which copy, const gpt_copy &table) {
    const layout where = layout_of(nand);
    const bool primary = copy == which::primary;
    gpt_header header = table.header;
    header.own_unit = primary ? 1 : where.last();
    header.other_unit = primary ? where.last() : 1;
    header.entries_unit = primary ? 2 : where.last_block();
    const std::int64_t first = primary ? 0 : where.last_block();
    // The buffer starts as zeros, so whatever lies between the parts is written as zeros too.
    block_buffer block(static_cast<std::size_t>(nand.block_size));
    if (primary) write_protective_mbr(block.data(), where.sectors);
    // Places are sectors of the device, and taking off the block's first sector makes them offsets
    // in the buffer. In block 0 the entries go to byte 1024 and the header to 512. In a last block
    // of 34 sectors the entries go to byte 0 and the header to 33 * 512 = 16896.
    std::copy(table.array.begin(), table.array.end(),
              block.begin() + (header.entries_unit - first) * sector);
    write_header(&block[static_cast<std::size_t>((header.own_unit - first) * sector)], header);
    return nand.write(first / where.per_block, block);
}

// Gives a copy only when its block can be read and the header, the bounds and the CRC of the
// entries all hold. Anything else gives nullopt, and load_nlba then turns to the other copy.
std::optional<gpt_copy> read_copy(const medium &nand, which copy) {
    const layout where = layout_of(nand);
    const bool primary = copy == which::primary;
    const std::int64_t first = primary ? 0 : where.last_block();
    const std::int64_t own = primary ? 1 : where.last();
    block_buffer block(static_cast<std::size_t>(nand.block_size));
    if (!nand.read(first / where.per_block, block)) return std::nullopt;
    // Without a protective MBR the primary copy counts as lost, even if its header is whole.
    if (primary && !is_protective_mbr(block.data(), where.sectors, names)) return std::nullopt;
    const auto header = read_header(&block[static_cast<std::size_t>((own - first) * sector)],
                                    gpt_header_size, own, names);
    if (!header) return std::nullopt;
    const std::int64_t array_size = std::int64_t{header->entries} * header->entry_size;
    const std::int64_t array_start = (header->entries_unit - first) * sector;
    // The usable area must be exactly what make_nlba writes for this geometry, so a table made for
    // another block size is refused. The entries must lie inside the block just read, because they
    // are cut out of the buffer next.
    if (header->first_usable != where.per_block ||
        header->last_usable != where.sectors - where.per_block - 1 || array_start < 0 ||
        array_start + array_size > nand.block_size) {
        log_printf(LOG_DEBUG, "PART_NLBA: Header gives invalid first or last usable LSN\n");
        return std::nullopt;
    }
    gpt_copy table{*header,
                   {block.begin() + array_start, block.begin() + array_start + array_size}};
    if (crc_of(table.array) == header->entries_crc) return table;
    log_printf(LOG_DEBUG, "PART_NLBA: Incorrect entry array CRC\n");
    return std::nullopt;
}

} // namespace

int make_nlba(dte *device, const partition_info &info) {
    int status = 0;
    const auto nand = look_at(device, true, smallest_block, names, &status);
    if (!nand) return status;
    const layout where = layout_of(*nand);
    gpt_copy table;
    table.header.entries = static_cast<std::uint32_t>(new_slot_count(info));
    // Entries, MBR and header have to fit into one block, as a copy is written in one go. With
    // blocks of 17408 bytes, 128 entries fill it exactly and 129 are refused.
    if (std::int64_t{table.header.entries} * std::int64_t{gpt_entry_size} + 2 * sector >
        nand->block_size)
        return -OS_EINVAL;
    table.header.first_usable = where.per_block;
    table.header.last_usable = where.sectors - where.per_block - 1;
    // The first and the last block are taken by the tables. A device of two blocks with 34 sectors
    // each would have 34 as its first and 33 as its last usable sector, so there is no room.
    if (table.header.last_usable < table.header.first_usable) return -OS_ENOSPC;
    auto array = build_entries(info, static_cast<int>(table.header.entries),
                               {.unit = sector,
                                .first = table.header.first_usable,
                                .last = table.header.last_usable,
                                .alignment = where.per_block * nand->alignment,
                                .longest = most_sectors,
                                .only_aligned = true},
                               names);
    if (!array) return -OS_EBADFORMAT;
    table.array = std::move(*array);
    table.header.entries_crc = crc_of(table.array);
    table.header.disk = uuid_generate();
    // If the backup can't be written, the primary copy isn't touched and the old table stays
    // readable.
    status = write_copy(*nand, which::backup, table);
    return status == 0 ? write_copy(*nand, which::primary, table) : status;
}

int load_nlba(dte *device, partition_info &info) {
    int status = 0;
    const auto nand = look_at(device, false, smallest_block, names, &status);
    if (!nand) return status;
    std::optional<gpt_copy> primary = read_copy(*nand, which::primary);
    std::optional<gpt_copy> backup = read_copy(*nand, which::backup);
    if (!primary && !backup) return -OS_EBADFORMAT;
    // The backup is written first, so where the two differ it is the newer one.
    if (!primary || (backup && !same_entries(*primary, *backup))) {
        // The backup has to be written before it is moved from. The result isn't looked at, so a
        // table that could be read is still delivered when mending fails.
        write_copy(*nand, which::primary, *backup);
        primary = std::move(backup);
    } else if (!backup) {
        write_copy(*nand, which::backup, *primary);
    }
    return fill_from_entries(info, *primary, sector, nand->absolute_start, names);
}

} // namespace partitions

// GUID partition tables of disks: a protective MBR, one copy behind it and one at the disk's end.
#include "fs/partitions/gpt.h"

#include "runtime/logger/logger.h"

namespace partitions {

namespace {

constexpr std::int64_t smallest_block = 512;
constexpr std::int64_t longest_partition = 0x1FFFFFF0000; // bytes, for a partition of "the rest"
constexpr log_names names{"PART_GPT", "gpt", "build_gpt_info", "block", "LBA"};

using block_buffer = std::vector<std::uint8_t>;

// Whole blocks that the entries take, rounded up: 128 entries of 128 bytes are 16384 bytes, 32
// blocks of 512 or 4 of 4096. The product is made in 64 bits, as both factors can come from a
// disk.
std::int64_t array_blocks(const gpt_header &header, const medium &disk) {
    const std::int64_t bytes = std::int64_t{header.entries} * header.entry_size;
    return round_up(bytes, disk.block_size) / disk.block_size;
}

enum class which { primary, backup };

// Entries first: a header never points at entries that aren't there.
int write_copy(const medium &disk, which copy, const gpt_copy &table) {
    // Works on a copy of the header and sets the positions itself, so one table can be written to
    // either place, also one that was read from the other.
    gpt_header header = table.header;
    const std::int64_t last = disk.blocks - 1;
    const std::int64_t blocks = array_blocks(header, disk);
    header.own_unit = copy == which::primary ? 1 : last;
    header.other_unit = copy == which::primary ? last : 1;
    // On a disk of 1000 blocks with 32 blocks of entries, the primary has its header in 1 and its
    // entries in 2 to 33. The backup has its entries in 967 to 998 and its header in 999.
    header.entries_unit = copy == which::primary ? 2 : last - blocks;
    block_buffer array = table.array;
    // Fills the last block up with zeros. The checksum was made without them.
    array.resize(static_cast<std::size_t>(blocks * disk.block_size));
    if (const int status = disk.write(header.entries_unit, array); status != 0) return status;
    block_buffer block(static_cast<std::size_t>(disk.block_size));
    write_header(block.data(), header);
    return disk.write(header.own_unit, block);
}

// Gives the copy whose header is at `where`, or nothing if any check fails; the caller then has
// the other copy to fall back on.
std::optional<gpt_copy> read_copy(const medium &disk, std::int64_t where) {
    block_buffer block(static_cast<std::size_t>(disk.block_size));
    if (!disk.read(where, block)) return std::nullopt;
    const auto header = read_header(block.data(), block.size(), where, names);
    if (!header) return std::nullopt;
    const std::int64_t blocks = array_blocks(*header, disk);
    const auto shown = [](std::int64_t value) { return static_cast<long long>(value); };
    // The limits follow from this disk's size and not from the header: with 1000 blocks and 32 of
    // entries, 34 and 966. Usable blocks outside them would overlap one of the tables.
    const std::int64_t first = blocks + 2;
    const std::int64_t last = disk.blocks - blocks - 2;
    if (header->first_usable < first || header->last_usable > last ||
        header->first_usable >= header->last_usable) {
        log_printf(LOG_DEBUG, "PART_GPT: Header gives invalid first or last usable LBA\n");
        log_printf(LOG_DEBUG, "PART_GPT: FirstUsableLBA = %lld (calc = %lld)\n",
                   shown(header->first_usable), shown(first));
        log_printf(LOG_DEBUG, "PART_GPT: LastUsableLBA = %lld (calc = %lld)\n",
                   shown(header->last_usable), shown(last));
        return std::nullopt;
    }
    // From 2, the place of the primary's entries, to the place of the backup's, 967 in the same
    // example.
    if (header->entries_unit < 2 || header->entries_unit > last + 1) {
        log_printf(LOG_DEBUG, "PART_GPT: Header gives LBA for table entries\n");
        log_printf(LOG_DEBUG, "PART_GPT: PartitionEntryLBA = %lld (allowed min = 2, max = %lld)\n",
                   shown(header->entries_unit), shown(last + 1));
        return std::nullopt;
    }
    gpt_copy table{*header, block_buffer(static_cast<std::size_t>(blocks * disk.block_size))};
    if (!disk.read(header->entries_unit, table.array)) {
        log_printf(LOG_DEBUG, "PART_GPT: Failed to read partition data (%d bytes from block %lld\n",
                   static_cast<int>(table.array.size()), shown(header->entries_unit));
        return std::nullopt;
    }
    // The disk gives whole blocks, but the checksum covers just the entries, so the rest is cut
    // off first.
    table.array.resize(std::size_t{header->entries} * header->entry_size);
    const std::uint32_t crc = crc_of(table.array);
    if (crc == header->entries_crc) return table;
    log_printf(LOG_DEBUG, "PART_GPT: Incorrect entry array CRC 0x%X, should be 0x%X\n",
               header->entries_crc, crc);
    return std::nullopt;
}

} // namespace

// Builds one table in memory and writes it as backup, as primary and at last behind a protective
// MBR. Nothing is written before the partitions are known to fit.
int make_gpt(dte *device, const partition_info &info) {
    int status = 0;
    const auto disk = look_at(device, true, smallest_block, names, &status);
    if (!disk) return status;
    gpt_copy table;
    table.header.entries = static_cast<std::uint32_t>(new_slot_count(info));
    const std::int64_t blocks = array_blocks(table.header, *disk);
    table.header.first_usable = blocks + 2;
    table.header.last_usable = disk->blocks - blocks - 2;
    // With 32 blocks of entries a disk of 67 blocks is refused: the first usable block would be 34
    // and the last 33.
    if (table.header.last_usable < table.header.first_usable) return -OS_ENOSPC;
    auto array = build_entries(info, static_cast<int>(table.header.entries),
                               {.unit = disk->block_size,
                                .first = table.header.first_usable,
                                .last = table.header.last_usable,
                                .alignment = disk->alignment,
                                .longest = longest_partition / disk->block_size},
                               names);
    if (!array) return -OS_EBADFORMAT;
    table.array = std::move(*array);
    // Made before `write_copy` pads the entries, over the same length that `read_copy` checks.
    table.header.entries_crc = crc_of(table.array);
    table.header.disk = uuid_generate();

    // The order matters to `load_gpt`, which takes the backup where the two differ. If the backup
    // can't be written, the old primary stays as it was.
    status = write_copy(*disk, which::backup, table);
    if (status == 0) status = write_copy(*disk, which::primary, table);
    if (status != 0) return status;
    // Starts from zeros, so whatever block 0 held before is replaced. Coming last, it doesn't
    // announce tables that aren't there yet.
    block_buffer first(static_cast<std::size_t>(disk->block_size));
    write_protective_mbr(first.data(), disk->blocks);
    return disk->write(0, first);
}

// Reads both copies, mends the one that is missing or older, and fills `info` from the one that
// counts.
int load_gpt(dte *device, partition_info &info) {
    int status = 0;
    const auto disk = look_at(device, false, smallest_block, names, &status);
    if (!disk) return status;
    block_buffer first(static_cast<std::size_t>(disk->block_size));
    // A failed read is tried once more before the disk is given up.
    if (!disk->read(0, first) && !disk->read(0, first)) return -OS_EIO;
    if (!is_protective_mbr(first.data(), disk->blocks, names)) return -OS_EBADFORMAT;

    std::optional<gpt_copy> primary = read_copy(*disk, 1);
    std::optional<gpt_copy> backup = read_copy(*disk, disk->blocks - 1);
    if (!primary && !backup) return -OS_EBADFORMAT;
    // The backup is written first, so where the two differ it is the newer one.
    if (!primary || (backup && !same_entries(*primary, *backup))) {
        // Written before the move, which empties `backup`. The result isn't looked at: the
        // partitions can be used even if the disk can't be mended.
        write_copy(*disk, which::primary, *backup);
        primary = std::move(backup);
    } else if (!backup) {
        write_copy(*disk, which::backup, *primary);
    }
    status = fill_from_entries(info, *primary, disk->block_size, disk->absolute_start, names);
    // On a disk these hold somebody else's data.
    for (partition_entry &each : info.entries)
        if (each.type == PART_LINUX) each.type = PART_OTHER;
    return status;
}

} // namespace partitions

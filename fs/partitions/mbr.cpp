/*
 * Makes and loads an MBR, the table of four partitions in block 0, on devices with blocks of 512
 * bytes. Both ways start at look_at_disk, which vets the device and limits it to what 32-bit
 * fields can count. make_mbr has `place` lay out the entries, builds the whole block in memory,
 * writes it once and then clears GPT headers. load_mbr records the slots even when is_sound
 * refuses some, and tells of it through its status. LBA fields count from the start of the
 * device's window, while CHS fields count from the start of the physical medium.
 */
#include "fs/partitions/internal.h"

#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace partitions {

namespace {

constexpr std::size_t block_size = 512;
constexpr std::size_t slots = 4;
constexpr std::int64_t most_blocks = 0xFFFFFFFF;
constexpr log_names names{"PART_LEG", "legacy", "build_partition_info", "block", "LBA"};

using block = std::array<std::uint8_t, block_size>;

// What a PC that starts from the disk runs: bootloader.s, assembled.
constexpr std::array<std::uint8_t, 200> boot_loader{
    0xFA, 0x31, 0xC0, 0x8E, 0xD0, 0xBC, 0x00, 0x7C, 0x8E, 0xD8, 0x8E, 0xC0, 0xFB, 0xFC, 0xBE, 0x00,
    0x7C, 0xBF, 0x00, 0x06, 0xB9, 0x00, 0x01, 0xF3, 0xA5, 0xEA, 0x1E, 0x06, 0x00, 0x00, 0xBE, 0xBE,
    0x07, 0xB1, 0x04, 0x80, 0x3C, 0x80, 0x74, 0x0A, 0x83, 0xC6, 0x10, 0xE2, 0xF6, 0xBE, 0x78, 0x06,
    0xEB, 0x28, 0x56, 0x66, 0x8B, 0x44, 0x08, 0x66, 0xA3, 0x70, 0x06, 0xB4, 0x42, 0xBE, 0x68, 0x06,
    0xCD, 0x13, 0x5D, 0xBE, 0x90, 0x06, 0x72, 0x12, 0x81, 0x3E, 0xFE, 0x7D, 0x55, 0xAA, 0xBE, 0xAF,
    0x06, 0x75, 0x07, 0x89, 0xEE, 0xEA, 0x00, 0x7C, 0x00, 0x00, 0xAC, 0x84, 0xC0, 0x74, 0xFE, 0xB4,
    0x0E, 0xBB, 0x07, 0x00, 0xCD, 0x10, 0xEB, 0xF2, 0x10, 0x00, 0x01, 0x00, 0x00, 0x7C, 0x00, 0x00,
    0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x49, 0x6E, 0x76, 0x61, 0x6C, 0x69, 0x64, 0x20,
    0x70, 0x61, 0x72, 0x74, 0x69, 0x74, 0x69, 0x6F, 0x6E, 0x20, 0x74, 0x61, 0x62, 0x6C, 0x65, 0x00,
    0x45, 0x72, 0x72, 0x6F, 0x72, 0x20, 0x6C, 0x6F, 0x61, 0x64, 0x69, 0x6E, 0x67, 0x20, 0x6F, 0x70,
    0x65, 0x72, 0x61, 0x74, 0x69, 0x6E, 0x67, 0x20, 0x73, 0x79, 0x73, 0x74, 0x65, 0x6D, 0x00, 0x4D,
    0x69, 0x73, 0x73, 0x69, 0x6E, 0x67, 0x20, 0x6F, 0x70, 0x65, 0x72, 0x61, 0x74, 0x69, 0x6E, 0x67,
    0x20, 0x73, 0x79, 0x73, 0x74, 0x65, 0x6D, 0x00,
};
// make_mbr copies the loader to the front of the block without a check of its own. This bound
// keeps it well clear of the table at byte 446.
static_assert(boot_loader.size() <= 218);

// Heads per cylinder and sectors per track. get_geometry keeps them within 1 to 255 and 1 to 63,
// so put_chs never divides by zero and its results fit their bits.
struct geometry {
    std::int64_t heads;
    std::int64_t sectors;
};

// Sectors count from 1, heads and cylinders from 0. With 255 heads and 63 sectors, block 2048 is
// cylinder 0, head 32 (32 * 63 = 2016), sector 33.
void put_chs(std::uint8_t *at, std::int64_t lba, const geometry &disk) {
    const std::int64_t cylinder = lba / (disk.heads * disk.sectors);
    // Cylinders have ten bits. Blocks beyond them get all ones, and only the LBA fields tell where
    // the partition is.
    if (cylinder > 1023) {
        at[0] = at[1] = at[2] = 0xFF;
        return;
    }
    const std::int64_t rest = lba % (disk.heads * disk.sectors);
    at[0] = static_cast<std::uint8_t>(rest / disk.sectors);
    // The cylinder's bits 8 and 9 go into the top two bits above the sector; get_chs shifts them
    // back.
    at[1] = static_cast<std::uint8_t>((rest % disk.sectors + 1) | (cylinder >> 2 & 0xC0));
    at[2] = static_cast<std::uint8_t>(cylinder);
}

// The block that a cylinder, head and sector name.
int get_chs(const std::uint8_t *at, const geometry &disk) {
    // Used for the log only. An empty slot has sector 0 and so shows as -1.
    const std::int64_t cylinder = (at[1] & 0xC0) << 2 | at[2];
    return static_cast<int>((cylinder * disk.heads + at[0]) * disk.sectors + (at[1] & 0x3F) - 1);
}

geometry get_geometry(dte *device) {
    fs_geometry disk;
    // A device that gives no usable geometry gets the common 255 by 63; zeros would be divisors in
    // put_chs.
    if (fs_device_get_geometry(device, &disk) != 0 || disk.heads == 0 || disk.sectors == 0)
        return {255, 63};
    return {std::min<std::int64_t>(disk.heads, 255), std::min<std::int64_t>(disk.sectors, 63)};
}

std::optional<medium> look_at_disk(dte *device, bool to_write, int *status) {
    auto disk = look_at(device, to_write, block_size, names, status);
    // look_at only sets a lower limit, so larger blocks are refused here: the buffers in this file
    // hold exactly 512 bytes.
    if (disk && disk->block_size != static_cast<std::int64_t>(block_size)) {
        *status = -OS_EBADFORMAT;
        return std::nullopt;
    }
    // Keeps each start and size that `place` gives within the 32 bits of an entry's fields.
    if (disk) disk->blocks = std::min(disk->blocks, most_blocks);
    return disk;
}

// A GPT that is still there would win over the new table.
void wipe_gpt_headers(const medium &disk) {
    // The two places of a GPT header, the second block and the last one.
    for (const std::int64_t where : {std::int64_t{1}, disk.blocks - 1}) {
        block header{};
        // Blocks that can't be read or don't hold the signature are left alone, as they may hold
        // other data.
        if (!disk.read(where, header) || std::memcmp(header.data(), "EFI PART", 8) != 0) continue;
        header.fill(0);
        disk.write(where, header);
    }
}

// The order of the checks decides which reason gets logged, as the first failure ends them.
bool is_sound(const std::uint8_t *entry, std::int64_t start, std::int64_t size,
              std::int64_t blocks) {
    const auto refuse = [](const char *format, std::int64_t value = 0) {
        log_printf(LOG_DEBUG, format, static_cast<long long>(value));
        return false;
    };
    // A wholly zero slot is unused and sound, so this has to come before the checks for size and
    // type zero.
    if (std::all_of(entry, entry + mbr_entry_size, [](auto each) { return each == 0; }))
        return true;
    if (size == 0) return refuse("PART_LEG: Invalid format for zero sized partition\n");
    if (entry[4] == 0) return refuse("PART_LEG: Invalid format for partition type zero\n");
    if (entry[0] != 0 && entry[0] != 0x80)
        return refuse("PART_LEG: Invalid partition state value = %llX\n", entry[0]);
    if (start >= blocks)
        return refuse("PART_LEG: Invalid LBA start for drive capacity %lld\n", blocks);
    // Added in 64 bits, so two 32-bit values can't wrap. A partition may end exactly at the last
    // block: start 2048 and size 2048 pass with 4096 blocks.
    if (start + size > blocks)
        return refuse("PART_LEG: Invalid LBA size for drive capacity %lld\n", blocks);
    if (start == 0) return refuse("PART_LEG: Invalid partition start at block zero\n");
    return true;
}

void log_entry(std::size_t number, const std::uint8_t *entry, const geometry &shape) {
    log_printf(LOG_DEBUG,
               "PART_LEG: partition %d, state %X, CHS start %d, type %X, CHS end %d, LBA start "
               "%u, LBA size %u\n\r",
               static_cast<int>(number), entry[0], get_chs(entry + 1, shape), entry[4],
               get_chs(entry + 5, shape), bytes::load_le32(entry + 8),
               bytes::load_le32(entry + 12));
}

// Four empty slots pass is_sound one by one; the zero total is what makes an empty table an error.
bool fits_disk(std::int64_t total, std::int64_t blocks) {
    if (total == 0) {
        log_printf(LOG_DEBUG,
                   "PART_LEG: Invalid partition table, total size of partitions is zero\n");
        return false;
    }
    if (total > blocks) {
        log_printf(LOG_DEBUG,
                   "PART_LEG: Invalid partition table, partitions total size of %lld exceeds drive "
                   "capacity of %lld\n",
                   static_cast<long long>(total), static_cast<long long>(blocks));
        return false;
    }
    return true;
}

} // namespace

// Nothing is written until every entry has found its place, so a refused layout leaves the disk as
// it was.
int make_mbr(dte *device, const partition_info &info) {
    int status = 0;
    const auto disk = look_at_disk(device, true, &status);
    if (!disk) return status;
    std::vector<partition_entry> entries = info.entries;
    // The table has four slots, so entries after the fourth are left out.
    entries.resize(std::min(entries.size(), slots));
    // Block 0 holds the table, so the room starts at 1. With an alignment of 2048 blocks, a first
    // partition without a start of its own goes to block 2048.
    const auto places = place(entries,
                              {.unit = disk->block_size,
                               .first = 1,
                               .last = disk->blocks - 1,
                               .alignment = disk->alignment,
                               .longest = most_blocks},
                              names);
    if (!places) return -OS_EBADFORMAT;

    block first{};
    std::copy(boot_loader.begin(), boot_loader.end(), first.begin());
    const geometry shape = get_geometry(device);
    for (std::size_t i = 0; i < entries.size(); ++i) {
        const auto [start, count] = (*places)[i];
        if (count == 0) continue;
        std::uint8_t *entry = &first[mbr_table + i * mbr_entry_size];
        // For the CHS fields only; the LBA start stored below stays relative to the window.
        const std::int64_t absolute = disk->absolute_start / disk->block_size + start;
        entry[0] = entries[i].bootable ? 0x80 : 0;
        put_chs(entry + 1, absolute, shape);
        // A negative type means that none was chosen, and would not fit the byte.
        entry[4] =
            static_cast<std::uint8_t>(entries[i].type < 0 ? int{PART_FAT32} : entries[i].type);
        put_chs(entry + 5, absolute + count - 1, shape);
        bytes::store_le32(entry + 8, static_cast<std::uint32_t>(start));
        bytes::store_le32(entry + 12, static_cast<std::uint32_t>(count));
    }
    first[mbr_signature] = 0x55;
    first[mbr_signature + 1] = 0xAA;
    status = disk->write(0, first);
    // Only after the new table is written, so a failed write doesn't also cost the disk its GPT
    // headers.
    if (status == 0) wipe_gpt_headers(*disk);
    return status;
}

// The record is untouched if the device, the read or the signature fails. After that it is filled,
// whatever the status says.
int load_mbr(dte *device, partition_info &info) {
    int status = 0;
    const auto disk = look_at_disk(device, false, &status);
    if (!disk) return status;
    block first{};
    if (!disk->read(0, first)) return -OS_EIO;
    if (first[mbr_signature] != 0x55 || first[mbr_signature + 1] != 0xAA) {
        log_printf(LOG_DEBUG,
                   "PART_LEG: Partition table signature invalid, sig[0] = %X, sig[1] = %X\n",
                   first[mbr_signature], first[mbr_signature + 1]);
        return -OS_EBADFORMAT;
    }
    info.table = partition_table::mbr;
    info.slots = slots;
    info.entries.clear();
    const geometry shape = get_geometry(device);
    std::int64_t total = 0;
    for (std::size_t i = 0; i < slots; ++i) {
        const std::uint8_t *entry = &first[mbr_table + i * mbr_entry_size];
        const std::int64_t start = bytes::load_le32(entry + 8);
        const std::int64_t size = bytes::load_le32(entry + 12);
        log_entry(i, entry, shape);
        // Goes on after a bad entry so that the record still shows it. A later sound entry doesn't
        // reset the status.
        if (!is_sound(entry, start, size, disk->blocks)) status = -OS_EBADFORMAT;
        total += size;
        partition_entry found;
        found.start = start * disk->block_size;
        // An unused slot gets 0 instead of the window's own start.
        found.absolute_start = start == 0 ? 0 : found.start + disk->absolute_start;
        found.size = size * disk->block_size;
        found.type = entry[4];
        found.bootable = entry[0] == 0x80;
        info.entries.push_back(found);
    }
    while (!info.entries.empty() && info.entries.back().size == 0) info.entries.pop_back();
    // This return comes before find_hole, so the hole's fields keep what the caller had in them.
    if (!fits_disk(total, disk->blocks)) return -OS_EBADFORMAT;
    find_hole(info, disk->block_size, disk->block_size, names);
    return status;
}

} // namespace partitions

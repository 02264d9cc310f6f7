/*
 * Reads and writes the boot sector field by field and works out from it where the tables, the root
 * and the clusters lie. parse_boot and store_boot mirror each other, and both place the extended
 * part by root_entries, which has to be set before that. lay_out takes a parsed record and the
 * device's size; its sector numbers count from the start of the volume. No state is kept between
 * calls.
 */
#include "fs/fat/boot.h"

#include "runtime/bytes/bytes.h"

#include <algorithm>
#include <bit>

namespace fat {

namespace {

// Offsets in the sector. The extended part lies behind what only FAT32 has.
enum : unsigned {
    at_jump = 0,
    at_oem = 3,
    at_bytes_per_sector = 11,
    at_sectors_per_cluster = 13,
    at_reserved = 14,
    at_fats = 16,
    at_root_entries = 17,
    at_small_total = 19,
    at_media = 21,
    at_small_fat_sectors = 22,
    at_sectors_per_track = 24,
    at_heads = 26,
    at_hidden = 28,
    at_large_total = 32,
    at_large_fat_sectors = 36,
    at_extended_flags = 40,
    at_version = 42,
    at_root_cluster = 44,
    at_info_sector = 48,
    at_backup_boot = 50,
    at_signature = 510,

    // FAT32 has 28 bytes of its own fields from 36 on, which push the extended part back to 64.
    extended_small = 36,
    extended_fat32 = 64,
    // From there on.
    ext_drive = 0,
    ext_state = 1,
    ext_signature = 2,
    ext_serial = 3,
    ext_label = 7,
    ext_type = 18,
};

unsigned extended_offset(const boot_record &boot) {
    return boot.is_fat32() ? extended_fat32 : extended_small;
}

// A sector has 1024 nibbles, so 9 sectors of FAT12 hold 9 * 1024 / 3 = 3072 entries. The product
// needs 64 bits.
std::uint64_t entries_in(kind type, std::uint32_t fat_sectors) {
    return std::uint64_t{fat_sectors} * sector_size * 2 / nibbles_per_entry(type);
}

constexpr std::uint64_t fat16_from = 4085; // clusters
// Higher numbers mean something else in a table entry.
constexpr std::uint64_t last_possible(kind type) {
    // The highest cluster number, not a count: numbers start at 2, so 4084 clusters on FAT12 end
    // at 4085, which is 0xFF5.
    return type == kind::fat12 ? 0xFF5 : type == kind::fat16 ? 0xFFF5 : 0x0FFFFFF5;
}
constexpr std::uint16_t one_fat_only = 0x80;
constexpr std::uint16_t active_fat = 0x0F;

} // namespace

boot_record parse_boot(std::span<const std::uint8_t, sector_size> sector) {
    const std::uint8_t *at = sector.data();
    boot_record boot;
    boot.jump = at[at_jump];
    std::copy_n(at + at_oem, boot.oem.size(), boot.oem.begin());
    boot.bytes_per_sector = bytes::load_le16(at + at_bytes_per_sector);
    boot.sectors_per_cluster = at[at_sectors_per_cluster];
    boot.reserved = bytes::load_le16(at + at_reserved);
    boot.fats = at[at_fats];
    boot.root_entries = bytes::load_le16(at + at_root_entries);
    boot.small_total = bytes::load_le16(at + at_small_total);
    boot.media = at[at_media];
    boot.small_fat_sectors = bytes::load_le16(at + at_small_fat_sectors);
    boot.sectors_per_track = bytes::load_le16(at + at_sectors_per_track);
    boot.heads = bytes::load_le16(at + at_heads);
    boot.hidden = bytes::load_le32(at + at_hidden);
    boot.large_total = bytes::load_le32(at + at_large_total);
    boot.signature = bytes::load_le16(at + at_signature);
    // is_fat32 looks at root_entries, loaded above. Otherwise these fields keep their zeros, and
    // lay_out sees no flags set.
    if (boot.is_fat32()) {
        boot.large_fat_sectors = bytes::load_le32(at + at_large_fat_sectors);
        boot.extended_flags = bytes::load_le16(at + at_extended_flags);
        boot.version = bytes::load_le16(at + at_version);
        boot.root_cluster = bytes::load_le32(at + at_root_cluster);
        boot.info_sector = bytes::load_le16(at + at_info_sector);
        boot.backup_boot = bytes::load_le16(at + at_backup_boot);
    }
    const std::uint8_t *extended = at + extended_offset(boot);
    boot.drive = extended[ext_drive];
    boot.state = extended[ext_state];
    boot.extended_signature = extended[ext_signature];
    boot.serial = bytes::load_le32(extended + ext_serial);
    std::copy_n(extended + ext_label, boot.label.size(), boot.label.begin());
    std::copy_n(extended + ext_type, boot.type_text.size(), boot.type_text.begin());
    return boot;
}

void store_boot(const boot_record &boot, std::span<std::uint8_t, sector_size> sector) {
    std::uint8_t *at = sector.data();
    at[at_jump] = boot.jump;
    std::ranges::copy(boot.oem, at + at_oem);
    bytes::store_le16(at + at_bytes_per_sector, boot.bytes_per_sector);
    at[at_sectors_per_cluster] = boot.sectors_per_cluster;
    bytes::store_le16(at + at_reserved, boot.reserved);
    at[at_fats] = boot.fats;
    bytes::store_le16(at + at_root_entries, boot.root_entries);
    bytes::store_le16(at + at_small_total, boot.small_total);
    at[at_media] = boot.media;
    bytes::store_le16(at + at_small_fat_sectors, boot.small_fat_sectors);
    bytes::store_le16(at + at_sectors_per_track, boot.sectors_per_track);
    bytes::store_le16(at + at_heads, boot.heads);
    bytes::store_le32(at + at_hidden, boot.hidden);
    bytes::store_le32(at + at_large_total, boot.large_total);
    bytes::store_le16(at + at_signature, boot.signature);
    // On FAT12 and FAT16 these offsets belong to the extended part; 44, for instance, lies in the
    // label at 43 to 53.
    if (boot.is_fat32()) {
        bytes::store_le32(at + at_large_fat_sectors, boot.large_fat_sectors);
        bytes::store_le16(at + at_extended_flags, boot.extended_flags);
        bytes::store_le16(at + at_version, boot.version);
        bytes::store_le32(at + at_root_cluster, boot.root_cluster);
        bytes::store_le16(at + at_info_sector, boot.info_sector);
        bytes::store_le16(at + at_backup_boot, boot.backup_boot);
    }
    std::uint8_t *extended = at + extended_offset(boot);
    extended[ext_drive] = boot.drive;
    extended[ext_state] = boot.state;
    extended[ext_signature] = boot.extended_signature;
    bytes::store_le32(extended + ext_serial, boot.serial);
    std::ranges::copy(boot.label, extended + ext_label);
    std::ranges::copy(boot.type_text, extended + ext_type);
}

// Builds the sector anew, with zeros wherever nothing is set. The hints stand right behind
// info_signature.
sector_buffer info_sector(std::uint32_t free_clusters, cluster next_free) {
    constexpr std::uint32_t first_signature = 0x41615252;
    sector_buffer sector{};
    bytes::store_le32(sector.data(), first_signature);
    bytes::store_le32(sector.data() + 484, info_signature);
    bytes::store_le32(sector.data() + 488, free_clusters);
    bytes::store_le32(sector.data() + 492, next_free);
    bytes::store_le16(sector.data() + at_signature, boot_signature);
    return sector;
}

unsigned boot_state_offset(const boot_record &boot) {
    return extended_offset(boot) + ext_state;
}

std::optional<layout> lay_out(const boot_record &boot, std::uint64_t device_sectors) {
    constexpr unsigned largest_cluster = 64; // sectors; 128 would need more than 16 bits of bytes
    // has_single_bit refuses 0 as well, so nothing below divides by zero. Without a reserved
    // sector the table would start on the boot sector itself.
    if (!std::has_single_bit(boot.sectors_per_cluster) ||
        boot.sectors_per_cluster > largest_cluster || boot.reserved == 0 || boot.fats == 0 ||
        boot.fat_sectors() == 0)
        return {};

    layout volume;
    volume.sectors_per_cluster = boot.sectors_per_cluster;
    volume.fat_sectors = boot.fat_sectors();
    volume.fats = boot.fats;
    volume.fat_start = boot.reserved;
    // Counts every copy, also those not in use, since root and data lie behind them all. With 32
    // reserved sectors and 2 copies of 1000 this is 2032, even when the copy in use starts at
    // 1032.
    const std::uint64_t fats_end = boot.reserved + std::uint64_t{boot.fats} * boot.fat_sectors();
    // With bit 7 set the low four bits name the one copy in use, counted from 0. A number that no
    // copy has is refused.
    if ((boot.extended_flags & one_fat_only) != 0) {
        const unsigned active = boot.extended_flags & active_fat;
        if (active >= boot.fats) return {};
        volume.fat_start += std::uint64_t{active} * volume.fat_sectors;
        volume.fats = 1;
    }
    constexpr unsigned entries_per_sector = 16;
    // Rounds up: 224 entries take 14 sectors, 225 take 15, and FAT32's 0 takes none.
    volume.root_sectors = (boot.root_entries + entries_per_sector - 1) / entries_per_sector;
    volume.data_start = fats_end + volume.root_sectors;

    // At least one whole cluster must be within reach, which also keeps the subtractions below
    // from going under zero.
    const std::uint64_t reachable = std::min<std::uint64_t>(boot.total(), device_sectors);
    if (volume.data_start + volume.sectors_per_cluster > reachable) return {};
    // Counted from the claimed total, not from what is reachable: the type sets the width of the
    // table's entries and must stay the same when the volume is cut.
    const std::uint64_t clusters = (boot.total() - volume.data_start) / volume.sectors_per_cluster;
    // Small volumes laid out as FAT32 exist: PCs make them on demand and read them as such.
    volume.type = boot.is_fat32() ? kind::fat32 : clusters < fat16_from ? kind::fat12 : kind::fat16;
    // The lowest of three limits: the clusters present, the entries in the table and the type's
    // last number. With 2880 sectors, 1 reserved, 2 tables of 9 and 224 root entries, data starts
    // at 33; 2847 clusters give 2848 as the highest number, below the table's 3071.
    volume.highest = static_cast<cluster>(
        std::min({(reachable - volume.data_start) / volume.sectors_per_cluster + 1,
                  entries_in(volume.type, volume.fat_sectors) - 1, last_possible(volume.type)}));
    if (volume.highest < first_cluster) return {};

    // FAT32's root is a chain, so its first cluster has to exist. The fixed root stands between
    // tables and data instead.
    if (boot.is_fat32()) {
        if (!volume.holds(boot.root_cluster)) return {};
        volume.root_cluster = boot.root_cluster;
        volume.root_start = volume.sector_of(boot.root_cluster);
    } else {
        volume.root_start = fats_end;
    }
    return volume;
}

} // namespace fat

// The first sector of a FAT volume as it is stored, and where it says that everything lies.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

namespace fat {

inline constexpr std::uint32_t sector_size = 512;
using sector_buffer = std::array<std::uint8_t, sector_size>;

using cluster = std::uint32_t;
inline constexpr cluster first_cluster = 2;

enum class kind : std::uint8_t { fat12, fat16, fat32 };
constexpr unsigned nibbles_per_entry(kind type) {
    return type == kind::fat12 ? 3 : type == kind::fat16 ? 4 : 8;
}

inline constexpr std::uint16_t boot_signature = 0xAA55;

struct boot_record {
    std::uint8_t jump = 0;
    std::array<char, 8> oem{};
    std::uint16_t bytes_per_sector = 0;
    std::uint8_t sectors_per_cluster = 0;
    std::uint16_t reserved = 0;
    std::uint8_t fats = 0;
    std::uint16_t root_entries = 0; // 0: laid out as FAT32
    std::uint16_t small_total = 0;
    std::uint8_t media = 0;
    std::uint16_t small_fat_sectors = 0;
    std::uint16_t sectors_per_track = 0;
    std::uint16_t heads = 0;
    std::uint32_t hidden = 0;
    std::uint32_t large_total = 0;
    std::uint16_t signature = 0;

    // FAT32 only.
    std::uint32_t large_fat_sectors = 0;
    std::uint16_t extended_flags = 0;
    std::uint16_t version = 0;
    cluster root_cluster = 0;
    std::uint16_t info_sector = 0;
    std::uint16_t backup_boot = 0;

    std::uint8_t drive = 0;
    std::uint8_t state = 0; // bit 0: was in use when it was last written to
    std::uint8_t extended_signature = 0;
    std::uint32_t serial = 0;
    std::array<char, 11> label{};
    std::array<char, 8> type_text{};

    bool is_fat32() const { return root_entries == 0; }
    std::uint32_t total() const { return small_total != 0 ? small_total : large_total; }
    std::uint32_t fat_sectors() const {
        return small_fat_sectors != 0 ? small_fat_sectors : large_fat_sectors;
    }

    bool operator==(const boot_record &) const = default;
};

boot_record parse_boot(std::span<const std::uint8_t, sector_size> sector);
// Everything else in the sector stays.
void store_boot(const boot_record &boot, std::span<std::uint8_t, sector_size> sector);

// FAT32 keeps its free-space hints in a sector of their own.
inline constexpr std::uint32_t info_signature = 0x61417272; // the hints follow
sector_buffer info_sector(std::uint32_t free_clusters, cluster next_free);

// Where the byte lies that `state` comes from.
unsigned boot_state_offset(const boot_record &boot);

struct layout {
    kind type = kind::fat12;
    std::uint32_t sectors_per_cluster = 1;
    std::uint64_t fat_start = 0; // of the copy in use
    std::uint32_t fat_sectors = 0;
    unsigned fats = 1; // copies that are kept equal
    std::uint64_t root_start = 0;
    std::uint32_t root_sectors = 0; // 0: the root is a chain that begins at root_cluster
    cluster root_cluster = 0;
    std::uint64_t data_start = 0;
    cluster highest = 0;

    std::uint32_t cluster_bytes() const { return sectors_per_cluster * sector_size; }
    bool holds(cluster number) const { return number >= first_cluster && number <= highest; }
    std::uint64_t sector_of(cluster number) const {
        return data_start + std::uint64_t{number - first_cluster} * sectors_per_cluster;
    }
};

// Nothing when the record contradicts itself or the device. A volume that claims more than the
// device has is cut to what is there.
std::optional<layout> lay_out(const boot_record &boot, std::uint64_t device_sectors);

} // namespace fat

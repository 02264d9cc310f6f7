// Inside fs/iso9660: what stands in a disc's directories.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace iso {

inline constexpr std::uint32_t sector_size = 2048;

constexpr std::uint32_t sectors_of(std::uint64_t bytes) {
    return static_cast<std::uint32_t>((bytes + sector_size - 1) / sector_size);
}

// Consecutive sectors.
struct extent {
    std::uint32_t start = 0;
    std::uint32_t size = 0; // bytes
};

enum record_flags : std::uint8_t { is_hidden = 0x01, is_folder = 0x02 };

struct record {
    std::uint8_t length = 0;
    extent data;
    std::uint8_t flags = 0;
    bool is_interleaved = false;
    std::uint32_t time = 0; // seconds since 1970 of the local figures, as all files have them
    std::string_view name;  // one byte of 0 for the directory itself, of 1 for its parent

    bool is_directory() const { return (flags & ~is_hidden) == is_folder; }
    bool is_file() const { return (flags & ~is_hidden) == 0; }
};

// The record at the beginning of `bytes`, which end with their sector. None where it is damaged.
std::optional<record> read_record(std::span<const std::uint8_t> bytes);

} // namespace iso

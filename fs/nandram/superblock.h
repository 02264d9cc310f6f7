// What each copy of a RAM disk on its NAND device says about itself: docs/formats/nand-ram-disk.md.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace nandram {

enum copy_number : unsigned { primary, mirror };
inline constexpr copy_number both_copies[] = {primary, mirror};
constexpr copy_number other(copy_number copy) {
    return copy == primary ? mirror : primary;
}

// The part of the NAND device that a RAM disk has, in blocks.
struct extent {
    std::uint32_t first = 0;
    std::uint32_t count = 0;
    std::uint32_t block_size = 0; // bytes
    bool operator==(const extent &) const = default;

    std::uint32_t data_blocks() const { return (count - 2) / 2; } // of one copy
    std::uint32_t data(copy_number copy) const { return first + copy * data_blocks(); }
    std::uint32_t superblock(copy_number copy) const { return first + count - 1 - copy; }
};

struct superblock {
    std::uint64_t write_count = 0; // the larger one is newer
    std::uint64_t read_count = 0;
    std::uint32_t format_sequence = 0;   // of the NAND device, as its version numbers
    std::vector<std::uint32_t> versions; // of the copy's data blocks
};

// Whether the block holds the versions of so many data blocks.
bool superblock_fits(const extent &place);

// `block` comes zeroed.
void write_superblock(std::span<std::uint8_t> block, const extent &place, copy_number copy,
                      const superblock &contents);
// What is wrong with the block that was read at `position`; null when it is this copy's superblock.
const char *find_fault(std::span<const std::uint8_t> block, const extent &place, copy_number copy,
                       std::uint32_t position);
superblock read_superblock(std::span<const std::uint8_t> block, const extent &place);

} // namespace nandram

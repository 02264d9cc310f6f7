// Inside store/partition: the fixed parts of a partition file. docs/formats/partition.md has the
// tables. Loading checks what it reads: nothing for what isn't of this format.
#pragma once

#include "runtime/numbers/numbers.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

inline constexpr std::uint32_t par_sector = 512;
inline constexpr std::uint32_t par_data_offset = 512; // of the data section in a file that we write
inline constexpr std::uint32_t par_first_record = 512; // in the data section

using par_bytes = std::span<std::uint8_t, par_sector>;
using par_const_bytes = std::span<const std::uint8_t, par_sector>;

constexpr std::uint32_t par_round_up(std::uint32_t size) {
    return (size + par_sector - 1) / par_sector * par_sector;
}

// The numbers that the section table has.
enum par_section_type : unsigned {
    PAR_DATA = 1,
    PAR_INDEX = 2,
    PAR_TEXT = 3,
    PAR_DATABASE = 4,
    PAR_XML = 5,
    PAR_SECTION_TYPES = 6,
};
struct par_section {
    std::uint32_t offset = 0; // 0: it isn't there
    std::uint32_t size = 0;
};

// The file's first sector.
struct par_header {
    std::uint32_t start_time = 0;
    std::uint32_t end_time = 0;
    std::array<par_section, PAR_SECTION_TYPES> sections{};
};
std::optional<par_header> par_header_load(par_const_bytes sector);
void par_header_store(const par_header &header, par_bytes sector);

// The data section's first sector: what the records are.
struct par_data_header {
    std::uint32_t records = 0;
    std::uint32_t start_time = 0;
    std::uint32_t end_time = 0;
    std::uint32_t kinds = 0;          // bit k: there are records of kind k
    std::array<mask64, 17> cameras{}; // of each kind
};
std::optional<par_data_header> par_data_header_load(par_const_bytes sector);
void par_data_header_store(const par_data_header &header, par_bytes sector);

struct par_index_header {
    std::uint32_t count = 0;
    std::uint32_t entry_size = 0;
    std::uint32_t type = 0; // idx_type
};
std::optional<par_index_header> par_index_header_load(par_const_bytes sector);
void par_index_header_store(const par_index_header &header, par_bytes sector);

// A text, database or XML section: a sector with this, then the data.
struct par_block_header {
    std::uint32_t length = 0; // of the data
    std::uint32_t data_offset = par_sector;
};
std::optional<par_block_header> par_block_header_load(par_section_type type,
                                                      par_const_bytes sector);
void par_block_header_store(par_section_type type, std::uint32_t length, par_bytes sector);
// What the section table says of a block section with so much data.
constexpr std::uint32_t par_block_size(std::uint32_t length) {
    return par_sector + length;
}

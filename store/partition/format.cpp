/*
 * Translates the header sectors of a partition file between little-endian bytes and structs.
 * Loading gives nothing when the magic number differs. Storing clears the sector first, so what
 * the struct has no value for is zero in the file. The headers also store how many bytes of
 * padding follow them up to the sector's end. The places used by a load and its store must stay
 * the same.
 */
#include "store/partition/format.h"

#include "runtime/bytes/bytes.h"

#include <algorithm>

using bytes::load_le32;
using bytes::store_le32;

namespace {

// The first letter goes into the lowest byte, so the file shows the letters in reading order: 'P',
// 'A', 'R' make 0x00524150. The top byte is zero.
constexpr std::uint32_t magic(char a, char b, char c) {
    return static_cast<std::uint32_t>(a) | static_cast<std::uint32_t>(b) << 8 |
           static_cast<std::uint32_t>(c) << 16;
}
constexpr std::uint32_t PARTITION_MAGIC_NO = magic('P', 'A', 'R');
constexpr std::uint32_t DATA_MAGIC_NO = magic('D', 'A', 'T');
constexpr std::uint32_t INDEX_MAGIC_NO = magic('I', 'D', 'X');

// Types other than text and database, XML among them, get the last one.
constexpr std::uint32_t block_magic(par_section_type type) {
    return type == PAR_TEXT       ? magic('T', 'X', 'T')
           : type == PAR_DATABASE ? magic('D', 'B', 'F')
                                  : magic('D', 'N', 'I');
}

constexpr std::size_t header_size = 28;
constexpr std::size_t section_size = 12;
// (512 - 28) / 12 = 40 rows, ending at byte 508.
constexpr std::uint32_t most_sections = (par_sector - header_size) / section_size;
constexpr std::uint32_t data_header_size = 168;
constexpr std::uint32_t index_header_size = 24;
constexpr std::uint32_t block_header_size = 20;

std::uint8_t *clear(par_bytes sector) {
    std::ranges::fill(sector, std::uint8_t{0});
    return sector.data();
}

} // namespace

std::optional<par_header> par_header_load(par_const_bytes sector) {
    const std::uint8_t *const from = sector.data();
    // Limited before the loop, because it decides how far the rows are read: a larger count would
    // lead out of the sector.
    const std::uint32_t count = load_le32(from + 24);
    if (load_le32(from) != PARTITION_MAGIC_NO || count > most_sections) return {};
    par_header header{.start_time = load_le32(from + 8), .end_time = load_le32(from + 12)};
    std::array<bool, PAR_SECTION_TYPES> seen{};
    for (std::uint32_t i = 0; i < count; ++i) {
        const std::uint8_t *const row = from + header_size + i * section_size;
        const std::uint32_t type = load_le32(row);
        // A type with an unknown number is passed over and doesn't spoil the header.
        if (type >= PAR_SECTION_TYPES || seen[type]) continue; // the first of a type counts
        seen[type] = true;
        header.sections[type] = {load_le32(row + 4), load_le32(row + 8)};
    }
    return header;
}

void par_header_store(const par_header &header, par_bytes sector) {
    std::uint8_t *const to = clear(sector);
    // Types 1 to 5 get a row, also those that aren't there: their offset 0 says so. Slot 0 of the
    // array has no row.
    constexpr std::uint32_t count = PAR_SECTION_TYPES - 1;
    store_le32(to, PARTITION_MAGIC_NO);
    store_le32(to + 8, header.start_time);
    store_le32(to + 12, header.end_time);
    // 512 - 28 - 5 * 12 = 424 bytes of padding.
    store_le32(to + 20, par_sector - header_size - count * section_size);
    store_le32(to + 24, count);
    for (std::uint32_t type = 1; type <= count; ++type) {
        std::uint8_t *const row = to + header_size + (type - 1) * section_size;
        store_le32(row, type);
        store_le32(row + 4, header.sections[type].offset);
        store_le32(row + 8, header.sections[type].size);
    }
}

std::optional<par_data_header> par_data_header_load(par_const_bytes sector) {
    const std::uint8_t *const from = sector.data();
    if (load_le32(from) != DATA_MAGIC_NO) return {};
    par_data_header header{.records = load_le32(from + 4),
                           .start_time = load_le32(from + 12),
                           .end_time = load_le32(from + 16),
                           .kinds = load_le32(from + 20)};
    // A file may list fewer kinds, and the remaining masks stay empty; more than 17 are cut off,
    // as there is no place for them.
    const std::size_t count = std::min<std::size_t>(load_le32(from + 28), header.cameras.size());
    for (std::size_t kind = 0; kind < count; ++kind)
        header.cameras[kind] = bytes::load_le64(from + 32 + 8 * kind);
    return header;
}

void par_data_header_store(const par_data_header &header, par_bytes sector) {
    std::uint8_t *const to = clear(sector);
    store_le32(to, DATA_MAGIC_NO);
    store_le32(to + 4, header.records);
    store_le32(to + 12, header.start_time);
    store_le32(to + 16, header.end_time);
    store_le32(to + 20, header.kinds);
    // 168 is 32 bytes of fields and 17 masks of 8 bytes, so another kind of record would change
    // `data_header_size` too.
    store_le32(to + 24, par_sector - data_header_size);
    store_le32(to + 28, static_cast<std::uint32_t>(header.cameras.size()));
    for (std::size_t kind = 0; kind < header.cameras.size(); ++kind)
        bytes::store_le64(to + 32 + 8 * kind, header.cameras[kind]);
}

std::optional<par_index_header> par_index_header_load(par_const_bytes sector) {
    const std::uint8_t *const from = sector.data();
    if (load_le32(from) != INDEX_MAGIC_NO) return {};
    // Only the magic number has been checked here. Whether count, entry size and type fit together
    // is for the reader of the index to find out.
    return par_index_header{load_le32(from + 4), load_le32(from + 8), load_le32(from + 16)};
}

void par_index_header_store(const par_index_header &header, par_bytes sector) {
    std::uint8_t *const to = clear(sector);
    store_le32(to, INDEX_MAGIC_NO);
    store_le32(to + 4, header.count);
    store_le32(to + 8, header.entry_size);
    store_le32(to + 16, header.type);
    store_le32(to + 20, par_sector - index_header_size);
}

std::optional<par_block_header> par_block_header_load(par_section_type type,
                                                      par_const_bytes sector) {
    const std::uint8_t *const from = sector.data();
    // The padding decides where the data begins. At most 492 is accepted, so the data begins
    // within the first sector or right behind it, and a reader may subtract `data_offset` from any
    // section of at least a sector.
    const std::uint32_t pad = load_le32(from + 16);
    if (load_le32(from) != block_magic(type) || pad > par_sector - block_header_size) return {};
    return par_block_header{load_le32(from + 4), block_header_size + pad};
}

// `length` is that of the data alone, while the section table's size includes this sector, see
// `par_block_size`.
void par_block_header_store(par_section_type type, std::uint32_t length, par_bytes sector) {
    std::uint8_t *const to = clear(sector);
    store_le32(to, block_magic(type));
    store_le32(to + 4, length);
    // With 492 bytes of padding the data begins on a sector border.
    store_le32(to + 16, par_sector - block_header_size);
}

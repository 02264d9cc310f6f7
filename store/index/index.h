// The index of a partition file: one entry for each record of its data section, in the order in
// which they were taken. Five layouts are read; the store writes the latest one.
//
// For every context.
#pragma once

#include "store/records/records.h"

#include <array>
#include <cstdint>
#include <span>
#include <vector>

// What an entry says of its record, whatever layout it was stored in.
enum idx_flags : std::uint32_t {
    IDX_ALARM = 0x1, // it has an alarm text
    IDX_AUDIO = 0x2,
    IDX_MPEG4_I = 0x20,
    IDX_MPEG4_P = 0x40,
    IDX_LAYOUT = 0x80,
    IDX_MODE_SHIFT = 8, // three bits: the record mode, as the picture's flags have it
    IDX_TRANSITION_SHIFT = 11,
    IDX_I_FRAME = 0x2000, // of GOV MPEG-4 and H.264
    IDX_P_FRAME = 0x4000,
    IDX_XML = 0x20000, // no picture but metadata
    IDX_SVARS = 0x40000,
};

struct idx_entry {
    std::uint32_t offset = 0; // from the data section's first byte
    std::uint32_t length = 0;
    std::uint32_t seconds = 0;
    std::uint32_t camera = 0; // from 0; a stream's number may stand above the low byte
    std::uint32_t flags = 0;
    std::uint32_t frame = 0;
    std::uint16_t milliseconds = 0;
    std::uint16_t utc_offset = 0; // minutes
    std::array<std::uint16_t, 16> activity{};
};

// By time. Records of the same millisecond keep the order in which they came.
constexpr bool idx_is_before(const idx_entry &a, const idx_entry &b) {
    return a.seconds != b.seconds ? a.seconds < b.seconds : a.milliseconds < b.milliseconds;
}

// The entry of a record of which `head` holds at least the header and, of a picture, its comment.
idx_entry idx_make(const record_info &info, std::span<const std::uint8_t> head,
                   std::uint32_t offset);
// Puts an entry where its time belongs: late pictures go before those taken after them.
void idx_insert(std::vector<idx_entry> &index, const idx_entry &entry);

// ---------------------------------------------------------------- stored entries

enum idx_type : std::uint32_t { IDXSTD = 1, IDXACT = 2, IDXDEC = 3, IDXACT2 = 4, IDX_IN_ORDER = 5 };

struct idx_handler {
    std::uint32_t size; // of a stored entry
    idx_entry (*load)(const std::uint8_t *from);
};
// Null for a type that isn't known.
const idx_handler *idx_init(std::uint32_t type);

// As IDX_IN_ORDER.
inline constexpr std::size_t idx_stored_size = 64;
void idx_store(const idx_entry &entry, std::uint8_t *to);

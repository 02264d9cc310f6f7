// Inside alarms/text: captured text as it is stored, in files of its own and with recordings. See
// docs/formats/text.md.
#pragma once

#include "alarms/text/text.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace text_block {

inline constexpr std::size_t root_size = 24;
inline constexpr std::size_t entry_size = 16;

struct root {
    std::uint32_t records = 0;
    std::int32_t utc_offset = 0; // seconds
    std::uint32_t data_end = 0;
    std::uint32_t last_time = 0;
};
void store_root(const root &from, std::uint8_t *at);
std::optional<root> load_root(const std::uint8_t *at); // none: it isn't one

struct entry {
    std::uint32_t position = 0; // of the text
    std::uint32_t time = 0;
    std::uint16_t channel = 0; // from 0
    std::uint16_t length = 0;
};
void store_entry(const entry &from, std::uint8_t *at);
entry load_entry(const std::uint8_t *at);

// A line's text as it is stored, with its end.
std::string stored_text(const captured_line &line);
// What an entry stands for; none when it can't be right.
std::optional<captured_line> line_of(const entry &from, std::span<const std::uint8_t> data);

// Those of a block from a recording, as far as they can be right.
std::vector<captured_line> load(std::span<const std::uint8_t> block);

} // namespace text_block

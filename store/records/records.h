// The records of a partition's data section: pictures, audio and monitor layouts, back to back,
// each with a header that tells its length. The numbers are little-endian. For every context.
#pragma once

#include "pictures/picture/picture.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>

// ---------------------------------------------------------------- headers

inline constexpr std::uint32_t aud_version = 0x00ABCDEF;
struct aud_header {
    std::uint32_t version = aud_version;
    std::uint32_t type = 0;         // of the coding
    std::uint32_t channel = 0;      // from 1
    std::uint32_t first_length = 0; // of a block before the audio
    std::uint32_t length = 0;       // of the audio
    std::uint32_t seconds = 0;
    std::uint32_t milliseconds = 0;
};
inline constexpr std::size_t aud_header_size = 28;

inline constexpr std::uint32_t layout_version = 0xFEDCBA98;
struct layout_header {
    std::uint32_t version = layout_version;
    std::uint32_t monitor = 0; // 1 to 16
    std::uint32_t size = 0;    // of the layout behind the header
    std::uint32_t seconds = 0;
    std::uint32_t milliseconds = 0;
};
inline constexpr std::size_t layout_header_size = 20;
inline constexpr int most_layout_monitors = 16;

aud_header aud_header_load(const std::uint8_t *from); // 28 bytes
void aud_header_store(const aud_header &header, std::uint8_t *to);
layout_header layout_header_load(const std::uint8_t *from); // 20 bytes
void layout_header_store(const layout_header &header, std::uint8_t *to);

// Picture flags of the store, beside those of pictures/picture: an appended block, whose length
// stands before it.
inline constexpr std::uint32_t PIC_HAS_BLOCK = 0x10;

// ---------------------------------------------------------------- what a record is

enum class record_type { picture, audio, layout };

struct record_info {
    record_type type = record_type::picture;
    int camera = 0; // or channel or monitor, from 0
    int kind = 0;   // 0 to 16, as the partition's masks count them
    std::uint32_t length = 0;
    std::uint32_t seconds = 0;
    std::uint32_t milliseconds = 0;   // within the second
    std::uint32_t comment_length = 0; // of a picture
};

// Of the record that `data` begins with. Nothing when it is none, or ends behind `data`.
std::optional<record_info> record_examine(std::span<const std::uint8_t> data);

// The same for a record that isn't in memory: `read` gives `count` bytes from `offset` on, null
// when they can't be had. They stay until its next call.
using record_reader = std::function<const std::uint8_t *(std::uint64_t offset, std::size_t count)>;
std::optional<record_info> record_examine(const record_reader &read, std::uint64_t limit);

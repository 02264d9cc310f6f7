#include "capture/decompress/internal.h"

#include <algorithm>
#include <array>

namespace {

constexpr std::array<std::uint8_t, 3> start_code = {0, 0, 1};

// What follows the start codes.
enum : std::uint8_t {
    mp4_sequence = 0xb0,
    mp4_group = 0xb3, // holds the time, so it is no part of what stays the same
    mp4_picture = 0xb6,
    h264_type = 0x1f,
    h264_slice = 1,
    h264_key_slice = 5,
    h264_sequence = 7,
    h264_parameters = 8,
};

enum class part { sequence, picture, other };

part part_of(codec kind, std::uint8_t code) {
    if (kind == codec::mpeg4) {
        if (code == mp4_picture) return part::picture;
        return code == mp4_group ? part::other : part::sequence;
    }
    switch (code & h264_type) {
    case h264_slice:
    case h264_key_slice: return part::picture;
    case h264_sequence:
    case h264_parameters: return part::sequence;
    default: return part::other;
    }
}

bool begins_sequence(codec kind, std::uint8_t code) {
    return kind == codec::mpeg4 ? code == mp4_sequence : (code & h264_type) == h264_sequence;
}

} // namespace

sequence_start find_sequence_start(codec kind, std::span<const std::uint8_t> data) {
    sequence_start found;
    auto begin = data.end();
    auto end = data.end();
    for (auto at = data.begin();;) {
        at = std::search(at, data.end(), start_code.begin(), start_code.end());
        if (data.end() - at <= std::ssize(start_code)) break;
        const std::uint8_t code = at[start_code.size()];
        const part what = part_of(kind, code);
        if (begin == data.end() && begins_sequence(kind, code)) begin = at;
        if (begin != data.end() && end == data.end() && what != part::sequence) end = at;
        if (what == part::picture) {
            found.has_picture = true;
            break;
        }
        at += std::ssize(start_code);
    }
    found.headers = {begin, end};
    return found;
}

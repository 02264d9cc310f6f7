// JPEG files use all levels from 0 to 255, the unit's raw pictures 16 to 235 for luma and 16 to 240
// for chroma.
#pragma once

#include <algorithm>
#include <cstdint>

namespace dsp {

// Every step fits 16 bits, so that the processor's vectors hold twice as many pixels.
constexpr std::uint8_t widen_luma(std::uint8_t level) {
    return static_cast<std::uint8_t>(std::clamp(((level - 16) * 149 + 64) >> 7, 0, 255));
}
constexpr std::uint8_t widen_chroma(std::uint8_t level) {
    return static_cast<std::uint8_t>(std::clamp((((level - 128) * 146 + 64) >> 7) + 128, 0, 255));
}
constexpr std::uint8_t narrow_luma(std::uint8_t level) {
    return static_cast<std::uint8_t>(((level * 110 + 64) >> 7) + 16);
}
constexpr std::uint8_t narrow_chroma(std::uint8_t level) {
    return static_cast<std::uint8_t>((((level - 128) * 225 + 128) >> 8) + 128);
}

static_assert(widen_luma(16) == 0 && widen_luma(235) == 255);
static_assert(narrow_luma(0) == 16 && narrow_luma(255) == 235);
static_assert(widen_chroma(16) == 0 && widen_chroma(128) == 128 && widen_chroma(240) == 255);
static_assert(narrow_chroma(0) == 16 && narrow_chroma(128) == 128 && narrow_chroma(255) == 240);

// A line of samples. In blocks, since only loops of a fixed length become vector instructions.
template <std::uint8_t (*level)(std::uint8_t)>
void convert_levels(const std::uint8_t *__restrict from, std::uint8_t *__restrict to, int count) {
    constexpr int block = 32;
    int x = 0;
    for (; x + block <= count; x += block)
        for (int n = 0; n < block; ++n) to[x + n] = level(from[x + n]);
    for (; x < count; ++x) to[x] = level(from[x]);
}

} // namespace dsp

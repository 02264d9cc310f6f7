// JPEG files use all levels from 0 to 255, the unit's raw pictures 16 to 235 for luma and 16 to 240
// for chroma.
#pragma once

#include <algorithm>
#include <cstdint>

namespace dsp {

constexpr std::uint8_t widen_luma(int level) {
    return static_cast<std::uint8_t>(std::clamp((level - 16) * 298 + 128, 0, 255 << 8) >> 8);
}
constexpr std::uint8_t widen_chroma(int level) {
    return static_cast<std::uint8_t>(
        std::clamp((level - 128) * 291 + (128 << 8) + 128, 0, 255 << 8) >> 8);
}
constexpr std::uint8_t narrow_luma(int level) {
    return static_cast<std::uint8_t>((level * 220 + (16 << 8) + 128) >> 8);
}
constexpr std::uint8_t narrow_chroma(int level) {
    return static_cast<std::uint8_t>(((level - 128) * 225 + (128 << 8) + 128) >> 8);
}

static_assert(widen_luma(16) == 0 && widen_luma(235) == 255);
static_assert(narrow_luma(0) == 16 && narrow_luma(255) == 235);
static_assert(widen_chroma(16) <= 1 && widen_chroma(128) == 128 && widen_chroma(240) == 255);
static_assert(narrow_chroma(0) == 16 && narrow_chroma(128) == 128 && narrow_chroma(255) == 240);

} // namespace dsp

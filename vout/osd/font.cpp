/*
 * Looks up a character's glyph by binary search and widens its rows to the cell of either font.
 */
#include "vout/osd/font.h"

#include <algorithm>

namespace {

constexpr int glyph_width = 6; // with the gap to the next one
constexpr int glyph_height = 8;

} // namespace

const osd_glyph *osd_find_glyph(char32_t code) {
    const auto found = std::ranges::lower_bound(osd_glyphs, code, {}, &osd_glyph::code);
    return found != osd_glyphs.end() && found->code == code ? &*found : nullptr;
}

std::uint32_t osd_font::row(const osd_glyph &glyph, int y) const {
    const std::uint32_t pixels = glyph.rows.at(static_cast<std::size_t>(y * glyph_height / height));
    const int wide = width / glyph_width;
    std::uint32_t bits = 0;
    // In the cell of 12, glyph pixel 1 fills bits 2 and 3.
    for (int x = 0; x < glyph_width; ++x)
        if ((pixels >> x & 1) != 0) bits |= ((1U << wide) - 1) << (x * wide);
    return bits;
}

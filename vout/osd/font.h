// The letters of the on-screen text, which all back ends share.
#pragma once

#include <array>
#include <cstdint>
#include <span>

struct osd_glyph {
    char32_t code;
    std::array<std::uint8_t, 8> rows; // bit n is pixel n
};
// By their code. The build makes the table from a font of X11.
extern const std::span<const osd_glyph> osd_glyphs;

// Null when the font lacks the character.
const osd_glyph *osd_find_glyph(char32_t code);

// Each of the glyph's pixels is two by two, so that it stands in both fields; in the large font it
// is four by four.
struct osd_font {
    int width; // of a cell
    int height;
    std::uint32_t row(const osd_glyph &glyph, int y) const; // bit n is pixel n
};
inline constexpr std::array<osd_font, 2> osd_fonts = {{{12, 16}, {24, 32}}};

/*
 * Joins the two fields of a picture, lays text over a picture and mirrors one in place. All three
 * go line by line over the raw bytes, and interleaved formats are handled in groups of four bytes,
 * which hold two pixels. deinterlace() picks the neighbouring lines and leaves the arithmetic to
 * interpolate(), filter() or adapt(), while plain copies are done on the spot. Formats and sizes
 * are checked before the first byte is written, so a false result leaves the pictures as they
 * were.
 */
#include "platform/dsp/images/images.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace dsp {

namespace {

struct neighbours {
    const std::uint8_t *above;
    const std::uint8_t *own;
    const std::uint8_t *below;
};

// Rounds halves up: 10 and 13 give 12.
void interpolate(const neighbours &lines, std::uint8_t *to, int bytes) {
    for (int x = 0; x < bytes; ++x)
        to[x] = static_cast<std::uint8_t>((lines.above[x] + lines.below[x] + 1) / 2);
}

// A comb's lines meet in the middle, while edges and slopes stay sharp. Written without std::min
// and std::max, with which the compiler doesn't do several pixels at once: five times as slow.
void filter(const neighbours &lines, std::uint8_t *to, int bytes) {
    for (int x = 0; x < bytes; ++x) {
        const int above = lines.above[x], own = lines.own[x], below = lines.below[x];
        const int low = above < below ? above : below;
        const int high = above < below ? below : above;
        // The line's own value is limited to the range of its neighbours, and the result lies
        // halfway there. Between 20 and 30, a 90 becomes (90 + 30 + 1) / 2 = 60, while a 25 stays
        // 25.
        const int near = own < low ? low : own > high ? high : own;
        to[x] = static_cast<std::uint8_t>((own + near + 1) / 2);
    }
}

// Whole groups of bytes: a pair of interleaved pixels, or one planar one.
void adapt(const neighbours &lines, std::uint8_t *to, int bytes, int group,
           const deinterlacer &how) {
    // One byte decides for its whole group, so that the pixels of a pair and their colour are
    // treated alike. byte_offset has to be 0 to 3 to stay within the group.
    const int measured = group == 1 ? 0 : how.byte_offset;
    for (int x = 0; x + group <= bytes; x += group) {
        const int at = x + measured;
        const int mean = (lines.above[at] + lines.below[at]) / 2;
        const int change = std::abs(lines.own[at] - mean);
        if (change <= how.weave_threshold) {
            std::memcpy(to + x, lines.own + x, group);
            continue;
        }
        // From bob_threshold on, the neighbours' mean replaces the pixel; below it, the two are
        // averaged. With the default thresholds and neighbours of 100, a 110 becomes (200 + 220) /
        // 4 = 105, and a 130 becomes 400 / 4 = 100.
        const int parts = change >= how.bob_threshold ? 2 : 1; // of the mean, in halves
        for (int n = x; n < x + group; ++n)
            to[n] = static_cast<std::uint8_t>(
                ((lines.above[n] + lines.below[n]) * parts + lines.own[n] * (4 - 2 * parts)) / 4);
    }
}

// Planar pictures need the very same format, whereas two interleaved formats may differ.
bool are_alike(const picture &one, const picture &other) {
    return one.width == other.width && one.height == other.height &&
           (one.format == other.format || (is_interleaved(one) && is_interleaved(other)));
}

} // namespace

bool deinterlace(const picture &from, const picture &to, int field, const deinterlacer &how) {
    if (!are_alike(from, to) || from.format == image_format::rgba32i) return false;
    const int group = is_interleaved(from) ? 4 : 1;
    for (int plane = 0; plane < 3 && from.planes[plane] != nullptr; ++plane) {
        // Planes after the first have half the width and height, rounded up: 5 pixels need 3
        // bytes. An interleaved line of odd width loses its last pixel instead.
        const int part = plane == 0 ? 1 : 2;
        const int height = (from.height + part - 1) / part;
        const int bytes = group == 4 ? from.width / 2 * 4 : (from.width + part - 1) / part;
        for (int y = 0; y < height; ++y) {
            const neighbours lines = {
                from.line(plane, y > 0 ? y - 1 : std::min(1, height - 1)), from.line(plane, y),
                from.line(plane, y + 1 < height ? y + 1 : std::max(y - 1, 0))};
            std::uint8_t *const out = to.line(plane, y);
            // This method changes the lines of both fields; the others keep those of `field` as
            // they are.
            if (how.method == deinterlace_method::filter)
                filter(lines, out, bytes);
            else if (y % 2 == field)
                std::memcpy(out, lines.own, bytes);
            else if (how.method == deinterlace_method::repeat)
                std::memcpy(out, lines.above, bytes);
            else if (how.method == deinterlace_method::interpolate)
                interpolate(lines, out, bytes);
            else
                adapt(lines, out, bytes, group, how);
        }
    }
    return true;
}

bool overlay(const picture &below, const picture &text, const picture &to) {
    const bool has_words = is_interleaved(to) || to.format == image_format::rgba32i;
    if (!has_words || !are_alike(below, to) || !are_alike(text, to)) return false;
    const int words = is_interleaved(to) ? to.width / 2 : to.width;
    for (int y = 0; y < to.height; ++y) {
        const std::uint8_t *const under = below.line(0, y);
        const std::uint8_t *const over = text.line(0, y);
        std::uint8_t *const out = to.line(0, y);
        for (int n = 0; n < words; ++n) {
            std::uint32_t word = 0;
            std::memcpy(&word, over + 4 * n, 4);
            // A word of zero lets the picture below through; any other replaces it whole, without
            // blending. In interleaved pictures a word is two pixels, which thus appear or vanish
            // together.
            if (word == 0) std::memcpy(&word, under + 4 * n, 4);
            std::memcpy(out + 4 * n, &word, 4);
        }
    }
    return true;
}

bool mirror(const picture &image) {
    if (!is_interleaved(image)) return false;
    const int pairs = image.width / 2;
    for (int y = 0; y < image.height; ++y) {
        std::uint8_t *const line = image.line(0, y);
        // Pairs swap places from the outside in, then the two pixels within each pair swap their
        // bytes 1 and 3, while the colour they share stays put. With an odd number of pairs the
        // middle one meets itself and must be turned only once, since a second swap would undo the
        // first.
        for (int left = 0, right = pairs - 1; left <= right; ++left, --right) {
            std::uint8_t *const one = line + 4 * left;
            std::uint8_t *const other = line + 4 * right;
            if (left != right) std::swap_ranges(one, one + 4, other);
            std::swap(one[1], one[3]);
            if (left != right) std::swap(other[1], other[3]);
        }
    }
    return true;
}

} // namespace dsp

// GCC 12 makes vectors of these loops only at this level.
#pragma GCC optimize("O3")

#include "analytics/focus/focus.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

namespace {

constexpr int parts = 4; // of the picture, in both directions

// How much a pixel differs from its neighbours, in grey levels.
int detail_at(const std::uint8_t *pixel, int stride) {
    // All eight neighbours are read, so the pixel must not lie on the picture's edge.
    const int side = pixel[-1] + pixel[1] + pixel[-stride] + pixel[stride];
    const int corner =
        pixel[-stride - 1] + pixel[-stride + 1] + pixel[stride - 1] + pixel[stride + 1];
    // The weights add up to 0, so an even area gives 0 at any brightness. A pixel of 110 among
    // 100s gives (1320 - 800 - 400) / 4 = 30. The result lies within 765 of 0.
    return (12 * pixel[0] - 2 * side - corner) / 4;
}

// Blur takes it away.
std::uint64_t energy(const std::uint8_t *line, int stride, int begin, int end) {
    std::uint64_t all = 0;
    for (int x = begin; x < end; ++x) {
        const int detail = detail_at(line + x, stride);
        // Squared, so darker and brighter details both count. 765 * 765 still fits an int.
        all += static_cast<std::uint64_t>(detail * detail);
    }
    return all;
}

int sharpness(std::uint64_t sum, int pixels) {
    // Ten times the root of the mean square: a mean of 900 gives 300.
    return static_cast<int>(std::sqrt(static_cast<double>(sum) / std::max(pixels, 1)) * 10);
}

} // namespace

focus_value focus_measure(const std::uint8_t *luma, int width, int height, int stride) {
    focus_value found;
    // The outermost pixels lack neighbours and are left out. So is what the division leaves over:
    // of a width of 352, columns 1 to 348 are measured.
    const int part_width = (width - 2) / parts, part_height = (height - 2) / parts;
    // Below 6 pixels in either direction there is nothing to divide, and the result stays zero.
    if (part_width < 1 || part_height < 1) return found;
    std::array<std::uint64_t, parts * parts> sums{};
    // The row of parts is rounded down before it is multiplied: with parts 71 high, y = 150 is in
    // row 2, whose sums start at 8.
    for (int y = 0; y < part_height * parts; ++y)
        for (int column = 0; column < parts; ++column)
            sums[static_cast<std::size_t>(y / part_height * parts + column)] +=
                energy(luma + static_cast<std::ptrdiff_t>(y + 1) * stride, stride,
                       1 + column * part_width, 1 + (column + 1) * part_width);
    std::uint64_t whole = 0;
    for (const std::uint64_t each : sums) whole += each;
    // Of equal sums the first wins, so an even picture reports its top left part.
    const auto best = std::ranges::max_element(sums) - sums.begin();
    found.whole = sharpness(whole, part_width * part_height * parts * parts);
    found.best = sharpness(sums[static_cast<std::size_t>(best)], part_width * part_height);
    // Undoes the index: 6 is column 2 in row 1. The right and bottom edges below still belong to
    // the part.
    found.left = 1 + static_cast<int>(best) % parts * part_width;
    found.top = 1 + static_cast<int>(best) / parts * part_height;
    found.right = found.left + part_width - 1;
    found.bottom = found.top + part_height - 1;
    return found;
}

std::vector<std::uint8_t> focus_details(const std::uint8_t *luma, int width, int height,
                                        int stride) {
    // Starts out as zeros, so the border that the loops skip stays black.
    std::vector<std::uint8_t> shown(static_cast<std::size_t>(width) *
                                    static_cast<std::size_t>(height));
    for (int y = 1; y + 1 < height; ++y)
        for (int x = 1; x + 1 < width; ++x) {
            const int detail =
                detail_at(luma + static_cast<std::ptrdiff_t>(y) * stride + x, stride);
            // Details reach 765 and would wrap in a byte, so they stop at 255.
            shown[static_cast<std::size_t>(y * width + x)] =
                static_cast<std::uint8_t>(std::min(std::abs(detail), 255));
        }
    return shown;
}

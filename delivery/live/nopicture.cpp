/*
 * Paints the "no picture" sign by formula, pixel by pixel, and compresses it on the first call.
 * The result is static, so the span handed out stays valid.
 */
#include "delivery/live/nopicture.h"

#include "pictures/jfif/jfif.h"

#include <cstdlib>
#include <vector>

namespace {

constexpr int width = 352;
constexpr int height = 256;

constexpr jfif_colour background = {24, 28, 32};
constexpr jfif_colour camera = {150, 158, 166};
constexpr jfif_colour crossing = {214, 64, 52};

// A camera with its lens to the right, crossed out.
jfif_colour paint(int x, int y) {
    // 0 on the diagonal through the centre, and 5 for each pixel away from it: the bar reaches 6
    // pixels to either side, the gap 12.
    const int along = (x - width / 2) * 3 - (y - height / 2) * 4;
    const bool is_crossing = std::abs(along) < 30 && y > 50 && y < 206;
    const bool is_gap = std::abs(along) < 60 && y > 44 && y < 212;
    const bool is_body = x >= 100 && x < 212 && y >= 92 && y < 164;
    // The lens widens to the right, from 10 pixels either side of the middle to 32.
    const bool is_lens = x >= 218 && x < 252 && std::abs(y - 128) < 10 + (x - 218) * 2 / 3;
    if (is_crossing) return crossing;
    return (is_body || is_lens) && !is_gap ? camera : background;
}

} // namespace

std::span<const std::uint8_t> built_in_no_picture() {
    static const std::vector<std::uint8_t> picture = jfif_paint(width, height, paint);
    return picture;
}

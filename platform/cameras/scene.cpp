// The test scene: a wall in the camera's colour with its number on it in large digits, a clock, and
// a block that wanders along the floor. Only the wall takes work to paint, and is painted once.
#include "platform/cameras/cameras.h"
#include "platform/kernel/kernel.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <ctime>
#include <string_view>
#include <vector>

namespace cameras {

namespace {

// In the order of a pixel pair's bytes, which are blue, luma, red, luma; one luma serves both
// pixels.
struct colour {
    std::uint8_t blue, luma, red;
};

// The cast cuts off the fraction, so the offsets carry an extra half to round. White at 235 gives
// a luma of 16.5 + 0.859 * 235 = 218, and 128, no colour, for the other two.
constexpr colour from_rgb(double r, double g, double b) {
    return {static_cast<std::uint8_t>(128.5 - 0.148 * r - 0.291 * g + 0.439 * b),
            static_cast<std::uint8_t>(16.5 + 0.257 * r + 0.504 * g + 0.098 * b),
            static_cast<std::uint8_t>(128.5 + 0.439 * r - 0.368 * g - 0.071 * b)};
}

struct palette {
    colour wall, number;
};
constexpr std::array palettes = {
    palette{from_rgb(20, 50, 130), from_rgb(255, 220, 40)},  // blue, yellow
    palette{from_rgb(120, 25, 25), from_rgb(90, 230, 240)},  // red, cyan
    palette{from_rgb(20, 90, 35), from_rgb(250, 240, 250)},  // green, white
    palette{from_rgb(95, 35, 115), from_rgb(130, 240, 110)}, // purple, light green
};
constexpr colour white = from_rgb(235, 235, 235);

// Colour is shared by two pixels.
void fill(std::span<std::byte> line, unsigned begin, unsigned end, colour paint) {
    // Works in pairs of pixels: begin is rounded down to an even one and the last pair is painted
    // whole, so 5 up to 9 paints pixels 4 to 9. An end beyond the line is cut off.
    const std::array pair = {std::byte{paint.blue}, std::byte{paint.luma}, std::byte{paint.red},
                             std::byte{paint.luma}};
    end = std::min<unsigned>(end, static_cast<unsigned>(line.size() / 2));
    for (unsigned at = begin & ~1U; at < end; at += 2)
        std::memcpy(line.data() + std::size_t{2} * at, pair.data(), pair.size());
}

struct box {
    unsigned left, top, width, height;
};

// The seven bars of a digit.
enum bar : unsigned {
    top = 1,
    upper_right = 2,
    lower_right = 4,
    bottom = 8,
    lower_left = 16,
    upper_left = 32,
    middle = 64
};
constexpr std::array<unsigned, 10> bars_of_digit = {0x3f, 0x06, 0x5b, 0x4f, 0x66,
                                                    0x6d, 0x7d, 0x07, 0x7f, 0x6f};

// The bar that goes across in this row, or 0.
unsigned bar_across(unsigned row, unsigned height, unsigned thick) {
    // At a height of 40 and a thickness of 5, the top bar takes rows 0 to 4, the middle one 17 to
    // 21 and the bottom one 35 to 39.
    if (row < thick) return top;
    if (row >= height - thick) return bottom;
    const unsigned begin = (height - thick) / 2;
    return row >= begin && row < begin + thick ? +middle : 0;
}

// A line of a digit or a colon.
void draw_digit(std::span<std::byte> line, unsigned y, char digit, const box &where, colour paint) {
    // Draws only what falls on line y, so callers can pass each line of the picture. A character
    // other than a digit or a colon makes at() throw.
    if (y < where.top || y >= where.top + where.height) return;
    const unsigned row = y - where.top;
    const unsigned thick = where.width / 4;
    const unsigned right = where.left + where.width;
    if (digit == ':') {
        // Two dots, each an eighth of the height: of 40 rows, 10 to 14 and 25 to 29.
        const unsigned eighth = row * 8 / where.height;
        if (eighth == 2 || eighth == 5) fill(line, where.left + thick, right - thick, paint);
        return;
    }
    const unsigned bars = bars_of_digit.at(static_cast<std::size_t>(digit - '0'));
    const bool is_upper = row < where.height / 2;
    if ((bars & bar_across(row, where.height, thick)) != 0) fill(line, where.left, right, paint);
    if ((bars & (is_upper ? upper_left : lower_left)) != 0)
        fill(line, where.left, where.left + thick, paint);
    if ((bars & (is_upper ? upper_right : lower_right)) != 0)
        fill(line, right - thick, right, paint);
}

void draw_text(std::span<std::byte> line, unsigned y, std::string_view text, box where,
               colour paint) {
    for (const char digit : text) {
        draw_digit(line, y, digit, where, paint);
        where.left += where.width * 3 / 2;
    }
}

class scene : public view {
  public:
    // Cameras count from 1; with four palettes, camera 5 has the colours of camera 1 again.
    explicit scene(int camera)
        : number_(std::to_string(camera)),
          colours_(palettes[static_cast<std::size_t>(camera - 1) % palettes.size()]) {}

    bool has_signal() override { return true; }

    bool look(frame_size size, std::int64_t ms) override {
        if (size != size_) paint_wall(size);
        const std::time_t now = kernel::wall_ms() / 1000;
        if (now != shown_time_) {
            shown_time_ = now;
            std::tm local{};
            localtime_r(&now, &local);
            char text[16];
            clock_.assign(text, std::strftime(text, sizeof text, "%H:%M:%S", &local));
        }
        // There and back again.
        constexpr std::int64_t way_ms = 4000;
        // The distance of place to the nearer end of its 8 s rises and falls. At 640 by 480 the
        // room is 560: the block is at 140 after 1 s, at 560 after 4 s and at 280 after 6 s.
        const std::int64_t place = ms % (2 * way_ms);
        const std::int64_t room = size.width - size.height / 6;
        block_ = {static_cast<unsigned>(room * std::min(place, 2 * way_ms - place) / way_ms) & ~1U,
                  size.height * 5 / 6 - size.height / 12, size.height / 6, size.height / 6};
        return true;
    }

    // look() must come first: it sets the size, the wall, the clock and the block. What is drawn
    // later covers what came before, so the block goes on top.
    void paint(unsigned line, std::span<std::byte> pixels) override {
        const std::size_t row = std::size_t{2} * size_.width;
        std::memcpy(pixels.data(), wall_.data() + line * row, std::min(row, pixels.size()));
        draw_text(pixels, line, clock_, clock_box(), white);
        if (line >= block_.top && line < block_.top + block_.height)
            fill(pixels, block_.left, block_.left + block_.width, colours_.number);
    }

  private:
    box clock_box() const {
        // Eight characters, each three quarters of the height after the last, take just under six
        // heights, so starting three to the left of the middle about centres them.
        const unsigned height = size_.height / 12;
        return {size_.width / 2 - height * 3, size_.height / 16, height / 2, height};
    }

    // Plaster rather than a flat colour, so that a picture has something to compress.
    void paint_wall(frame_size size) {
        size_ = size;
        wall_.resize(std::size_t{2} * size.width * size.height);
        const unsigned height = size.height / 2;
        const unsigned width = height / 2;
        const auto digits = static_cast<unsigned>(number_.size());
        // The digits with their gaps take n * 3/2 - 1/2 widths, half of which goes left of the
        // middle. At 640 by 480 a single digit is 120 wide and starts at 320 - 90 + 30 = 260.
        const box where = {size.width / 2 - digits * width * 3 / 4 + width / 4, size.height / 5,
                           width, height};
        std::uint32_t random = 1;
        for (unsigned y = 0; y < size.height; ++y) {
            const std::span line = std::span(wall_).subspan(std::size_t{2} * size.width * y,
                                                            std::size_t{2} * size.width);
            fill(line, 0, size.width, colours_.wall);
            draw_text(line, y, number_, where, colours_.number);
            for (unsigned x = 0; x < size.width; ++x) {
                random = random * 1664525 + 1013904223;
                std::byte &luma = line[std::size_t{2} * x + 1];
                // Adds -6 to 9 from the top four bits of random, since the low bits of such a
                // generator repeat soon. Only luma changes, the second byte of each pixel.
                luma = static_cast<std::byte>(std::to_integer<unsigned>(luma) - 6 +
                                              random / (1U << 28));
            }
        }
    }

    const std::string number_;
    const palette colours_;
    frame_size size_;
    std::vector<std::byte> wall_;
    std::time_t shown_time_ = 0;
    std::string clock_;
    box block_{};
};

} // namespace

std::unique_ptr<view> make_scene(int camera) {
    return std::make_unique<scene>(camera);
}

} // namespace cameras

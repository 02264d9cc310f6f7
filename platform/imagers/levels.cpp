/*
 * Turns a chip's levels into three tables of 256 entries, so that changing a line takes one lookup
 * a byte. Neutral levels make `apply` return early, which is why the tables need no contents
 * before `set` gets others.
 */
#include "platform/imagers/levels.h"

#include <algorithm>

namespace imagers {

namespace {

std::byte limited(double value, double low, double high) {
    return static_cast<std::byte>(std::clamp(value + 0.5, low, high));
}

} // namespace

void level_table::set(const levels &wanted) {
    if (wanted == now_) return;
    now_ = wanted;
    constexpr int black = 16;
    constexpr int grey = 128;
    for (int n = 0; n < 256; ++n) {
        const auto at = static_cast<std::size_t>(n);
        // Contrast turns around black: 116 at contrast 1.5 and brightness 10 becomes 100 * 1.5 +
        // 16 + 10 = 176.
        luma_[at] = limited((n - black) * wanted.contrast + black + wanted.brightness, black, 235);
        blue_[at] = limited((n - grey) * wanted.blue + grey, 16, 240);
        red_[at] = limited((n - grey) * wanted.red + grey, 16, 240);
    }
}

void level_table::apply(std::span<std::byte> line) const {
    if (now_ == levels{}) return;
    const auto change = [](const std::array<std::byte, 256> &table, std::byte &value) {
        value = table[std::to_integer<std::size_t>(value)];
    };
    // A rest of fewer than four bytes stays unchanged.
    for (std::size_t at = 0; at + 3 < line.size(); at += 4) {
        change(blue_, line[at]);
        change(luma_, line[at + 1]);
        change(red_, line[at + 2]);
        change(luma_, line[at + 3]);
    }
}

} // namespace imagers

// Two backgrounds are compared as if the light had stayed: how it changed is told by what most of
// the surroundings did. So a cloud isn't a bag, and a bag isn't light.
//
// Less sun takes a part of the brightness, haze and a camera's own black level the same from all
// pixels. What lies between both is light.
#include "analytics/background/pixels.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

namespace {

constexpr int tile = 16; // pixels, in both directions
constexpr int reach = 4; // tiles around each that count as its surroundings

int median(std::vector<int> &values) {
    const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
    std::ranges::nth_element(values, middle);
    return *middle;
}

// How much brighter the surroundings of each tile have become, by the measure of two pixels.
class light_change {
  public:
    light_change(const std::uint8_t *older, const std::uint8_t *newer, int width, int height,
                 int (*measure)(int before, int now))
        : columns_((width + tile - 1) / tile), rows_((height + tile - 1) / tile) {
        std::vector<int> own, values;
        for (int row = 0; row < rows_; ++row)
            for (int column = 0; column < columns_; ++column) {
                values.clear();
                for (int y = row * tile; y < std::min((row + 1) * tile, height); ++y)
                    for (int x = column * tile; x < std::min((column + 1) * tile, width); ++x) {
                        const auto at = static_cast<std::ptrdiff_t>(y) * width + x;
                        values.push_back(measure(older[at], newer[at]));
                    }
                own.push_back(median(values));
            }
        for (int row = 0; row < rows_; ++row)
            for (int column = 0; column < columns_; ++column) {
                values.clear();
                for (int y = std::max(row - reach, 0); y <= std::min(row + reach, rows_ - 1); ++y)
                    for (int x = std::max(column - reach, 0);
                         x <= std::min(column + reach, columns_ - 1); ++x)
                        values.push_back(own[index(x, y)]);
                around_.push_back(median(values));
            }
    }

    // Between the middles of the tiles it changes steadily.
    int at(int x, int y) const {
        const int from_left = std::max(x - tile / 2, 0), from_top = std::max(y - tile / 2, 0);
        const int column = from_left / tile, row = from_top / tile;
        const int right = from_left % tile, below = from_top % tile;
        const int next_column = std::min(column + 1, columns_ - 1);
        const int next_row = std::min(row + 1, rows_ - 1);
        const int upper =
            around_[index(column, row)] * (tile - right) + around_[index(next_column, row)] * right;
        const int lower = around_[index(column, next_row)] * (tile - right) +
                          around_[index(next_column, next_row)] * right;
        return (upper * (tile - below) + lower * below) / (tile * tile);
    }

  private:
    std::size_t index(int column, int row) const {
        return static_cast<std::size_t>(row * columns_ + column);
    }

    int columns_, rows_;
    std::vector<int> around_;
};

} // namespace

void pixels::compare(const std::uint8_t *older, const std::uint8_t *newer, int width, int height,
                     int threshold, std::uint8_t *map) {
    constexpr int glaring = 235; // there, nobody can tell
    constexpr int whole = 1024;
    const light_change added(older, newer, width, height,
                             [](int before, int now) { return now - before; });
    const light_change factor(older, newer, width, height, [](int before, int now) {
        return now * whole / std::max(before, 1);
    });
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const auto at = static_cast<std::ptrdiff_t>(y) * width + x;
            const int now = newer[at];
            const auto [darkest, brightest] =
                std::minmax({older[at] + added.at(x, y), older[at] * factor.at(x, y) / whole});
            const int before = std::clamp(std::clamp(now, darkest, brightest), 0, 255);
            map[at] = std::abs(now - before) > threshold && std::min(before, now) < glaring ? 1 : 0;
        }
}

/*
 * Draws a straight line through a thing's size at two rows, to tell its area at the rows between
 * and beyond.
 */
#include "analytics/regions/regions.h"

#include <algorithm>

namespace {

bool fits(std::uint32_t near, std::uint32_t far, int most) {
    // The near size must be the larger one, which also keeps the unsigned subtractions below from
    // wrapping.
    return near <= static_cast<std::uint32_t>(most) && far != 0 && far < near;
}

} // namespace

view_scaling::view_scaling(const view_calibration &set, int width, int height)
    : is_valid_(height > 0 && fits(set.near_width, set.far_width, width) &&
                fits(set.near_height, set.far_height, height) &&
                set.near_row < static_cast<std::uint32_t>(height) && set.far_row < set.near_row),
      width_(width), height_(height) {
    if (!is_valid_) return;
    const auto rows = static_cast<float>(set.near_row - set.far_row + 1);
    const auto near = static_cast<float>(set.near_row);
    width_slope_ = static_cast<float>(set.near_width - set.far_width) / rows;
    // Widths of 60 at row 200 and 10 at row 101 give a slope of 50 / 100 and a beginning of -40.
    width_begin_ = static_cast<float>(set.near_width) - width_slope_ * near;
    height_slope_ = static_cast<float>(set.near_height - set.far_height) / rows;
    height_begin_ = static_cast<float>(set.near_height) - height_slope_ * near;
}

int view_scaling::area(int row) const {
    // Never 0, since callers divide by it.
    if (!is_valid_ || row < 0 || row >= height_) return 1;
    const auto at = static_cast<float>(row);
    const auto round = [](float size) { return static_cast<int>(static_cast<double>(size) + 0.5); };
    return std::clamp(round(width_begin_ + width_slope_ * at), 1, width_) *
           std::clamp(round(height_begin_ + height_slope_ * at), 1, height_);
}

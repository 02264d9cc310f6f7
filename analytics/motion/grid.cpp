/*
 * Reduces each small picture to one grey value per cell and compares it with the value from the
 * picture before. What is left of a cell's change once the common change is taken off is held
 * against the cell's own level. That level then moves after it, so lasting motion stops counting.
 * Settings come first: configure() picks the sensitivity and puts the levels at its floor, and the
 * next look() just gathers values to compare with.
 */
#include "analytics/motion/grid.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

namespace motion_detection {

namespace {

// How far a cell's level moves for each distance from where it should be.
using steps = std::array<std::uint8_t, 256>;

constexpr steps line(int from, int to) {
    steps made{};
    for (int i = 0; i < 256; ++i)
        made.at(static_cast<std::size_t>(i)) =
            static_cast<std::uint8_t>(from + (to - from) * i / 255);
    return made;
}
constexpr steps half_up_to_56() {
    steps made{};
    for (int i = 0; i < 256; ++i)
        made.at(static_cast<std::size_t>(i)) =
            static_cast<std::uint8_t>(i <= 112 ? i / 2 : 56 + (i - 112) * 7 / 143);
    return made;
}
// The 1 added makes a level fall even at distance 0; part(16) runs from 1 to 16.
constexpr steps part(int divisor) {
    steps made{};
    for (int i = 0; i < 256; ++i)
        made.at(static_cast<std::size_t>(i)) = static_cast<std::uint8_t>(i / divisor + 1);
    return made;
}

constexpr steps damping = line(0, 42);
// Truncation makes this 0 up to a distance of 28, so small excesses don't lift a level here.
constexpr steps slow_up = line(0, 9);
constexpr steps half_up = half_up_to_56();
constexpr steps quick_up = line(1, 60);
constexpr steps down_16 = part(16);
constexpr steps down_64 = part(64);
constexpr steps down_128 = part(128);

struct sensitivity {
    int multiplier, divisor; // of the picture's common change
    int floor;               // below which no level falls
    const steps &up, &down;
};
constexpr sensitivity sensitivities[] = {
    {1, 16, 4, slow_up, down_16},   {1, 1, 4, half_up, down_64},    {1, 1, 8, quick_up, down_16},
    {2, 1, 14, quick_up, down_128}, {2, 1, 28, quick_up, down_128},
};

int at(const steps &table, int place) {
    return table.at(static_cast<std::size_t>(std::clamp(place, 0, 255)));
}

// A level on its way to what its cell shows beyond the common change.
int moved(const sensitivity &how, int level, int excess) {
    // The level settles a little above a steady excess, which keeps it from counting. With
    // quick_up and down_16, level 100 rests at 84: an excess of 84 lifts it to 101, and the same
    // excess in the next picture brings it back to 100.
    const int rest = level - at(damping, level);
    const int next =
        excess < rest ? level - at(how.down, rest - excess) : level + at(how.up, excess - rest);
    return std::clamp(next, how.floor, 255);
}

// For an active cell, in steps of at most 42 whatever the sensitivity. Level 14 and excess 180
// give 14 + damping[168] = 41.
int raised(const sensitivity &how, int level, int excess) {
    return std::clamp(level + at(damping, excess + at(damping, level) - level), how.floor, 255);
}

} // namespace

bool activity_grid::configure(const vmd_activity_config &wanted) {
    if (wanted.sensitivity >= std::size(sensitivities)) return false;
    // The default config_ equals sensitivity 0 with an empty mask. Without is_configured_, such a
    // first request would leave the levels at 0 instead of the floor.
    if (is_configured_ && wanted == config_) return true;
    config_ = wanted;
    is_configured_ = true;
    is_primed_ = false;
    end_alarm();
    levels_.fill(static_cast<std::uint8_t>(sensitivities[wanted.sensitivity].floor));
    return true;
}

void activity_grid::end_alarm() {
    results_.alarm = 0;
    results_.active = {};
}

// What a lamp or a cloud changes everywhere moves nowhere.
int activity_grid::common_change(const values &changes) const {
    int sum = 0;
    int count = 0;
    for (std::size_t cell = 0; cell < changes.size(); ++cell) {
        if (static_cast<int>(cell) / columns >= rows_ ||
            (config_.mask.at(cell / columns) & 0x8000 >> cell % columns) == 0)
            continue;
        sum += changes.at(cell);
        ++count;
    }
    // Also covers a mask without cells, where count is 0 and can't be divided by.
    if (sum == 0) return 0;
    const sensitivity &how = sensitivities[config_.sensitivity];
    // An average change of 10 takes off 20 with multiplier 2, and nothing with divisor 16.
    const int common = sum / count * how.multiplier / how.divisor;
    return how.divisor == 1 ? std::min(common, 63) : common;
}

void activity_grid::look(const small_picture &picture, int height) {
    // Centres the rows: 0 for 16 rows in 64 lines, 2 for 14 rows in 60. With 16 rows in 60 lines
    // it would be -2, so grid and detector have to be made with the same ntsc.
    const int top = (height - 4 * rows_) / 2;
    values changes{};
    for (int row = 0; row < rows_; ++row)
        for (int column = 0; column < columns; ++column) {
            const std::uint8_t *const block =
                &picture.at(static_cast<std::size_t>((top + 4 * row) * vmd_width + 5 * column));
            const int now =
                (block[4] + block[2] + block[2 * vmd_width + 1] + block[2 * vmd_width + 3]) / 4;
            const auto cell = static_cast<std::size_t>(row * columns + column);
            changes.at(cell) = static_cast<std::uint8_t>(std::abs(now - cells_.at(cell)));
            cells_.at(cell) = static_cast<std::uint8_t>(now);
        }

    if (!is_primed_) changes = {}; // there was nothing to compare with
    const sensitivity &how = sensitivities[config_.sensitivity];
    const int common = common_change(changes);
    results_ = {};
    for (std::size_t cell = 0; cell < changes.size(); ++cell) {
        const int level = levels_.at(cell);
        const int excess = std::max(changes.at(cell) - common, 0);
        const bool is_active = is_primed_ && level < excess;
        if (is_active) results_.active.at(cell / columns) |= 0x8000 >> cell % columns;
        levels_.at(cell) = static_cast<std::uint8_t>(is_active ? raised(how, level, excess)
                                                               : moved(how, level, excess));
    }
    is_primed_ = true;
    // Cells outside the mask stay in active but don't raise the alarm.
    for (std::size_t row = 0; row < config_.mask.size(); ++row)
        if ((config_.mask.at(row) & results_.active.at(row)) != 0) results_.alarm = 1;
}

} // namespace motion_detection

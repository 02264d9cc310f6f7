#include "usb/pointers/internal.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <cmath>

namespace {

std::int16_t clamp(float value) {
    constexpr float edge = pointer_edge;
    return static_cast<std::int16_t>(std::clamp(value, -edge, edge));
}

struct place {
    double x, y;
};
using triangle = std::array<place, 3>;

bool check_valid_triangle(const triangle &points) {
    constexpr double smallest = 100, most_slender = 10;
    const auto [left, right] = std::ranges::minmax(points, {}, &place::x);
    const auto [top, bottom] = std::ranges::minmax(points, {}, &place::y);
    const double width = right.x - left.x, height = bottom.y - top.y;
    const auto refuse = [](const char *why) {
        log_printf(LOG_DEBUG, "USB_MOUSE: check_valid_triangle, fail %s\n", why);
        return false;
    };
    if (width < smallest || height < smallest) return refuse("too small");
    if (width > most_slender * height || height > most_slender * width)
        return refuse("aspect ratio");
    const auto &[a, b, c] = points;
    const double area = std::abs(a.x * (b.y - c.y) + b.x * (c.y - a.y) + c.x * (a.y - b.y)) / 2;
    return width * height <= most_slender * area || refuse("area");
}

} // namespace

pointer_position pointer_calibration::apply(pointer_position raw) const {
    const float x = raw.x, y = raw.y;
    return {clamp(k[0] * x + k[1] * y + k[4]), clamp(k[2] * x + k[3] * y + k[5])};
}

// Where the origin lies doesn't matter to it.
pointer_position pointer_calibration::apply_to_movement(pointer_position raw) const {
    pointer_calibration without_origin = *this;
    without_origin.k[4] = without_origin.k[5] = 0;
    return without_origin.apply(raw);
}

bool pointer_calibration::is_valid() const {
    return std::ranges::all_of(k, [](float each) { return std::isfinite(each); }) &&
           (k[0] != 0 || k[1] != 0) && (k[2] != 0 || k[3] != 0);
}

std::optional<pointer_calibration> solve_calibration(std::span<const pointer_point, 3> points) {
    triangle raw{}, screen{};
    for (std::size_t i = 0; i < points.size(); ++i) {
        raw[i] = {static_cast<double>(points[i].raw.x), static_cast<double>(points[i].raw.y)};
        screen[i] = {static_cast<double>(points[i].screen.x),
                     static_cast<double>(points[i].screen.y)};
    }
    if (!check_valid_triangle(raw) || !check_valid_triangle(screen)) return {};
    const place a = raw[0], b = raw[1], c = raw[2];
    const double determinant = (a.x - c.x) * (b.y - c.y) - (b.x - c.x) * (a.y - c.y);
    if (std::abs(determinant) < 1) return {};
    // Of one coordinate of the screen: what x and y contribute, and where it begins.
    const auto solve = [&](double at_a, double at_b, double at_c) {
        const double x = ((at_a - at_c) * (b.y - c.y) - (at_b - at_c) * (a.y - c.y)) / determinant;
        const double y = ((a.x - c.x) * (at_b - at_c) - (b.x - c.x) * (at_a - at_c)) / determinant;
        return std::array{static_cast<float>(x), static_cast<float>(y),
                          static_cast<float>(at_c - x * c.x - y * c.y)};
    };
    const auto x = solve(screen[0].x, screen[1].x, screen[2].x);
    const auto y = solve(screen[0].y, screen[1].y, screen[2].y);
    return pointer_calibration{{x[0], x[1], y[0], y[1], x[2], y[2]}};
}

// Objects in a map of pixels: what hangs together becomes one box, and boxes that touch become one
// object.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

inline constexpr int analytics_regions = 16;

enum region_status : int {
    REGION_OUTSIDE,
    REGION_TOUCHED, // there, but not counted
    REGION_ACCEPTED,
};

// Corners belong to the box.
struct object_box {
    int x1 = 0, y1 = 0, x2 = 0, y2 = 0;

    int width() const { return x2 - x1 + 1; }
    int height() const { return y2 - y1 + 1; }
    int area() const { return width() * height(); }
};

// How it lies to each region of its camera.
struct object_rect : object_box {
    std::array<std::int32_t, analytics_regions> status{};
    std::array<std::int32_t, analytics_regions> side{};     // of a wire: 0 or 1
    std::array<std::int32_t, analytics_regions> distance{}; // from the wire, in pixels
};

// A byte for each pixel, 0 for none. Pixels at the very edge don't count.
std::vector<object_rect> find_objects(std::span<const std::uint8_t> map, int width, int height);

namespace blobs {

std::vector<object_box> label(std::span<const std::uint8_t> map, int width, int height);
// In order, each box takes in those behind it that it touches, and grows by them.
std::vector<object_box> merge(const std::vector<object_box> &boxes);

} // namespace blobs

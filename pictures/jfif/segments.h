// Walks through the segments of a JPEG file, up to the image data.
#pragma once

#include "pictures/jfif/markers.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace jfif {

struct segment {
    std::uint8_t mark;
    std::span<const std::uint8_t> body;
    std::span<const std::uint8_t> whole; // with marker and length
};

class segment_walk {
  public:
    explicit segment_walk(std::span<const std::uint8_t> bytes) : rest_(bytes) {}

    // Nothing at the end, or where the file isn't sound.
    std::optional<segment> next();
    std::span<const std::uint8_t> rest() const { return rest_; }

  private:
    std::span<const std::uint8_t> rest_;
};

// From the start mark on, which junk may precede. Empty when there is none.
std::span<const std::uint8_t> find_file(std::span<const std::uint8_t> bytes);

} // namespace jfif

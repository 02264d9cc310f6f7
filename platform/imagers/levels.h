// Brightness and colours of a line as a chip's levels change them.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace imagers {

// 1 and 0 change nothing.
struct levels {
    double contrast = 1;
    int brightness = 0;
    double blue = 1;
    double red = 1;
    bool operator==(const levels &) const = default;
};

class level_table {
  public:
    void set(const levels &wanted);
    void apply(std::span<std::byte> line) const;

  private:
    levels now_;
    std::array<std::byte, 256> luma_{}, blue_{}, red_{};
};

} // namespace imagers

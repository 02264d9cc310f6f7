// When something moves in front of a camera, and when it is still again.
#pragma once

#include "sysvars/core/core.h"

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

namespace motion {

using cells = std::array<std::uint16_t, 16>; // rows of the picture

// "cam1,0001,0002,..." for each camera whose cells don't all count.
class masks {
  public:
    explicit masks(std::string_view text);
    // `rows`: 14 or 16, by the video standard.
    bool moves(std::size_t camera, const cells &activity, std::size_t rows) const;

  private:
    std::array<cells, most_cameras> counted_;
};

struct change {
    std::size_t camera; // from 0
    bool begins;
    std::uint32_t time;
};

class periods {
  public:
    explicit periods(int dwell_seconds) : dwell_(dwell_seconds) {}

    // Pictures in the order of their times. What they tell is added to `changes`.
    void take(std::size_t camera, std::uint32_t time, bool moves, std::vector<change> &changes);
    void end(std::vector<change> &changes);

  private:
    struct state {
        bool is_active = false;
        std::uint32_t last = 0; // picture in which something moved
    };
    int dwell_;
    std::array<state, most_cameras> cameras_{};
};

} // namespace motion

// Whose turn it is in a camera sequence.
#pragma once

#include "runtime/numbers/numbers.h"
#include "sysvars/core/core.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace seqcam {

class turns {
  public:
    explicit turns(int dwell_seconds) : dwell_(dwell_seconds * 1000) {}

    // One camera of the sequence, then all of the interleaved ones, and so on.
    void set_cameras(mask64 sequence, mask64 interleave, std::uint32_t now);
    mask64 cameras() const { return cameras_; }

    // The camera to be asked for now, which is in progress until `started`. 0 when its last picture
    // still waits for a codec, or when there is no camera.
    int next(std::uint32_t now);
    // True when a turn was missed because of it.
    bool started(int camera);
    void add_request(int camera);

  private:
    void step();
    void pass_busy_network_cameras();
    bool is_busy(int camera) const { return in_progress_.at(static_cast<std::size_t>(camera)) > 0; }

    std::vector<int> order_; // cameras from 1, over a whole round
    std::size_t at_ = 0;
    mask64 cameras_ = 0;
    int dwell_; // milliseconds
    std::uint32_t switched_ = 0;
    bool missed_ = false;
    std::array<int, most_cameras + 1> in_progress_{};
};

} // namespace seqcam

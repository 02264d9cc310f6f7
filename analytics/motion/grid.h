// Activity: which cells of a grid over the picture move more than usual, and than the picture as a
// whole. Each cell gets used to what goes on there.
#pragma once

#include "analytics/motion/detector.h"

namespace motion_detection {

class activity_grid {
  public:
    activity_grid() = default;
    explicit activity_grid(bool ntsc) : rows_(ntsc ? 14 : 16) {}

    // False for a sensitivity that there isn't. The same settings again change nothing.
    bool configure(const vmd_activity_config &wanted);
    void look(const small_picture &picture, int height);
    void tell_no_image() { results_.no_image = 1; }
    void end_alarm();

    const vmd_activity_results &results() const { return results_; }

  private:
    static constexpr int columns = 16;
    using values = std::array<std::uint8_t, std::size_t{16} * columns>;

    int common_change(const values &changes) const;

    int rows_ = 16;
    vmd_activity_config config_;
    bool is_configured_ = false;
    bool is_primed_ = false;
    values cells_{}, levels_{};
    vmd_activity_results results_;
};

} // namespace motion_detection

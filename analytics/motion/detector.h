// One camera's motion detection, picture by picture. Its owner keeps threads apart.
#pragma once

#include "analytics/feed/grey_picture.h"
#include "analytics/motion/results.h"

#include <cstddef>
#include <vector>

namespace motion_detection {

using small_picture = std::array<std::uint8_t, std::size_t{vmd_width} * vmd_height>;

class zone {
  public:
    // Whether this ended an alarm. The same settings again change nothing.
    bool configure(const vmd_zone_config &wanted);
    bool is_on() const {
        return config_.enabled != 0 && config_.type > VMD_OFF && config_.type <= VMD_DRIFTS;
    }

    struct finding {
        bool triggers = false;
        bool new_reference = false;
    };
    finding look(const small_picture &picture, std::uint64_t ms);
    // Ends an alarm that nothing has prolonged.
    void pass_time(std::uint64_t ms) { is_active_ = is_active_ && ms < active_until_; }

    bool is_active() const { return is_active_; }
    void end_alarm() { is_active_ = false; }

  private:
    void copy(const small_picture &picture);
    int count_changes() const;
    void follow_slowly();

    vmd_zone_config config_;
    int pixel_threshold_ = 0;
    int count_threshold_ = 0;
    bool is_first_ = true;
    bool is_active_ = false;
    std::uint64_t active_until_ = 0;
    std::uint64_t refreshed_ = 0; // seconds
    std::vector<std::uint8_t> current_, reference_;
};

class detector {
  public:
    detector() = default;
    explicit detector(bool ntsc) : height_(ntsc ? 60 : vmd_height) {}

    // Cuts the middle out of larger pictures, and puts smaller ones there.
    void fit(const grey_picture &picture);
    void look_at_zones(std::uint64_t ms);
    void pass_time(std::uint64_t ms);

    // Whether this ended any zone's alarm.
    bool configure(const vmd_zone_configs &wanted);
    void end_alarms();

    const vmd_zone_results &results() const { return results_; }
    const small_picture &picture() const { return picture_; }
    const small_picture &reference() const { return reference_; }
    int height() const { return height_; }

  private:
    void note_active();

    int height_ = vmd_height;
    std::array<zone, vmd_zones> zones_;
    small_picture picture_{}, reference_{};
    vmd_zone_results results_;
};

} // namespace motion_detection

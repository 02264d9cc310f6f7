// One camera's analysis: picture in, text out. Used by one thread.
#pragma once

#include "analytics/background/background.h"
#include "analytics/regions/regions.h"
#include "analytics/tracker/tracker.h"

#include <cstdint>
#include <memory>
#include <string>

struct analysis_settings {
    background_settings background;
    std::array<region_settings, analytics_regions> regions;
    view_calibration view;
    bool scales_sizes = false; // by the calibration
    bool stands_on_foot = false;
    int movement = 50;         // how far something may move from one picture to the next
    bool finds_objects = true; // left or taken away
    bool finds_crossings = true;
};

class camera_analysis {
  public:
    explicit camera_analysis(int camera) : camera_(camera) {}

    // What there is to tell, or "".
    std::string analyse(const std::uint8_t *luma, int width, int height, int stride,
                        const analysis_settings &settings, std::uint64_t now_ms);

    // No pictures come for a while: memory is given back, and the wires keep their totals.
    void rest();

    const blob_tracker &tracker() const { return tracker_; }
    background_model *background() { return background_.get(); }

  private:
    const int camera_;
    std::unique_ptr<background_model> background_;
    blob_tracker tracker_;
};

// The keys that steer cameras: what keyboards, other units, alarms and scripts send. A character
// moves or stops something; a star and digits do everything else. One table writes and reads them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

enum class tlm_key : int {
    motion,     // first: bits of tlm_motion
    pan_speed,  // 0 to 15
    tilt_speed, // 0 to 15

    monitor,
    camera, // from 1
    aux,    // the output; 5 on, 0 off
    sequence,
    goto_preset,
    store_preset,
    clear_preset,
    preset_function, // the function; its state
    tour,            // 0 for none
    dome_scan,       // 1 on, 0 off
    zone,            // 0 begins, 1 ends it; the zone
    menu,            // 1 opens, 0 closes it
    menu_select,
    auto_focus,
    auto_iris,
    colour_mono,
    maintenance, // 161 before and 0 after what resets a dome
    reset,       // 911, or 912, the stronger one; 0 makes where it looks its origin

    absolute_pan_tilt,
    relative_pan_tilt,
    zoom_in_by, // percent
    zoom_out_by,
};

struct tlm_key_request {
    tlm_key key;
    int first = 0, second = 0;
    bool operator==(const tlm_key_request &) const = default;
};

// Nothing for numbers that have no key.
std::string tlm_write_keys(const tlm_key_request &request);

// Puts the keys of one keyboard together. Each keyboard needs its own.
class tlm_key_reader {
  public:
    // The request that this character completes.
    std::optional<tlm_key_request> take(char key);

  private:
    bool after_star_ = false;
    std::string digits_;
};

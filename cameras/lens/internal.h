// What the files of this module share.
#pragma once

#include "cameras/frontend/driver.h"
#include "runtime/timers/timers.h"
#include "sysvars/registry/sysvars.h"

#include <atomic>
#include <cstdint>
#include <optional>
#include <utility>

namespace lens {

// ---------------------------------------------------------------- settings, named "cam_..."

enum lens_type { FIXED_LENS = 0, DC_LENS = 1 };
enum daynight_mode {
    ALWAYS_DAY = 0,
    BY_GAIN = 1,
    ALWAYS_NIGHT = 2,
    BY_SUN = 3,
    BY_LIGHT_SENSOR = 5
};

struct settings {
    sv_int lens_type{FIXED_LENS};
    sv_int debug{0};
    sv_int brightness{45};
    sv_int lens_response{0};
    sv_int lens_close{130};
    sv_int lens_open{30};
    sv_int lens_tcal{2};
    sv_int lens_offset{145};
    sv_int lens_autocal{1};
    sv_int sensor_gain{0};
    sv_int exp_limit{0};
    sv_int mean_range{200};
    sv_int mean_area{0};
    sv_int act_scale{10};
    sv_int daynight_mode{ALWAYS_DAY};
    sv_int daynight_tsec{10};
    sv_int day_in{0};
    sv_int day_out{0};
    sv_int night_in{0};
    sv_int night_out{0};
    sv_int daynight_state{1};
    sv_int light_amb{0};
    sv_int light_ir{0};
    std::atomic<bool> dumps{false}; // the iris's values go to a file, by LENS_DUMP
};
extern settings set;
// "cam_exp_limit" as one of the sensor's speeds; -1 until it is set.
extern std::atomic<int> exposure_limit;
void register_settings();

// A condition that must last before it counts; when it breaks, its time begins anew.
class lasting {
  public:
    bool holds_for(bool condition, std::uint32_t ms) {
        if (!condition)
            holds_ = false;
        else if (!std::exchange(holds_, true))
            since_ = timer_get_ticks();
        return condition && timer_ticks_since(since_) >= ms;
    }
    void begin_anew() { holds_ = false; }

  private:
    bool holds_ = false;
    std::uint32_t since_ = 0;
};

// ---------------------------------------------------------------- the sensor's side

void add_commands();

// Null on a unit without a sensor.
const autoiris_ops *operations();

// Measured in a picture: the mean of a part of it, on the sensors' scale. Nothing when none came.
std::optional<int> measure_picture();

// ---------------------------------------------------------------- the iris

// 0 closes it fast, 255 opens it, "cam_lens_offset" keeps it. `learned`: the offset is known.
void drive_iris(int level, bool learned);
void start_iris_drive();

// ---------------------------------------------------------------- day and night

// Waits for the bus; called again and again. `gain` is the sensor's.
void control_daynight(int gain);
void go_to(bool day);

// Into "cam_light_amb" and "cam_light_ir", where the board has an ambient light sensor.
void read_light_sensor();

// By the place and the clock.
bool sun_is_up();

} // namespace lens

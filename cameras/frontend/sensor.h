// What the drivers of the image sensors share. The board has one sensor, which is camera 1.
#pragma once

#include "cameras/frontend/driver.h"
#include "cameras/frontend/sensor_config.h"
#include "runtime/sync/sync.h"
#include "sysvars/registry/sysvars.h"

#include <atomic>
#include <functional>
#include <span>
#include <string_view>

// What users have chosen and the lens control has set. A reset of the sensor doesn't change it.
struct sensor_state {
    std::atomic<int> standard{0};
    std::atomic<int> flip{0};
    std::atomic<int> mirror{0};
    std::atomic<int> white_balance{1};
    std::atomic<int> ae_mode{1};
    std::atomic<int> ae_target{45};
    std::atomic<bool> is_day{true}; // the infrared-cut filter is before the sensor
    std::atomic<bool> lens_exposes{false};
};
extern sensor_state sensor;

// Each function of `apply` writes what `sensor` says.
struct sensor_driver {
    const char *log_name;
    int width, height;
    // After a reset: loads what the sensor needs to send pictures. 0, or the error of a silent one.
    int (*load)(int standard);
    void (*apply_exposure)();
    void (*apply_view)();
    void (*apply_colours)(); // white balance and sharpness
    void (*apply_daynight)();
    const sensor_config_format &config_format;
    std::span<const sv_definition> variables;
    void (*add_commands)();
};

int sensor_init(const sensor_driver &driver, int decoder, int standard);

// The tables with what is the same for every sensor: it has one input and is always there, and the
// video-input port cuts its pictures to size.
dmsd_ops usual_sensor_operations();
template <const sensor_driver &driver> dmsd_ops sensor_operations() {
    dmsd_ops operations = usual_sensor_operations();
    operations.init = [](int decoder, int standard) {
        return sensor_init(driver, decoder, standard);
    };
    operations.get_max_res = [](int, int, int &width, int &height) {
        width = driver.width;
        height = driver.height;
        return 0;
    };
    return operations;
}
autoiris_ops sensor_lens(int (*get_gain)());

// Resets the sensor and writes everything anew. 0, or an error when it is silent.
int sensor_reset();
// For readings that come again and again: the second one that fails in a row resets the sensor.
void sensor_note_reading(bool failed);

// Puts the infrared-cut filter where it belongs by day or at night.
void sensor_apply_filter();
// Whether the unit's model, as production wrote it, is this one or a variant of it.
bool sensor_is_in_model(std::string_view name);

// Held around every sequence of register accesses that belong together. A thread may take it again.
class sensor_guard {
  public:
    sensor_guard();
    ~sensor_guard();
    sensor_guard(const sensor_guard &) = delete;
    sensor_guard &operator=(const sensor_guard &) = delete;
};

// Runs the work on the sensor's own thread, in its order, for callers that mustn't wait.
void sensor_later(std::function<void()> work);

// How bright a sensor's picture becomes: daylight falls through the infrared-cut filter and the
// lens, and the sensor exposes and amplifies.
#pragma once

#include "platform/chip/chip.h"

#include <cstdint>
#include <mutex>

namespace imagers {

// The lens's iris. A coil opens it against a spring; the duty of a pin's pulses drives the coil.
class iris : public chip::device {
  public:
    std::uint32_t read(std::uint32_t, unsigned) override { return 0; }
    void write(std::uint32_t offset, std::uint32_t value, unsigned width) override;
    double opening(); // 1: fully open

  private:
    void move();

    std::mutex lock_;
    // Spring and coil are even at this duty, wherever the iris stands.
    static constexpr double even_duty = 145 * 32;
    double duty_ = even_duty;
    double opening_ = 1;
    std::int64_t moved_ns_ = 0;
};

// The light on the sensor; 1 asks for two thirds of a plain exposure.
double illumination();

// A sensor's control of its exposure, which holds a brightness by itself or stays as it is told.
class exposure {
  public:
    static constexpr double usual_brightness = 45;

    // `most` is the highest gain.
    explicit exposure(double most) : most_(most) {}

    void set_target(double brightness) { target_ = brightness; }
    void follow_light() { automatic_ = true; }
    void hold_gain(double gain);

    double gain();       // below 1 the shutter is shorter
    double brightness(); // measured, up to 255

  private:
    const double most_;
    bool automatic_ = true;
    double target_ = usual_brightness;
    double gain_ = 1;
    std::int64_t last_ns_ = 0;
};

} // namespace imagers

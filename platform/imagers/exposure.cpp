/*
 * Works out a picture's brightness from daylight, the infrared-cut pin, the iris and the gain. No
 * timer runs: iris and gain catch up with the time passed when they are used, so each remembers
 * when that last happened.
 */
#include "platform/imagers/exposure.h"

#include "platform/cameras/cameras.h"
#include "platform/chip/gpio.h"
#include "platform/chip/map.h"
#include "platform/imagers/internal.h"
#include "platform/kernel/kernel.h"

#include <algorithm>
#include <cmath>

namespace imagers {

namespace {

constexpr double seconds(std::int64_t ns) {
    return static_cast<double>(ns) / 1e9;
}

} // namespace

void iris::move() {
    constexpr double duty_of_full_speed = 55 * 32; // opens or closes it in a second
    const std::int64_t now = kernel::now_ns();
    // A duty of 6400 gives (6400 - 4640) / 1760 = 1, the full way in a second.
    opening_ += (duty_ - even_duty) / duty_of_full_speed * seconds(now - moved_ns_);
    opening_ = std::clamp(opening_, 0.002, 1.0);
    moved_ns_ = now;
}

void iris::write(std::uint32_t offset, std::uint32_t value, unsigned) {
    if (offset != 0) return;
    std::lock_guard hold(lock_);
    // The time gone by belongs to the old duty, so it is settled before the new one is stored.
    move();
    duty_ = value;
}

double iris::opening() {
    std::lock_guard hold(lock_);
    move();
    return opening_;
}

double illumination() {
    constexpr double sensitivity = 1.5;
    // Without the filter a sensor sees infrared light too.
    const double colours = chip::board_pins().level(chip::infrared_cut_pin) ? 1 : 2;
    return cameras::daylight() * sensitivity * colours * lens().opening();
}

void exposure::hold_gain(double wanted) {
    automatic_ = false;
    gain_ = wanted;
}

// It comes close within a few pictures.
double exposure::gain() {
    constexpr double reaction = 0.15;
    const std::int64_t now = kernel::now_ns();
    const double passed = seconds(now - last_ns_);
    // Noted for a held gain too, so that automatic control later goes on from the last reading.
    last_ns_ = now;
    if (!automatic_) return gain_;
    const double wanted = std::clamp(target_ / usual_brightness / illumination(), 1.0 / 256, most_);
    // The ratio to the wanted gain shrinks: from 4 towards 1, it is 4^0.37 or about 1.67 after
    // 0.15 seconds.
    gain_ = wanted * std::pow(gain_ / wanted, std::exp(-passed / reaction));
    return gain_;
}

double exposure::brightness() {
    return std::min(usual_brightness * illumination() * gain(), 255.0);
}

} // namespace imagers

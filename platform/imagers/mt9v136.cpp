// The MT9V136 image sensor: 640 x 480 pixels, with a processor of its own.
#include "platform/imagers/internal.h"
#include "platform/imagers/sensor.h"

#include <algorithm>
#include <cmath>

namespace imagers {

namespace {

class mt9v136 : public sensor {
  public:
    static constexpr std::uint8_t address = 0x90;
    mt9v136() : sensor(2, 2, {640, 480}, 7000 / unity) {}

  private:
    enum place : std::uint16_t {
        command = 0x0040, // reads 0 once it is done
        identity = 0x3000,
        target = 0xa812,
        exposure_mode = 0xa814, // 255: held
        measured = 0xa816,
        gain = 0xa834,
        orientation = 0xc80a,
    };
    static constexpr double unity = 32;
    static constexpr std::uint32_t held = 255;

    void reset() override {
        registers_[identity] = 0x2280;
        registers_[orientation] = 0x0041;
    }

    look how_it_looks() override {
        const std::uint32_t turned = registers_[orientation];
        return {size_, (turned & 0x8000) != 0, (turned & 0x4000) != 0};
    }

    std::uint32_t read_value(std::uint32_t number) override {
        switch (number) {
        case command: return 0;
        case measured: return static_cast<std::uint32_t>(std::lround(exposure_.brightness()));
        case gain: return static_cast<std::uint32_t>(std::max(exposure_.gain(), 1.0) * unity);
        default: return registers_[number];
        }
    }

    void value_written(std::uint32_t number, std::uint32_t value) override {
        if (number == target) exposure_.set_target(value);
        const bool is_held = registers_[exposure_mode] == held;
        if (number == exposure_mode && !is_held) exposure_.follow_light();
        if (is_held && (number == gain || number == exposure_mode))
            exposure_.hold_gain(std::max(registers_[gain] / unity, 1.0));
    }
};

} // namespace

void attach_mt9v136() {
    sensor::connect(*new mt9v136, mt9v136::address);
}

} // namespace imagers

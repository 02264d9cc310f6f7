// The OV10633 image sensor: 1280 x 720 pixels.
#include "platform/imagers/internal.h"
#include "platform/imagers/sensor.h"

namespace imagers {

namespace {

class ov10633 : public sensor {
  public:
    static constexpr std::uint8_t address = 0x60;
    ov10633() : sensor(2, 1, {1280, 720}, 1023 / unity) {}

  private:
    enum place : std::uint16_t {
        identity = 0x300a,
        colours = 0x3030,
        flip = 0x381c,
        mirror = 0x381d,
        exposure_mode = 0x56d0, // 1: held
        gain_high = 0x56d1,
        gain_low = 0x56d2,
        target = 0xc46a,
    };
    static constexpr double unity = 24;

    void reset() override {
        registers_[identity] = 0xa6;
        registers_[flip] = 0;
    }

    look how_it_looks() override {
        constexpr std::uint32_t without_colours = 0x8c;
        return {size_, (registers_[flip] & 0xc0) != 0, (registers_[mirror] & 3) != 0,
                registers_[colours] == without_colours};
    }

    std::uint32_t read_value(std::uint32_t number) override {
        const auto gain = static_cast<std::uint32_t>(std::max(exposure_.gain(), 1.0) * unity);
        if (number == gain_high) return gain >> 8;
        if (number == gain_low) return gain & 0xff;
        return registers_[number];
    }

    void value_written(std::uint32_t number, std::uint32_t value) override {
        if (number == target) exposure_.set_target((value - 4.0) / 1.16);
        if (number != exposure_mode) return;
        if (value == 0)
            exposure_.follow_light();
        else
            exposure_.hold_gain(1);
    }
};

} // namespace

void attach_ov10633() {
    sensor::connect(*new ov10633, ov10633::address);
}

} // namespace imagers

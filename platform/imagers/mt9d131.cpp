// The MT9D131 image sensor: 1600 x 1200 pixels, which its processor scales to the wanted size. Much
// of it is set through variables of that processor's firmware, behind two registers.
#include "platform/imagers/internal.h"
#include "platform/imagers/sensor.h"

#include <algorithm>
#include <cmath>

namespace imagers {

namespace {

// Registers lie in pages, and two of them open onto the firmware's variables: `variable_address`
// picks one, `variable_value` then reads or writes it. What tells of the exposure is worked out
// from `exposure_` at each read; other variables come back as stored.
class mt9d131 : public sensor {
  public:
    static constexpr std::uint8_t address = 0xba;
    mt9d131() : sensor(1, 2, {1600, 1200}, 4000 / unity) {}

  private:
    enum place : std::uint16_t {
        identity = 0x000,
        orientation = 0x020,
        boot_state = 0x065,
        page = 0x0f0,
        sensor_width = 0x112,
        variable_address = 0x1c6,
        variable_value = 0x1c8,
    };
    // The firmware's number in the high byte, its variable's offset in the low one.
    enum variable : std::uint16_t {
        sequencer_mode = 0x102, // bit 0: exposure follows the light
        exposure_target = 0x206,
        highest_index = 0x20e,
        brightness = 0x21c,
        index = 0x21f,
        virtual_gain = 0x220,
        output_width = 0x703,
        output_height = 0x705,
    };
    // Steps of `virtual_gain` in a gain of 1, so 40 stands for 2.5.
    static constexpr double unity = 16;

    void reset() override {
        registers_[identity] = 0x1519;
        registers_[boot_state] = 0xe000;
        registers_[sensor_width] = 1600;
        // Replaces the whole map. A variable that isn't named here reads as 0, because looking it
        // up inserts it with that value.
        variables_ = {{sequencer_mode, 15},
                      {highest_index, 4},
                      {output_width, size_.width},
                      {output_height, size_.height}};
    }

    std::uint32_t place_of(std::uint32_t number) override {
        // On page 1, number 0x12 becomes 0x112, `sensor_width`. The page register answers on any
        // page, or there would be no way back.
        return number == page ? number : registers_[page] << 8 | number;
    }

    look how_it_looks() override {
        // A width of 801 becomes 800 and one of 0 becomes 2.
        const std::uint32_t turned = registers_[orientation];
        return {{std::clamp<unsigned>(variables_[output_width] & ~1U, 2, size_.width),
                 std::clamp<unsigned>(variables_[output_height], 2, size_.height)},
                (turned & 2) != 0,
                (turned & 1) != 0};
    }

    // Drops the top three bits: 0xa206 selects 0x206.
    std::uint32_t selected() { return registers_[variable_address] & 0x1fff; }

    std::uint32_t read_value(std::uint32_t number) override {
        if (number != variable_value) return registers_[number];
        switch (selected()) {
        case brightness: return static_cast<std::uint32_t>(std::lround(exposure_.brightness()));
        case virtual_gain:
            // A gain below 1 is a shorter shutter, so it reads as 16 here and shows in `index`
            // instead.
            return static_cast<std::uint32_t>(std::max(exposure_.gain(), 1.0) * unity);
        // With a highest index of 4, a gain of 0.5 reads as 2.
        case index: // shorter with more light
            return std::max(1U, static_cast<std::uint32_t>(variables_[highest_index] *
                                                           std::min(exposure_.gain(), 1.0)));
        default: return variables_[selected()];
        }
    }

    void value_written(std::uint32_t number, std::uint32_t value) override {
        if (number != variable_value) return;
        variables_[selected()] = value;
        // Looked at after the store, so that a write to `sequencer_mode` is judged by its new bit.
        const bool is_held = (variables_[sequencer_mode] & 1) == 0;
        switch (selected()) {
        case exposure_target: exposure_.set_target(value); break;
        case sequencer_mode:
            if (!is_held) exposure_.follow_light();
            [[fallthrough]];
        // Clearing the mode's bit 0 arrives here as well and holds the gain last written. While
        // exposure follows the light, a written gain is just stored.
        case virtual_gain:
            if (is_held) exposure_.hold_gain(std::max(variables_[virtual_gain] / unity, 1.0));
            break;
        default: break;
        }
    }

    std::unordered_map<std::uint32_t, std::uint32_t> variables_;
};

} // namespace

void attach_mt9d131() {
    // Not freed here, so the sensor outlives this call.
    sensor::connect(*new mt9d131, mt9d131::address);
}

} // namespace imagers

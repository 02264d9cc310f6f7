/*
 * Answers for the sound chip on the I2C bus and turns what the driver wrote into gains. take()
 * stores the register values, and input_gain() and output_gain() work from them at each call, so a
 * change counts from the next call on. The registers are atomic, because they are written and read
 * here without a lock.
 */
#include "platform/soundchip/soundchip.h"

#include "platform/chip/i2c.h"
#include "platform/soundchip/internal.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>

namespace soundchip {

namespace {

constexpr std::uint8_t address = 0x34;

class wm8750 : public chip::i2c_chip {
  public:
    void start(bool) override { bytes_ = 0; }
    void stop() override {}
    std::uint8_t give() override { return 0xff; }

    // Seven bits of number, nine of value.
    bool take(std::uint8_t byte) override {
        // Older bits fall out at the top, so start() needn't clear word_. The bytes 0x05 0x79 make
        // 0x0579: register 2 gets 0x179. A third byte is refused.
        word_ = static_cast<std::uint16_t>(word_ << 8 | byte);
        if (++bytes_ == 2) registers[word_ >> 9] = word_ & 0x1ff;
        return bytes_ <= 2;
    }

    std::array<std::atomic<std::uint16_t>, 128> registers{};

  private:
    int bytes_ = 0;
    std::uint16_t word_ = 0;
};

wm8750 &the_chip() {
    static wm8750 &only = *new wm8750; // answers until the process is gone
    return only;
}

double from_decibels(double decibels) {
    return std::pow(10, decibels / 20);
}

// What is plugged in leads to the first of the three inputs of each side.
bool is_selected(int inputs) {
    return (inputs & 0xc0) == 0;
}

} // namespace

void attach() {
    chip::board_i2c().attach(address, the_chip());
}

int register_value(int number) {
    return the_chip().registers.at(static_cast<std::size_t>(number));
}

// Automatic level control has long settled: sound that repeats itself keeps its gain.
double input_gain(int input, int loudest) {
    constexpr double lowest = -17.25, highest = 30, step = 0.75;
    constexpr int muted = 0x80, volume = 0x3f;
    const int gain = register_value(input);
    const int inputs = register_value(32 + input);
    const int levels = register_value(17);
    if ((gain & muted) != 0 || !is_selected(inputs) || loudest == 0) return 0;
    constexpr double boosts[] = {0, 13, 20, 29};
    const double boost = boosts[inputs >> 4 & 3];
    const bool is_automatic = (levels & (input == 0 ? 0x100 : 0x80)) != 0;
    if (!is_automatic) return from_decibels(boost + lowest + step * (gain & volume));
    // With a low nibble of 0xb the target is -12 dB. A peak of 16384 is at about -6 dB, so with no
    // boost the gain becomes about -6 dB and the peak lands on the target.
    const double target = -28.5 + 1.5 * (levels & 0xf);
    const double found = 20 * std::log10(loudest / 32768.0) + boost;
    return from_decibels(boost + std::clamp(target - found, lowest, highest));
}

double output_gain(int output) {
    constexpr int quietest = 0x30, loudest = 0x7f;
    const int volume = register_value(2 + output) & loudest;
    // 0x79 gives -6 dB and 0x7f a factor of 1; 0x30 is -79 dB, and below it there is silence.
    return volume < quietest ? 0 : from_decibels(volume - loudest);
}

std::int16_t saturated(double sample) {
    return static_cast<std::int16_t>(std::lround(std::clamp(sample, -32768.0, 32767.0)));
}

} // namespace soundchip

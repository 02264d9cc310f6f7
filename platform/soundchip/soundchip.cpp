#include "platform/soundchip/soundchip.h"

#include "platform/chip/i2c.h"

#include <array>
#include <atomic>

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

} // namespace

void attach() {
    chip::board_i2c().attach(address, the_chip());
}

int register_value(int number) {
    return the_chip().registers.at(static_cast<std::size_t>(number));
}

} // namespace soundchip

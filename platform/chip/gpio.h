// The chip's pins and what the board connects them to.
//
// Three banks of 32 pins, 0x20 apart: the level at +0, which can be written as a whole or by +4
// (set) and +8 (clear), and the direction at +0xc, 1 for an output. From 0x80 on a byte a pin names
// the interrupt source that its rising edge raises; 0 is none.
#pragma once

#include "platform/chip/chip.h"

#include <array>
#include <cstdint>
#include <functional>
#include <mutex>

namespace chip {

class gpio_block : public device {
  public:
    static constexpr unsigned pins = 96;

    std::uint32_t read(std::uint32_t offset, unsigned width) override;
    void write(std::uint32_t offset, std::uint32_t value, unsigned width) override;

    // The board's side of a line; it counts while the pin is an input. Nothing connected reads 1.
    void drive(unsigned pin, bool level);
    bool level(unsigned pin);
    // Called whenever the level changes; it may drive pins itself.
    void listen(unsigned pin, std::function<void(bool level)> listener);

  private:
    struct bank {
        std::uint32_t latch = 0;
        std::uint32_t outputs = 0;
        std::uint32_t driven = ~0U;
        std::uint32_t levels = ~0U;
    };
    void settle(unsigned bank_number);

    std::recursive_mutex lock_; // listeners drive pins
    std::array<bank, pins / 32> banks_;
    std::array<std::uint8_t, pins> sources_{};
    std::array<std::function<void(bool)>, pins> listeners_;
};

// The board's own pins.
gpio_block &board_pins();

} // namespace chip

// The chip's pins and what the board connects them to.
//
// Three banks of 32 pins, 0x20 apart: the level at +0, which can be written as a whole or by +4
// (set) and +8 (clear), and the direction at +0xc, 1 for an output. From 0x80 on there is a byte a
// pin: the interrupt source that its edges raise in the low six bits, 0 for none, then which edges.
// From 0xe0 on there is a word a bank: pins that interrupt as long as they are low, instead.
// Writing it asks again for interrupts that have been served while the cause is still there.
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
    static constexpr std::uint8_t source_bits = 0x3f;
    enum edge : std::uint8_t { with_falling = 0x40, without_rising = 0x80 };

    std::uint32_t read(std::uint32_t offset, unsigned width) override;
    void write(std::uint32_t offset, std::uint32_t value, unsigned width) override;

    // The board's side of a line; it counts while the pin is an input. Nothing connected reads 1.
    void drive(unsigned pin, bool level);
    bool level(unsigned pin);
    // Called whenever the level changes; it may drive pins itself.
    void listen(unsigned pin, std::function<void(bool level)> listener);
    // Called when the pin's edges begin or cease to interrupt, so that a device needn't make edges
    // that nobody waits for.
    void watch(unsigned pin, std::function<void(bool interrupts)> watcher);

  private:
    struct bank {
        std::uint32_t latch = 0;
        std::uint32_t outputs = 0;
        std::uint32_t driven = ~0U;
        std::uint32_t levels = ~0U;
    };
    void settle(unsigned bank_number);
    bool interrupts(unsigned pin, bool high) const;
    bool is_level(unsigned pin) const { return (low_levels_[pin / 32] >> pin % 32 & 1) != 0; }

    std::recursive_mutex lock_; // listeners drive pins
    std::array<bank, pins / 32> banks_;
    std::array<std::uint8_t, pins> sources_{};
    std::array<std::uint32_t, pins / 32> low_levels_{};
    std::array<std::function<void(bool)>, pins> listeners_;
    std::array<std::function<void(bool)>, pins> watchers_;
};

// The board's own pins.
gpio_block &board_pins();

} // namespace chip

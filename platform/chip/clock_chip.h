// The real-time clock on the I2C bus, with its battery-backed memory.
//
// One 8-bit register number, counted on through a transfer. 0 to 6: seconds, minutes, hours, day,
// month, year and century, two decimal digits each, taken when a register number arrives. Writing
// the seconds starts a new second. From 0x10 on: memory. What a transfer writes is stored at its
// end.
#pragma once

#include "platform/chip/i2c.h"

#include <array>
#include <cstdint>

namespace chip {

class clock_chip : public i2c_chip {
  public:
    static constexpr std::uint8_t address = 0xd0;

    // Where the battery keeps the chip's 256 bytes, and what drives its crystal: the host's clock,
    // and one that nobody sets.
    struct wiring {
        void (*read)(std::uint32_t offset, void *data, std::size_t length);
        void (*write)(std::uint32_t offset, const void *data, std::size_t length);
        std::int64_t (*milliseconds)();
        std::int64_t (*uptime)();
    };
    explicit clock_chip(const wiring &wires) : wires_(wires) {}

    void start(bool read) override;
    bool take(std::uint8_t byte) override;
    std::uint8_t give() override;
    void stop() override;

  private:
    void look_at_host();
    std::int64_t time() const;
    void latch_time();
    void set_time();

    const wiring wires_;
    // By the host's clock, as it was set at the last look. At first 0, as where the lead of an
    // earlier run was taken from 1970.
    std::int64_t host_start_ = 0;
    std::array<std::uint8_t, 256> bytes_{};
    std::array<bool, 256> written_{};
    bool number_comes_ = false;
    std::uint8_t number_ = 0;
};

} // namespace chip

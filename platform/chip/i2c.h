// The I2C controller's registers, and the bus with the chips on it.
//
// A transfer takes no time of its own: the controller moves bytes when the driver starts to wait
// for an interrupt, up to the moment at which that interrupt is due.
#pragma once

#include "platform/chip/chip.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <deque>
#include <mutex>

namespace chip {

// A chip on a bus. `start` and `stop` frame a transfer; a transfer may be started again, in the
// other direction, before it stops.
class i2c_chip {
  public:
    virtual ~i2c_chip() = default;
    virtual void start(bool read) = 0;
    virtual bool take(std::uint8_t byte) = 0; // false: not acknowledged
    virtual std::uint8_t give() = 0;
    virtual void stop() = 0;
};

class i2c_bus {
  public:
    // `address` in its 8-bit form, the read bit 0. Before the bus is used.
    void attach(std::uint8_t address, i2c_chip &chip) { chips_[address >> 1] = &chip; }

    // False when nobody acknowledges the address.
    bool start(std::uint8_t address_and_direction);
    bool write(std::uint8_t byte) { return addressed_ != nullptr && addressed_->take(byte); }
    std::uint8_t read() { return addressed_ != nullptr ? addressed_->give() : 0xff; }
    void stop();

  private:
    std::array<i2c_chip *, 128> chips_{};
    i2c_chip *addressed_ = nullptr;
};

// The board's bus, for the modules that plug chips into it before power_on.
i2c_bus &board_i2c();

class i2c_controller : public device {
  public:
    i2c_controller(i2c_bus &bus, unsigned vector, unsigned fifo_depth = 32)
        : bus_(bus), vector_(vector), fifo_depth_(fifo_depth) {}

    std::uint32_t read(std::uint32_t offset, unsigned width) override;
    void write(std::uint32_t offset, std::uint32_t value, unsigned width) override;

    // A jammed bus moves nothing, and no interrupt comes.
    std::atomic<bool> jammed{false};

  private:
    std::uint32_t interrupts() const;
    void tell_interrupt(bool even_if_told);
    void move_bytes();
    bool execute(std::uint32_t command);
    void abort();

    i2c_bus &bus_;
    const unsigned vector_;
    const unsigned fifo_depth_;

    std::mutex lock_;
    std::array<std::uint32_t, 64> registers_{};
    std::deque<std::uint32_t> commands_;
    std::deque<std::uint8_t> received_;
    std::uint32_t events_ = 0; // abort and stop, until they are cleared
    bool started_ = false;
    bool reading_ = false;
    bool told_ = false;
};

} // namespace chip

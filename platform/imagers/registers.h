// The register side of a chip on the I2C bus: a register number, then values that count it on.
#pragma once

#include "platform/chip/i2c.h"

#include <cstdint>

namespace imagers {

class register_chip : public chip::i2c_chip {
  public:
    register_chip(unsigned number_bytes, unsigned value_bytes)
        : number_bytes_(number_bytes), value_bytes_(value_bytes) {}

    void start(bool read) override {
        bytes_ = 0;
        value_ = 0;
        if (!read) number_comes_ = true;
    }

    bool take(std::uint8_t byte) override {
        value_ = value_ << 8 | byte;
        if (++bytes_ < (number_comes_ ? number_bytes_ : value_bytes_)) return true;
        if (number_comes_)
            number_ = value_;
        else
            write(number_++, value_);
        number_comes_ = false;
        bytes_ = 0;
        value_ = 0;
        return true;
    }

    std::uint8_t give() override {
        if (bytes_ == 0) value_ = read(number_++);
        const unsigned left = value_bytes_ - ++bytes_;
        if (left == 0) bytes_ = 0;
        return static_cast<std::uint8_t>(value_ >> 8 * left);
    }

    void stop() override {}

  protected:
    virtual std::uint32_t read(std::uint32_t number) = 0;
    virtual void write(std::uint32_t number, std::uint32_t value) = 0;

  private:
    const unsigned number_bytes_, value_bytes_;
    bool number_comes_ = false;
    unsigned bytes_ = 0; // of the number or value at work
    std::uint32_t value_ = 0;
    std::uint32_t number_ = 0;
};

} // namespace imagers

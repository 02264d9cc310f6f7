// The microbus's codes of four bytes, as events of usb/pointers.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>

class microbus_codes {
  public:
    using telling = std::function<void(int event, std::uint32_t value)>;
    bool shows_codes = false; // in the log
    bool is_heard = true;     // else codes are forgotten, so that the next one tells its place anew
    // `now` in milliseconds: a code that a pause breaks off has lost a byte, and a new one begins.
    void add(std::span<const std::uint8_t> bytes, std::int64_t now, const telling &tell);

  private:
    void take(std::uint16_t code, std::uint16_t value, const telling &tell);

    std::array<std::uint8_t, 4> code_{};
    std::size_t arrived_ = 0;
    std::int64_t last_ms_ = 0;
    std::uint32_t x_ = 0, y_ = 0, wheel_ = 0;
};

#include "vehicle/microbus/codes.h"

#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "usb/pointers/pointers.h"

#include <utility>

void microbus_codes::add(std::span<const std::uint8_t> bytes, std::int64_t now,
                         const telling &tell) {
    constexpr std::int64_t pause_ms = 200;
    if (now - last_ms_ >= pause_ms) arrived_ = 0;
    last_ms_ = now;
    for (const std::uint8_t each : bytes) {
        code_[arrived_++] = each;
        if (arrived_ < code_.size()) continue;
        arrived_ = 0;
        take(code_[2], bytes::load_le16(code_.data()), tell);
    }
}

void microbus_codes::take(std::uint16_t code, std::uint16_t value, const telling &tell) {
    if (shows_codes) log_printf(LOG_DEBUG, "MICROBUS: mouse_code = %d\n", code);
    if (!is_heard) return;
    switch (code) {
    case 1:
        if (value != 0) tell(POINTER_MOVED, value);
        return;
    case 2:
        if (value != 0) tell(POINTER_MOVED, std::uint32_t{value} << 16);
        return;
    case 3:
        if (value != 0) tell(POINTER_AXIS, value);
        return;
    case 8:
    case 11:
        if (std::exchange(x_, value) != value) tell(POINTER_AT, y_ << 16 | x_);
        return;
    case 9:
    case 12:
        if (std::exchange(y_, value) != value) tell(POINTER_AT, y_ << 16 | x_);
        return;
    case 10:
        if (std::exchange(wheel_, value) != value) tell(POINTER_AXIS_AT, value);
        return;
    case 16:
    case 17:
    case 18: tell(POINTER_KEY + code - 16, value); return;
    default: return;
    }
}

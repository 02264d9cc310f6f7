/*
 * Turns frames into marked, checked bytes for the line, and finds them again in a stream of single
 * bytes. The decoder drops everything outside the marks and, after damage, waits for the next
 * begin mark.
 */
#include "platform/busline/frame.h"

#include <utility>

namespace busline {

namespace {

constexpr std::uint8_t begin_mark = 0x02;
constexpr std::uint8_t end_mark = 0x03;
constexpr std::uint8_t escape = 0x10;

} // namespace

decoder::result decoder::take(std::uint8_t byte) {
    const bool was_escaped = std::exchange(escaped_, false);
    if (!was_escaped && byte == escape) {
        escaped_ = true;
        return result::incomplete;
    }
    if (was_escaped && byte == begin_mark) {
        // A begin mark within a frame means that the end of the old one was lost. That is an
        // error, but the new frame has begun and can still arrive whole.
        const bool was_inside = std::exchange(state_, state::inside) == state::inside;
        count_ = sum_ = 0;
        return was_inside ? result::error : result::incomplete;
    }
    if (state_ == state::outside) return result::incomplete;
    if (was_escaped && byte != escape) {
        state_ = state::outside;
        // The count includes the sum byte, so more than 5 means at least a full header.
        const bool is_whole = byte == end_mark && count_ > header_size && sum_ == 0;
        return is_whole ? result::frame : result::error;
    }
    if (count_ == bytes_.size()) {
        state_ = state::outside;
        return result::error;
    }
    bytes_[count_++] = byte;
    sum_ = static_cast<std::uint8_t>(sum_ + byte);
    return result::incomplete;
}

encoded encode(std::span<const std::uint8_t> frame) {
    encoded line;
    const auto put = [&line](std::uint8_t byte) { line.bytes[line.size++] = byte; };
    const auto put_data = [&put](std::uint8_t byte) {
        if (byte == escape) put(escape);
        put(byte);
    };
    put(escape);
    put(begin_mark);
    std::uint8_t sum = 0;
    for (const std::uint8_t byte : frame) {
        put_data(byte);
        sum = static_cast<std::uint8_t>(sum + byte);
    }
    // The sum byte can equal the escape too: bytes adding up to 0xF0 need 0x10, which is doubled.
    put_data(static_cast<std::uint8_t>(-sum));
    put(escape);
    put(end_mark);
    return line;
}

} // namespace busline

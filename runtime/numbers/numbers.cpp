#include "runtime/numbers/numbers.h"

#include "platform/kernel/kernel.h"

#include <algorithm>
#include <charconv>
#include <numeric>
#include <span>
#include <utility>

#include <zlib.h>

mask64 mask64_from_hex(std::string_view text) {
    if (text.starts_with("0x") || text.starts_with("0X")) text.remove_prefix(2);
    text = text.substr(0, 16);
    mask64 set = 0;
    std::from_chars(text.data(), text.data() + text.size(), set, 16);
    return set;
}

std::uint32_t usec_to_clocks(double microseconds, std::uint32_t hz) {
    constexpr double most = 0xFFFF'FFFF;
    const double clocks = hz * microseconds / 1'000'000;
    return clocks > 0 ? static_cast<std::uint32_t>(std::min(clocks, most)) : 0;
}

std::uint32_t crc32_buf(const void *data, std::size_t length) {
    return static_cast<std::uint32_t>(crc32_z(0, static_cast<const Bytef *>(data), length));
}

std::uint16_t checksum16_bytes(const void *data, std::size_t length) {
    const std::span bytes(static_cast<const std::uint8_t *>(data), length);
    return std::accumulate(bytes.begin(), bytes.end(), std::uint16_t{0},
                           [](std::uint16_t sum, std::uint8_t byte) {
                               return static_cast<std::uint16_t>(sum + byte);
                           });
}

// ---------------------------------------------------------------- random numbers

namespace {

std::uint16_t state15 = 0;
std::uint32_t state32 = 0;

// A shift register never reaches 0 by itself: 0 takes its turn just before `begin`.
template <typename State> State step(State state, State next, State begin) {
    if (state == 0) return begin;
    return next == begin ? State{0} : next;
}

} // namespace

std::uint16_t random15() {
    kernel::interrupt_mask masked;
    const unsigned s = state15;
    const unsigned next = (s << 1 | ((s ^ s >> 14) & 1)) & 0x7FFF;
    return state15 = step<std::uint16_t>(state15, static_cast<std::uint16_t>(next), 0x0FED);
}

std::uint32_t random32() {
    kernel::interrupt_mask masked;
    const std::uint32_t s = state32;
    const std::uint32_t next = s << 1 | ((s >> 31 ^ s >> 6 ^ s >> 5 ^ s >> 1) & 1);
    return state32 = step<std::uint32_t>(s, next, 0x0FEDAAA8);
}

void random15_seed(std::uint16_t seed) {
    kernel::interrupt_mask masked;
    state15 = seed & 0x7FFF;
}

void random32_seed(std::uint32_t seed) {
    kernel::interrupt_mask masked;
    state32 = seed;
}

// ---------------------------------------------------------------- moving averages

void stat_window::add(std::int32_t value) {
    sum_ += value;
    if (values_.size() < size_) {
        values_.push_back(value);
        return;
    }
    sum_ -= std::exchange(values_[oldest_], value);
    oldest_ = (oldest_ + 1) % values_.size();
}

std::int32_t stat_window::mean() const {
    const auto count = std::ssize(values_);
    return count > 0 ? static_cast<std::int32_t>((sum_ + count / 2) / count) : 0;
}

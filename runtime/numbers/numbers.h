// Small arithmetic that services share: bits, 64-bit sets, clocks, checksums, random numbers and
// moving averages. For every context, except stat_window, which belongs to whoever made it.
#pragma once

#include <atomic>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

// ---------------------------------------------------------------- numbers of records

// One that others may read while it changes; copies of its record have its value.
template <typename Number> class readable {
  public:
    readable(Number value = {}) : value_(value) {}
    readable(const readable &other) : readable(Number{other}) {}
    readable &operator=(const readable &other) { return *this = Number{other}; }
    readable &operator=(Number value) {
        value_.store(value, std::memory_order_relaxed);
        return *this;
    }
    operator Number() const { return value_.load(std::memory_order_relaxed); }

  private:
    std::atomic<Number> value_;
};

// ---------------------------------------------------------------- bits, counted from 0

constexpr int bit_lowest_set(std::uint32_t word) {
    return word != 0 ? std::countr_zero(word) : -1;
}
constexpr int bit_lowest_clear(std::uint32_t word) {
    return bit_lowest_set(~word);
}
constexpr int bit_highest_set(std::uint32_t word) {
    return std::bit_width(word) - 1;
}

constexpr int mask32_count_bits(std::uint32_t word) {
    return std::popcount(word);
}
// A bit beyond the word changes nothing and is never set.
constexpr void mask32_set_bit(std::uint32_t &word, unsigned n) {
    if (n < 32) word |= std::uint32_t{1} << n;
}
constexpr void mask32_clear_bit(std::uint32_t &word, unsigned n) {
    if (n < 32) word &= ~(std::uint32_t{1} << n);
}
constexpr bool mask32_test_bit(std::uint32_t word, unsigned n) {
    return n < 32 && (word >> n & 1) != 0;
}

// ---------------------------------------------------------------- sets of cameras or alarms
//
// Bit n stands for number n + 1. The plain operators do what isn't here; runtime/text turns sets
// into lists that users read.

using mask64 = std::uint64_t;

constexpr bool mask64_is_empty(mask64 set) {
    return set == 0;
}
constexpr int mask64_count_bits(mask64 set) {
    return std::popcount(set);
}
constexpr void mask64_set_bit(mask64 &set, unsigned n) {
    if (n < 64) set |= mask64{1} << n;
}
constexpr void mask64_clear_bit(mask64 &set, unsigned n) {
    if (n < 64) set &= ~(mask64{1} << n);
}
constexpr bool mask64_test_bit(mask64 set, unsigned n) {
    return n < 64 && (set >> n & 1) != 0;
}
// Up to 16 digits, with or without "0x"; what follows them is passed over.
mask64 mask64_from_hex(std::string_view text);

// ---------------------------------------------------------------- times

// Ticks of a clock of `hz`; what a word can't hold is the nearest that it can.
std::uint32_t usec_to_clocks(double microseconds, std::uint32_t hz);

// ---------------------------------------------------------------- checksums

// CRC-32 as Ethernet and zip files have it.
std::uint32_t crc32_buf(const void *data, std::size_t length);
// The sum of the bytes; its low byte serves as an 8-bit sum.
std::uint16_t checksum16_bytes(const void *data, std::size_t length);

// ---------------------------------------------------------------- random numbers
//
// Shift registers: quick and repeatable, not for secrets.

std::uint16_t random15(); // 0 to 0x7FFF, each value once in 32768 calls
std::uint32_t random32();
void random15_seed(std::uint16_t seed);
void random32_seed(std::uint32_t seed);

// ---------------------------------------------------------------- moving averages

// Of the latest `size` values, at least one.
class stat_window {
  public:
    explicit stat_window(std::size_t size) : size_(size) {}
    void add(std::int32_t value);
    std::int32_t mean() const; // rounded; 0 when there are no values

  private:
    std::size_t size_;
    std::vector<std::int32_t> values_;
    std::size_t oldest_ = 0;
    std::int64_t sum_ = 0;
};

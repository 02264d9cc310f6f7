// Numbers in fixed layouts (stored records, messages, shared memory), at any address and on any
// machine; and bytes that hold a text. Needs nothing else, so every layer may use it.
#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

namespace bytes {

// Takes bytes from the low end and pushes them into the result from the right: 0x1234 gives first
// 0x34, then 0x3412.
template <std::unsigned_integral T> constexpr T swapped(T value) {
    T result = 0;
    for (unsigned i = 0; i < sizeof(T); ++i)
        result = static_cast<T>(result << 8 | (value >> 8 * i & 0xff));
    return result;
}

// Copied rather than read through a cast pointer, since `at` may lie at any address. Reads
// sizeof(T) bytes, and T must be named by the caller.
template <std::unsigned_integral T> T load(const void *at, std::endian order) {
    T value;
    std::memcpy(&value, at, sizeof value);
    return order == std::endian::native ? value : swapped(value);
}

// T follows from the argument, and with it the number of bytes written; the named functions below
// fix that width.
template <std::unsigned_integral T> void store(void *at, T value, std::endian order) {
    if (order != std::endian::native) value = swapped(value);
    std::memcpy(at, &value, sizeof value);
}

// The bytes 12 34 are 0x3412 here and 0x1234 for load_be16.
inline std::uint16_t load_le16(const void *at) {
    return load<std::uint16_t>(at, std::endian::little);
}
inline std::uint32_t load_le32(const void *at) {
    return load<std::uint32_t>(at, std::endian::little);
}
inline std::uint64_t load_le64(const void *at) {
    return load<std::uint64_t>(at, std::endian::little);
}
inline std::uint16_t load_be16(const void *at) {
    return load<std::uint16_t>(at, std::endian::big);
}
inline std::uint32_t load_be32(const void *at) {
    return load<std::uint32_t>(at, std::endian::big);
}

// The parameter's type cuts larger values: 0x12345 is stored as 45 23.
inline void store_le16(void *at, std::uint16_t value) {
    store(at, value, std::endian::little);
}
inline void store_le32(void *at, std::uint32_t value) {
    store(at, value, std::endian::little);
}
inline void store_le64(void *at, std::uint64_t value) {
    store(at, value, std::endian::little);
}
inline void store_be16(void *at, std::uint16_t value) {
    store(at, value, std::endian::big);
}
inline void store_be32(void *at, std::uint32_t value) {
    store(at, value, std::endian::big);
}

// A view, not a copy: the data must outlive it. Its length is that of the data, zero bytes
// included, and no closing zero can be relied on.
inline std::string_view as_text(std::span<const std::uint8_t> data) {
    return {reinterpret_cast<const char *>(data.data()), data.size()};
}

} // namespace bytes

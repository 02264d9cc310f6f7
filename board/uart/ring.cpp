#include "board/uart/internal.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

namespace serial {

// Kept when the port is closed: somebody may still be reading.
bool byte_ring::allocate() {
    if (bytes_ == nullptr) bytes_.reset(new (std::nothrow) std::uint8_t[size]());
    return bytes_ != nullptr;
}

void byte_ring::push(std::uint8_t byte) {
    bytes_[write_] = byte;
    write_ = write_ + 1 == size ? 0 : write_ + 1;
    ++count_;
}

std::uint8_t byte_ring::pop() {
    const std::uint8_t byte = bytes_[read_];
    read_ = read_ + 1 == size ? 0 : read_ + 1;
    --count_;
    return byte;
}

std::size_t byte_ring::take(std::uint8_t *to, std::size_t length) {
    length = std::min(length, count_);
    const std::size_t first = std::min(length, size - read_);
    std::memcpy(to, &bytes_[read_], first);
    std::memcpy(to + first, &bytes_[0], length - first);
    read_ = (read_ + length) % size;
    count_ -= length;
    return length;
}

std::size_t byte_ring::clear() {
    read_ = write_;
    return std::exchange(count_, 0);
}

void byte_ring::copy_all(std::uint8_t *to) const {
    std::memcpy(to, &bytes_[write_], size - write_);
    std::memcpy(to + (size - write_), &bytes_[0], write_);
}

} // namespace serial

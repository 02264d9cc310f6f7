/*
 * A byte queue of fixed size in which taking bytes moves only the read index, so what was read
 * stays in place until new bytes overwrite it. The running count of pushed bytes gives each byte a
 * lasting position, which lets copy fetch bytes that others have already taken. There is no
 * locking here.
 */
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

// Checks nothing: the caller makes sure that count_ is below size, or unread bytes would be
// overwritten.
void byte_ring::push(std::uint8_t byte) {
    bytes_[write_] = byte;
    write_ = write_ + 1 == size ? 0 : write_ + 1;
    ++count_;
    ++pushed_;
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

std::size_t byte_ring::copy(std::uint64_t &position, std::uint8_t *to, std::size_t length) const {
    // Lifts a position that lags too far to the oldest byte still held: with pushed_ at size +
    // 100, position 40 becomes 100. That keeps `behind` within size, so the sum below can't drop
    // under zero.
    position = std::max(position, pushed_ - std::min<std::uint64_t>(pushed_, size));
    const std::size_t behind = pushed_ - position;
    length = std::min(length, behind);
    const std::size_t from = (write_ + size - behind) % size;
    const std::size_t first = std::min(length, size - from);
    std::memcpy(to, &bytes_[from], first);
    std::memcpy(to + first, &bytes_[0], length - first);
    position += length;
    return length;
}

void byte_ring::drop_before(std::uint64_t position) {
    if (position <= begin()) return;
    const std::size_t dropped = position - begin();
    read_ = (read_ + dropped) % size;
    count_ -= dropped;
}

void byte_ring::copy_all(std::uint8_t *to) const {
    std::memcpy(to, &bytes_[write_], size - write_);
    std::memcpy(to + (size - write_), &bytes_[0], write_);
}

} // namespace serial

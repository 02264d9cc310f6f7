#include "capture/compress/ring.h"

#include "platform/chip/chip.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

namespace {

// Pictures begin at cache lines of their own, since two processors write to the ring.
constexpr std::size_t line = 64;
constexpr std::size_t in_lines(std::size_t bytes) {
    return (bytes + line - 1) / line * line;
}

} // namespace

bool coded_ring::create(std::size_t size) {
    size_ = size;
    base_ = static_cast<std::byte *>(chip::arena_allocate(size, line));
    log_printf(LOG_DEBUG, "COMPRESS: create_compressed_image_buffer %zu %p %p\n", size_,
               static_cast<void *>(base_), static_cast<void *>(base_ + size_));
    return base_ != nullptr;
}

// A full ring would look like an empty one: a line always stays free.
std::byte *coded_ring::try_reserve(std::size_t bytes) {
    const std::size_t needed = in_lines(bytes) + line;
    const std::size_t read = read_;
    const std::size_t write = write_;
    if (read == write) return needed <= size_ ? base_ : nullptr;
    if (write < read) return needed <= read - write ? base_ + write : nullptr;
    if (needed <= size_ - write) return base_ + write;
    return needed <= read ? base_ : nullptr;
}

std::byte *coded_ring::reserve(std::size_t bytes) {
    for (int waited = 0; waited <= os_ticks_per_second(); ++waited) {
        if (std::byte *const place = try_reserve(bytes)) return place;
        OS_SLEEP(1);
    }
    log_printf(LOG_DEBUG, "COMPRESS: get_compressed_image_buffer_write_pointer, not enough space "
                          "after one second\n");
    log_state();
    return nullptr;
}

void coded_ring::keep(const std::byte *picture, std::size_t bytes) {
    const auto begin = static_cast<std::size_t>(picture - base_);
    // Nothing is kept yet: the releasing thread stays away until it gets this picture.
    if (read_ == write_) read_ = begin;
    write_ = begin + in_lines(bytes);
}

void coded_ring::release(const std::byte *picture, std::size_t bytes) {
    read_ = static_cast<std::size_t>(picture - base_) + in_lines(bytes);
}

void coded_ring::log_state() const {
    log_printf(LOG_DEBUG, "COMPRESS: Buffer base=%p rd=%p wr=%p end=%p\n",
               static_cast<void *>(base_), static_cast<void *>(base_ + read_),
               static_cast<void *>(base_ + write_), static_cast<void *>(base_ + size_));
}

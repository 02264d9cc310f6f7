// The memory into which the coprocessor writes coded pictures, one behind the other.
//
// One thread reserves and keeps, another one releases, both in the order of the pictures.
#pragma once

#include <atomic>
#include <cstddef>

class coded_ring {
  public:
    // False when there is no memory for it.
    bool create(std::size_t size);

    // Room for a picture in one piece; waits up to a second for it. Null when there is none then.
    std::byte *reserve(std::size_t bytes);
    // The picture has come out that large; what was reserved beyond it is free again.
    void keep(const std::byte *picture, std::size_t bytes);
    // This picture, and all that were kept before it.
    void release(const std::byte *picture, std::size_t bytes);

    void log_state() const;

  private:
    std::byte *try_reserve(std::size_t bytes);

    std::byte *base_ = nullptr;
    std::size_t size_ = 0;
    // The oldest kept picture begins at one, the newest ends at the other; equal when there is
    // none.
    std::atomic<std::size_t> read_{0};
    std::atomic<std::size_t> write_{0};
};

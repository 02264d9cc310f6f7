// One stream while somebody has it open: the packets between its writer and its reader.
#pragma once

#include "runtime/sync/sync.h"
#include "streams/streamfs/streamfs.h"

#include <atomic>
#include <deque>
#include <mutex>
#include <vector>

inline constexpr std::size_t smallest_stream = 512;

// Room is counted as in the rings of other units, so that buffers which suit there suit here.
class stream_object {
  public:
    stream_object(stream_kind kind, int slot, std::string name, std::size_t size)
        : kind_(kind), slot_(slot), name_(std::move(name)) {
        set_size(size);
    }

    stream_kind kind() const { return kind_; }
    int slot() const { return slot_; }
    const std::string &name() const { return name_; }
    bool is(stream_kind kind, int slot, const std::string &name) const;

    // Of all who have it open; guarded by the list's lock.
    int opens = 0;
    std::atomic<std::uint32_t> modes{0};
    std::atomic<std::uint32_t> attached{0};
    std::atomic<bool> is_closed{false};
    os_mutex starting{"stream source"}; // so that two readers at once start its source once
    bool is_connected() const { return attached == (STREAM_HAS_WRITER | STREAM_HAS_READER); }

    int write(std::span<const std::uint8_t> packet);
    // The same without a copy: the packet is the stream's unless it is refused.
    int give(std::vector<std::uint8_t> &packet);
    stream_bytes take(); // null when there is none
    // At least one post since somebody last waited, for each change.
    kernel::semaphore has_news{0}, has_room{0};

    // The bytes copied; what doesn't fit the buffer is lost. A look leaves the packet there, and
    // gives its length.
    int read(void *buffer, std::size_t length, bool takes_it);

    void purge();
    void set_size(std::size_t size); // forgets what is buffered
    std::size_t size() const;
    std::size_t level(bool for_writer) const;
    std::size_t space() const;
    std::int64_t lag() const; // milliseconds that the next packet has waited

  private:
    stream_bytes next() const;
    int refusal(std::size_t length) const; // 0 when such a packet can be taken now

    const stream_kind kind_;
    const int slot_;
    const std::string name_;

    mutable std::mutex lock_; // guards the packets; data is copied outside
    struct waiting {
        stream_bytes packet;
        std::int64_t since;
    };
    std::deque<waiting> packets_;
    std::size_t size_ = 0, used_ = 0;
};

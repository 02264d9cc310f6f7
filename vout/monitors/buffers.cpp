/*
 * Lends picture buffers from a pool of 64 whose memory comes from the chip's arena and is
 * allocated only when needed. A buffer is free while its links are 0: get_pic_buffer hands it out
 * with one link, and the last release makes it free again and wakes a waiter. Small buffers keep
 * their memory for the next user. The pool's lock covers links, sizes and the total.
 */
#include "platform/chip/chip.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "vout/monitors/monitors.h"

#include <algorithm>
#include <array>

namespace {

constexpr std::size_t usual_size = 71680;
constexpr std::size_t kept_size = 512 << 10;  // what is larger goes back to the arena after its use
constexpr std::size_t most_memory = 48 << 20; // of all, since the cameras live from the same arena

struct buffer_pool {
    std::array<pic_buffer, 64> buffers{};
    std::size_t memory = 0;
    std::size_t fewest_free = std::tuple_size_v<decltype(buffers)>;

    // Only for a buffer without links, since it forgets the memory and resets the whole entry.
    void give_memory_back(pic_buffer &buffer) {
        chip::arena_free(buffer.memory);
        memory -= buffer.size;
        buffer = {};
    }

    // False when the others hold too much, or the arena has no room.
    bool grow(pic_buffer &buffer, std::size_t size) {
        if (buffer.size >= size) return true;
        give_memory_back(buffer);
        const auto allocate = [&] {
            if (memory + size > most_memory) return false;
            buffer.memory = static_cast<std::byte *>(chip::arena_allocate(size));
            if (buffer.memory == nullptr) return false;
            buffer.size = size;
            memory += size;
            return true;
        };
        // Tries again before each further free buffer is emptied, so no more memory is given up
        // than this request needs.
        for (pic_buffer &each : buffers) {
            if (allocate()) return true;
            if (each.links == 0) give_memory_back(each);
        }
        return allocate();
    }

    pic_buffer *take(std::size_t size) {
        // The smallest that is large enough, else the largest.
        pic_buffer *best = nullptr;
        std::size_t free = 0;
        for (pic_buffer &each : buffers) {
            if (each.links != 0) continue;
            ++free;
            // For 100000 bytes and free buffers of 71680, 200000 and 150000, the choice moves from
            // the first to the second and ends at 150000.
            if (best == nullptr || (each.size >= size ? best->size < size || each.size < best->size
                                                      : each.size > best->size))
                best = &each;
        }
        if (best == nullptr || !grow(*best, std::max(size, usual_size))) return nullptr;
        best->links = 1;
        // A new low is logged once. As best was found, free is at least 1 and the subtraction
        // can't wrap.
        if (free - 1 < fewest_free) {
            fewest_free = free - 1;
            log_printf(LOG_DEBUG, "VOUTPUT2: pic_buffers_available %d\n",
                       static_cast<int>(fewest_free));
        }
        return best;
    }
};
os_guarded<buffer_pool> pool("pbuffQueue");

os_event_flags released; // wakes one of those who wait; all look again after a while
constexpr std::uint32_t has_room = 1;

} // namespace

pic_buffer *get_pic_buffer(std::size_t size, bool (*aborted)(void *argument), void *argument) {
    constexpr int ticks = 10; // to look whether the caller still wants it
    constexpr int complaint = 50;
    // Such a request could never be met, and the loop below would wait for it forever.
    if (size > most_memory) return nullptr;
    for (int round = 1;; ++round) {
        // The lock is held only while taking, not during the callback or the wait; otherwise
        // nobody could release a buffer meanwhile.
        if (pic_buffer *const buffer = pool.lock()->take(size); buffer != nullptr) return buffer;
        if (aborted != nullptr && aborted(argument)) return nullptr;
        if (round % complaint == 0) log_printf(LOG_DEBUG, "VOUTPUT2: Out of pic buffers\n");
        OS_EVENT_FLAG_TIMEDWAIT(&released, has_room, OS_EVENT_ANY | OS_EVENT_CONSUME, nullptr,
                                ticks);
    }
}

void retain_pic_buffer(pic_buffer *buffer) {
    const auto all = pool.lock();
    // The caller must already hold a link, as a buffer without one may be handed to somebody else.
    ++buffer->links;
}

void release_pic_buffer(pic_buffer *buffer) {
    {
        const auto all = pool.lock();
        if (buffer->links < 1) {
            log_printf(LOG_ERROR,
                       "VOUTPUT2: release_pic_buffer, trying to realease a pic_buffer with link "
                       "count %d\n",
                       buffer->links);
            return;
        }
        if (--buffer->links > 0) return;
        if (buffer->size > kept_size) all->give_memory_back(*buffer);
    }
    // Signalled after the lock is gone, so the woken thread doesn't run straight into it.
    os_event_flag_set(&released, has_room, OS_EVENT_OR);
}

/*
 * Passes references to images from writers to a reader through a fixed table of queues, a handle
 * being an index into it. Each queue has its own mutex. buffqueue_create looks for a free entry
 * itself; the other functions that get a handle go through locked_queue, which keeps the lock
 * until it goes out of scope and is false for an entry not in use. Writes end in append, which
 * retains the picture, and reads in hand_over. Once a write has met a full ring, further ones are
 * refused until the reader calls buffqueue_read or buffqueue_take.
 */
#include "pictures/buffqueue/buffqueue.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <new>
#include <vector>

namespace {

// References in order, in a ring that never grows.
class picture_ring {
  public:
    // A ring of size 0 stands in entries that are not in use. Nothing may be pushed to it or taken
    // from it, as take divides by the size.
    explicit picture_ring(std::size_t size) : places_(size) {}

    std::size_t size() const { return places_.size(); }
    std::size_t count() const { return count_; }
    // 0 is the oldest. Both `first_` and `i` are below the size, or `i` is at most equal to it, so
    // one subtraction wraps: with size 4 and first_ 3, i = 2 is place 5 - 4 = 1.
    const img_struct *&operator[](std::size_t i) {
        const std::size_t place = first_ + i;
        return places_[place < size() ? place : place - size()];
    }

    // Doesn't check for room; in a full ring this would overwrite the oldest, so append checks
    // before.
    void push(const img_struct *img) { (*this)[count_++] = img; }
    // Keeps the order of the others. Taking 2 from a, b, c, d moves b and then a up one place over
    // c, and the start moves on: a, b, d. The pointer is saved first because the loop overwrites
    // its place. `which` must be below count().
    const img_struct *take(std::size_t which) {
        const img_struct *const taken = (*this)[which];
        // The older ones close up, since most often the oldest is taken.
        for (std::size_t i = which; i > 0; --i) (*this)[i] = (*this)[i - 1];
        first_ = (first_ + 1) % size();
        --count_;
        return taken;
    }

  private:
    std::vector<const img_struct *> places_;
    std::size_t first_ = 0;
    std::size_t count_ = 0;
};

// `lock` guards all other members. Deleting resets only `taken` and `pictures`; buffqueue_create
// sets the rest anew.
struct queue {
    std::mutex lock;
    bool taken = false;
    picture_ring pictures{0};
    // Only a number that space() subtracts. append doesn't look at it, so a plain write can fill a
    // reserved place.
    int reserved = 0;
    bool overflow = false; // nothing more until the reader has read
    std::array<char, os_name_size> last_reader{};

    // Converted before subtracting, so that the result can go below 0: 10 places, 3 reserved and 8
    // queued give -1.
    int space() const {
        return static_cast<int>(pictures.size()) - reserved - static_cast<int>(pictures.count());
    }
};

std::array<queue, 1024> queues;

// The locked queue; without a lock when the handle is invalid.
class locked_queue {
  public:
    explicit locked_queue(int handle) {
        if (handle < 0 || handle >= static_cast<int>(queues.size())) return;
        queue &found = queues[static_cast<std::size_t>(handle)];
        // Locked before `taken` is read, since creating and deleting change it under this lock.
        hold_ = std::unique_lock(found.lock);
        if (found.taken) {
            queue_ = &found;
            return;
        }
        // Let go before logging, so that nobody waits for the logger.
        hold_.unlock();
        log_printf(LOG_ERROR, "BUFFQUEUE: check_handle %d , NULL handle\n", handle);
    }
    explicit operator bool() const { return queue_ != nullptr; }
    queue *operator->() const { return queue_; }
    queue &operator*() const { return *queue_; }

  private:
    std::unique_lock<std::mutex> hold_;
    queue *queue_ = nullptr;
};

int bytes_of(const img_struct &img) {
    if (!img.generic.empty()) return static_cast<int>(img.generic.size());
    return static_cast<int>(std::max(img.stored.size(), pic_header_size));
}

// The caller holds the lock. A refused picture is not retained, and the first refusal sets
// `overflow`, which keeps later ones out too.
int append(queue &into, const img_struct *img) {
    if (into.overflow || into.pictures.count() == into.pictures.size()) {
        into.overflow = true;
        return BUFFQUEUE_FULL;
    }
    img_retain(img);
    into.pictures.push(img);
    return bytes_of(*img);
}

// The reader learns once that pictures are missing, and writing goes on.
void report_loss(queue &from, std::uint32_t *flags) {
    // Without `flags` the loss is cleared all the same, and the reader won't hear of it later.
    if (flags != nullptr) *flags = from.overflow ? std::uint32_t{BUFFQUEUE_LOST} : 0;
    from.overflow = false;
}

// The caller holds the lock and has made sure that `which` is queued. The reader's name is noted
// only here, so a read that gets nothing leaves the former one.
int hand_over(queue &from, std::size_t which, img_ref *img) {
    strncpy_term(from.last_reader, os_thread_current_name());
    *img = img_ref(from.pictures.take(which));
    return bytes_of(**img);
}

} // namespace

// Byte counts, 0 and unknown codes alike give "No error".
const char *buffqueue_error_text(int code) {
    switch (code) {
    case BUFFQUEUE_INVALID: return "Invalid handle";
    case BUFFQUEUE_FULL: return "Queue full";
    case BUFFQUEUE_NONE_LEFT: return "No buffer queues availble";
    case BUFFQUEUE_NOT_CREATED: return "Couldn't create buffer queue";
    case BUFFQUEUE_NO_MEMORY: return "Failed to allocate storage space for queue";
    case BUFFQUEUE_EMPTY: return "Queue underrun";
    case BUFFQUEUE_NO_MORE: return "No more data";
    default: return "No error";
    }
}

int buffqueue_create(int entries) try {
    if (entries < 1) {
        log_printf(LOG_ERROR, "BUFFQUEUE: Couldn't create buffer queue\n");
        return BUFFQUEUE_NOT_CREATED;
    }
    // Allocated before any entry is locked or changed, so running out of memory leaves the table
    // as it was.
    picture_ring pictures(static_cast<std::size_t>(entries));
    // The first free entry is taken, so the handle of a deleted queue can soon stand for a new
    // one.
    for (queue &each : queues) {
        std::lock_guard hold(each.lock);
        if (each.taken) continue;
        each.taken = true;
        each.pictures = std::move(pictures);
        each.reserved = 0;
        each.overflow = false;
        each.last_reader = {};
        return static_cast<int>(&each - queues.data());
    }
    log_printf(LOG_ERROR, "BUFFQUEUE: No buffer queues availble, increase MAX_BUFFQUEUES\n");
    return BUFFQUEUE_NONE_LEFT;
} catch (const std::bad_alloc &) {
    log_printf(LOG_ERROR, "BUFFQUEUE: Failed to allocate storage space for queue\n");
    return BUFFQUEUE_NO_MEMORY;
}

int buffqueue_delete(int handle) {
    picture_ring left(0);
    {
        locked_queue deleted(handle);
        if (!deleted) {
            log_printf(LOG_ERROR, "BUFFQUEUE: buffqueue_delete, invalid handle\n");
            return BUFFQUEUE_INVALID;
        }
        // The pictures are moved out under the lock and released after it, so that other threads
        // don't wait for the releases.
        std::swap(left, deleted->pictures);
        deleted->taken = false;
    }
    while (left.count() > 0) imgrequest_release_image_structure(left.take(0));
    return 0;
}

// ---------------------------------------------------------------- writing

int buffqueue_write(int handle, const img_struct *img) {
    locked_queue written(handle);
    if (written) return append(*written, img);
    log_printf(LOG_ERROR, "BUFFQUEUE: buffqueue_write, invalid handle\n");
    return BUFFQUEUE_INVALID;
}

int buffqueue_reserve_space(int handle, int entries) {
    locked_queue reserved(handle);
    // Returns the new total: 2 more on top of 3 give 5. It isn't compared with the free places.
    if (reserved && entries >= 0) return reserved->reserved += entries;
    log_printf(LOG_ERROR,
               "BUFFQUEUE: buffqueue_reserve_space, invalid handle %d or reserve count %d\n",
               handle, entries);
    return BUFFQUEUE_INVALID;
}

int buffqueue_write_reserved(int handle, const img_struct *img) {
    locked_queue written(handle);
    if (!written) {
        log_printf(LOG_ERROR, "BUFFQUEUE: buffqueue_write_reserved, invalid handle\n");
        return BUFFQUEUE_INVALID;
    }
    const int length = append(*written, img);
    // Only a write that succeeds uses up a reservation; after a refusal the caller still has to
    // free it. If nothing was reserved, the count falls to -1, is logged and goes back to 0, while
    // the picture stays queued.
    if (length > 0 && --written->reserved < 0) {
        log_printf(LOG_ERROR,
                   "BUFFQUEUE: buffqueue_write_reserved, handle %d reserved count is negative "
                   "(%d)\n",
                   handle, written->reserved);
        written->reserved = 0;
    }
    return length;
}

// For places whose picture won't come or was refused; what is queued stays untouched.
int buffqueue_free_reserved_space(int handle, int entries) {
    locked_queue freed(handle);
    if (!freed) {
        log_printf(LOG_ERROR, "BUFFQUEUE: buffqueue_free_reserved_space, invalid handle %d\n",
                   handle);
        return BUFFQUEUE_INVALID;
    }
    freed->reserved -= entries;
    if (freed->reserved < 0)
        log_printf(LOG_ERROR,
                   "BUFFQUEUE: buffqueue_free_reserved_space, handle %d reserved count is negative "
                   "(%d)\n",
                   handle, freed->reserved);
    return freed->reserved;
}

// ---------------------------------------------------------------- reading

int buffqueue_read(int handle, img_ref *img, std::uint32_t *flags) {
    // Done first, so that an error doesn't leave an earlier picture in `img`, and outside the
    // lock.
    img->reset();
    locked_queue read(handle);
    if (!read) {
        log_printf(LOG_ERROR, "BUFFQUEUE: buffqueue_read, invalid handle %d\n", handle);
        return BUFFQUEUE_INVALID;
    }
    report_loss(*read, flags);
    return read->pictures.count() > 0 ? hand_over(*read, 0, img) : BUFFQUEUE_EMPTY;
}

int buffqueue_get_entries(int handle, std::span<const img_struct *> entries) {
    locked_queue shown(handle);
    if (!shown) {
        log_printf(LOG_ERROR, "BUFFQUEUE: buffqueue_get_entries, invalid handle %d\n", handle);
        return BUFFQUEUE_INVALID;
    }
    const std::size_t count = std::min(entries.size(), shown->pictures.count());
    // Also the answer to an empty span, whatever is queued.
    if (count == 0) return BUFFQUEUE_NO_MORE;
    // Bare pointers, not retained for the caller; one of them can be passed to buffqueue_take.
    for (std::size_t i = 0; i < count; ++i) entries[i] = shown->pictures[i];
    return static_cast<int>(count);
}

int buffqueue_take(int handle, const img_struct *entry, img_ref *img, std::uint32_t *flags) {
    img->reset();
    locked_queue read(handle);
    if (!read) {
        log_printf(LOG_ERROR, "BUFFQUEUE: buffqueue_take, invalid handle %d\n", handle);
        return BUFFQUEUE_INVALID;
    }
    // Comes before the search, so a loss is reported and writing goes on even when `entry` isn't
    // found.
    report_loss(*read, flags);
    // Compares addresses from the oldest on, so of a picture queued twice the older entry goes.
    // BUFFQUEUE_EMPTY then means that `entry` isn't there; others may be.
    for (std::size_t i = 0; i < read->pictures.count(); ++i)
        if (read->pictures[i] == entry) return hand_over(*read, i, img);
    return BUFFQUEUE_EMPTY;
}

// ---------------------------------------------------------------- figures

int buffqueue_size(int handle) {
    locked_queue asked(handle);
    if (asked) return static_cast<int>(asked->pictures.size());
    log_printf(LOG_ERROR, "BUFFQUEUE: buffqueue_size, invalid handle\n");
    return BUFFQUEUE_INVALID;
}

int buffqueue_entries(int handle) {
    locked_queue asked(handle);
    if (asked) return static_cast<int>(asked->pictures.count());
    log_printf(LOG_ERROR, "BUFFQUEUE: buffqueue_entries, invalid handle\n");
    return BUFFQUEUE_INVALID;
}

int buffqueue_space_available(int handle) {
    locked_queue asked(handle);
    if (asked) return asked->space();
    log_printf(LOG_ERROR, "BUFFQUEUE: buffqueue_space available, invalid handle\n");
    return BUFFQUEUE_INVALID;
}

std::string buffqueue_last_reader(int handle) {
    locked_queue asked(handle);
    // The string is made while the lock is still held, so no reader can change the name during the
    // copy.
    return asked ? asked->last_reader.data() : std::string();
}

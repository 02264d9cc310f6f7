#include "sysvars/xqueue/xqueue.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <optional>

struct xqueue {
    std::unique_ptr<std::uint32_t[]> ring;
    std::size_t size; // words, as all below
    bool interrupt_lock;
    os_sem lock{};
    std::size_t first = 0; // the oldest word
    std::size_t count = 0;

    std::size_t place(std::size_t word) const { return (first + word) % size; }
    void drop(std::size_t words) {
        first = place(words);
        count -= words;
    }
};

namespace {

class queue_guard {
  public:
    explicit queue_guard(xqueue &queue) {
        if (queue.interrupt_lock) {
            masked_.emplace();
        } else {
            held_.emplace(queue.lock);
        }
    }

  private:
    std::optional<kernel::interrupt_mask> masked_;
    std::optional<os_sem_guard> held_;
};

constexpr std::size_t words_for(std::size_t bytes) {
    return (bytes + 3) / 4;
}

// A record lies in two pieces when it goes over the ring's end.
template <typename Copy>
void in_pieces(xqueue &queue, std::size_t word, std::size_t bytes, Copy copy) {
    const std::size_t place = queue.place(word);
    const std::size_t before_end = std::min(bytes, (queue.size - place) * 4);
    copy(&queue.ring[place], 0, before_end);
    copy(&queue.ring[0], before_end, bytes - before_end);
}

} // namespace

xqueue *xqueue_create(std::size_t words, bool interrupt_lock) {
    std::unique_ptr<std::uint32_t[]> ring(new (std::nothrow) std::uint32_t[words]);
    auto *const queue = ring != nullptr ? new (std::nothrow)
                                              xqueue{std::move(ring), words, interrupt_lock}
                                        : nullptr;
    if (queue == nullptr) {
        log_printf(LOG_DEBUG, "XQUEUE: Out of memory for xqueue\r\n");
        return nullptr;
    }
    if (!interrupt_lock) OS_SEM_CREATE(&queue->lock, "xqueue", 1);
    return queue;
}

int xqueue_write(xqueue *queue, const void *data, std::size_t bytes) {
    const queue_guard hold(*queue);
    if (words_for(bytes) > queue->size - queue->count) return -1;
    in_pieces(*queue, queue->count, bytes,
              [&](std::uint32_t *ring, std::size_t at, std::size_t size) {
                  std::memcpy(ring, static_cast<const std::byte *>(data) + at, size);
              });
    queue->count += words_for(bytes);
    return 0;
}

int xqueue_read(xqueue *queue, void *data, std::size_t bytes) {
    const queue_guard hold(*queue);
    if (words_for(bytes) > queue->count) return -1;
    in_pieces(*queue, 0, bytes, [&](const std::uint32_t *ring, std::size_t at, std::size_t size) {
        std::memcpy(static_cast<std::byte *>(data) + at, ring, size);
    });
    queue->drop(words_for(bytes));
    return 0;
}

int xqueue_skip(xqueue *queue, std::size_t bytes) {
    const queue_guard hold(*queue);
    if (bytes / 4 > queue->count) return -1;
    queue->drop(bytes / 4);
    return 0;
}

int xqueue_peek(xqueue *queue, std::size_t offset, std::uint32_t **word) {
    const queue_guard hold(*queue);
    if (words_for(offset) >= queue->count) return -1;
    *word = &queue->ring[queue->place(words_for(offset))];
    return 0;
}

std::size_t xqueue_count(xqueue *queue) {
    const queue_guard hold(*queue);
    return queue->count;
}

void xqueue_delete(xqueue *queue) {
    if (!queue->interrupt_lock && os_sem_delete(&queue->lock) != 0)
        log_printf(LOG_DEBUG, "XQUEUE: Sem delete failed\r\n");
    delete queue;
}

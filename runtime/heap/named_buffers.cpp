#include "runtime/heap/heap.h"
#include "runtime/logger/logger.h"
#include "runtime/pools/pools.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <new>

namespace {

constexpr std::size_t smallest_capacity = 1024;
constexpr std::size_t shrink_step = 8192;

constexpr std::size_t with_reserve(std::size_t size) {
    return (size + size / 8 + 3) / 4 * 4;
}

// What a buffer should hold when `size` bytes are wanted. It only shrinks to less than half, so
// that changing sizes don't keep it moving.
std::size_t fitting_capacity(const named_buffer &buffer, std::size_t size) {
    if (size > buffer.capacity) return with_reserve(size);
    const std::size_t enough =
        std::max(size / shrink_step * shrink_step + 2 * shrink_step, buffer.first_capacity);
    return enough * 2 < buffer.capacity ? enough : buffer.capacity;
}

named_buffer *create(std::size_t capacity, std::size_t first_capacity, const char *name) {
    void *const memory = pool_malloc(sizeof(named_buffer) + capacity);
    if (memory == nullptr) return nullptr;
    auto *const buffer = new (memory) named_buffer{capacity, {}, nullptr, first_capacity};
    strncpy_term(buffer->name, name);
    buffer->data = reinterpret_cast<std::byte *>(buffer + 1);
    heap_usage_add(static_cast<std::ptrdiff_t>(capacity));
    return buffer;
}

named_buffer *resized(named_buffer *buffer, std::size_t capacity) {
    void *const memory = pool_realloc(buffer, sizeof(named_buffer) + capacity);
    if (memory == nullptr) return nullptr;
    auto *const moved = static_cast<named_buffer *>(memory);
    heap_usage_add(static_cast<std::ptrdiff_t>(capacity) -
                   static_cast<std::ptrdiff_t>(moved->capacity));
    moved->capacity = capacity;
    moved->data = reinterpret_cast<std::byte *>(moved + 1);
    return moved;
}

} // namespace

named_buffer *buffer_alloc(std::size_t size, const char *name) {
    const std::size_t capacity = std::max(with_reserve(size), smallest_capacity);
    named_buffer *const buffer = create(capacity, capacity, name);
    if (buffer == nullptr)
        log_printf(LOG_DEBUG, "HEAP_MGR: Allocation failed for %s, %zu bytes\n", name, size);
    return buffer;
}

void buffer_free(named_buffer *buffer) {
    if (buffer == nullptr) return;
    heap_usage_add(-static_cast<std::ptrdiff_t>(buffer->capacity));
    pool_free(buffer);
}

named_buffer *check_buffer(named_buffer *buffer, std::size_t size) {
    if (buffer == nullptr) {
        const os_thread_record *const self = OS_THREAD_CURRENT_POINTER();
        return buffer_alloc(size, self != nullptr ? self->name : "unknown");
    }
    const std::size_t capacity = fitting_capacity(*buffer, size);
    if (capacity == buffer->capacity) return buffer;
    if (named_buffer *const moved = resized(buffer, capacity)) return moved;
    if (capacity < buffer->capacity) return buffer;
    log_printf(LOG_DEBUG,
               "HEAP_MGR: check_buffer() --- reallocation failed --- %s, from %zu to %zu\n",
               buffer->name, buffer->capacity, capacity);
    buffer_free(buffer);
    return nullptr;
}

named_buffer *check_buffer_alloc(named_buffer *buffer, std::size_t size) {
    if (buffer == nullptr || size <= buffer->capacity) return check_buffer(buffer, size);
    // The old one goes first: both together might not fit.
    const named_buffer old = *buffer;
    buffer_free(buffer);
    const std::size_t capacity = with_reserve(size);
    named_buffer *const larger = create(capacity, old.first_capacity, old.name);
    if (larger == nullptr)
        log_printf(LOG_DEBUG,
                   "HEAP_MGR: check_buffer_alloc() new allocation failed for %s, increasing from "
                   "%zu to %zu bytes\n",
                   old.name, old.capacity, capacity);
    return larger;
}

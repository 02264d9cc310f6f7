#include "runtime/heap/sub_heap.h"

#include <algorithm>

namespace {

// Less isn't worth a block of its own.
constexpr std::size_t smallest_rest = 64;

} // namespace

sub_heap::sub_heap(std::string heap_name, std::byte *area, std::size_t area_size)
    : name(std::move(heap_name)), size(area_size), free_bytes_{area_size, area_size} {
    mark_free(blocks_.emplace(area, block{area_size, true}).first);
}

void sub_heap::mark_free(place which) {
    which->second.is_free = true;
    free_.emplace(which->second.size, which->first);
}

void sub_heap::mark_taken(place which) {
    which->second.is_free = false;
    free_.erase({which->second.size, which->first});
}

std::byte *sub_heap::allocate(std::size_t bytes) {
    std::lock_guard hold(lock_);
    const auto best = free_.lower_bound({bytes, nullptr});
    if (best == free_.end()) return nullptr;
    const place taken = blocks_.find(best->second);
    mark_taken(taken);
    if (const std::size_t rest = taken->second.size - bytes; rest >= smallest_rest) {
        taken->second.size = bytes;
        mark_free(blocks_.emplace(taken->first + bytes, block{rest, true}).first);
    }
    free_bytes_.free -= taken->second.size;
    free_bytes_.least_free = std::min(free_bytes_.least_free, free_bytes_.free);
    return taken->first;
}

void sub_heap::release(std::byte *allocated) {
    std::lock_guard hold(lock_);
    place merged = blocks_.find(allocated);
    free_bytes_.free += merged->second.size;
    if (const place next = std::next(merged); next != blocks_.end() && next->second.is_free) {
        mark_taken(next);
        merged->second.size += next->second.size;
        blocks_.erase(next);
    }
    if (merged != blocks_.begin() && std::prev(merged)->second.is_free) {
        const place previous = std::prev(merged);
        mark_taken(previous);
        previous->second.size += merged->second.size;
        blocks_.erase(merged);
        merged = previous;
    }
    mark_free(merged);
}

sub_heap::figures sub_heap::free_bytes() {
    std::lock_guard hold(lock_);
    return free_bytes_;
}

std::map<std::byte *, sub_heap::block> sub_heap::all_blocks() {
    std::lock_guard hold(lock_);
    return blocks_;
}

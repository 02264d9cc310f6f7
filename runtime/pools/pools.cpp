/*
 * Limits and counts blocks in two pools, while the bytes themselves come from the C library. An
 * allocation first reserves its size in a pool under the lock, then gets the memory outside it,
 * and gives the reservation back if that fails. A header in front of the block records size and
 * pool, from which freeing and resizing correct the counts. The counts, the sizes and the state of
 * the pool choice live in `memory` and are used only under its lock.
 */
#include "runtime/pools/pools.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <mutex>
#include <new>

namespace {

struct pool {
    std::size_t size;
    std::size_t used = 0;
    // `used` can exceed `size` after `pool_set_sizes`; the plain unsigned difference would then
    // wrap to a huge number.
    std::size_t free() const { return size > used ? size - used : 0; }
};

// In front of every block; as large as the C library's alignment.
struct alignas(std::max_align_t) header {
    // What the caller asked for. The header's own bytes aren't counted in the pools.
    std::size_t size;
    pool *from;
};

constexpr std::uint64_t small_weight = 44'415'040;
constexpr std::uint64_t large_weight = 117'440'512;
constexpr std::size_t large_block = 10'240; // anything above

// Spreads large blocks over the pools by their weights, so that pictures don't fill the small pool
// while the large one is empty. After enough allocations the size alone decides.
class pool_choice {
  public:
    // The sums only grow, also for blocks freed since, so the spreading ends for good at half of
    // either weight or at the 500,001st call.
    bool large_pool_first(std::size_t size) {
        const bool large = size > large_block;
        if (decided_ || ++count_ > 500'000 || small_bytes_ * 2 >= small_weight ||
            large_bytes_ * 2 >= large_weight) {
            decided_ = true;
            return large;
        }
        // Compares large_bytes_ / large_weight with small_bytes_ / small_weight without dividing;
        // the limits above keep the products far within 64 bits. From zero, blocks of 100,000 go
        // small, large, large, large, small. Small blocks add to the small sum and so send more of
        // the large ones to the large pool.
        const bool small_has_its_share = large_bytes_ * small_weight < small_bytes_ * large_weight;
        const bool choice = large && small_has_its_share;
        (choice ? large_bytes_ : small_bytes_) += size;
        return choice;
    }

  private:
    bool decided_ = false;
    std::uint32_t count_ = 0;
    std::uint64_t small_bytes_ = 0;
    std::uint64_t large_bytes_ = 0;
};

struct {
    std::mutex lock;
    std::array<pool, 2> pools{{{small_weight}, {large_weight}}};
    pool_choice choice;
    std::size_t blocks = 0;
} memory;

// The memory's lock is held.
pool *pool_with_room(std::size_t size) {
    pool &small = memory.pools[0];
    pool &large = memory.pools[1];
    const bool large_first = memory.choice.large_pool_first(size);
    // The choice is only a preference; the other pool serves when the first is full.
    for (pool *each : {large_first ? &large : &small, large_first ? &small : &large})
        if (each->free() >= size) return each;
    return nullptr;
}

// Null when there is no room.
pool *reserve(std::size_t size) {
    // Finding room and taking it happen under one lock, or two threads could both take the last of
    // it.
    std::lock_guard hold(memory.lock);
    pool *const from = pool_with_room(size);
    if (from == nullptr) return nullptr;
    from->used += size;
    ++memory.blocks;
    return from;
}

void give_back(const header &block) {
    std::lock_guard hold(memory.lock);
    block.from->used -= block.size;
    --memory.blocks;
}

header *header_of(void *block) {
    return static_cast<header *>(block) - 1;
}

void *allocate(std::size_t size, void *(*get)(std::size_t)) {
    const header block{size, reserve(size)};
    if (block.from == nullptr) return nullptr;
    // The reservation has already refused sizes beyond both pools, before the header is added to
    // them.
    void *const raw = get(sizeof(header) + size);
    if (raw == nullptr) {
        give_back(block);
        return nullptr;
    }
    // The caller gets the address just behind the header, which `header_of` undoes.
    return new (raw) header(block) + 1;
}

} // namespace

void *pool_malloc(std::size_t size) {
    return allocate(size, std::malloc);
}

void *pool_calloc(std::size_t count, std::size_t size) {
    std::size_t bytes = 0;
    // A wrapped product would give a block far smaller than the caller believes.
    if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
    return allocate(bytes, [](std::size_t all) { return std::calloc(1, all); });
}

void *pool_realloc(void *block, std::size_t size) {
    if (block == nullptr) return pool_malloc(size);
    if (size == 0) {
        pool_free(block);
        return nullptr;
    }
    header *const old = header_of(block);
    header wanted{size, old->from};
    {
        std::lock_guard hold(memory.lock);
        // The block's own bytes count as room in its pool. 10,000 bytes alone in the small pool
        // can grow to 44,415,040 there; one more and the block is counted in the other pool, if
        // that has room. Returning null here leaves block and counts as they were.
        if (old->from->free() + old->size < size) wanted.from = pool_with_room(size);
        if (wanted.from == nullptr) return nullptr;
        old->from->used -= old->size;
        wanted.from->used += size;
    }
    if (void *const raw = std::realloc(old, sizeof(header) + size))
        return new (raw) header(wanted) + 1;
    // A failed `realloc` leaves the old block and its header intact, so the header still says what
    // to restore.
    std::lock_guard hold(memory.lock);
    wanted.from->used -= size;
    old->from->used += old->size;
    return nullptr;
}

void pool_free(void *block) {
    if (block == nullptr) return;
    // Before `std::free`, as the size and pool are read from the block itself.
    give_back(*header_of(block));
    std::free(header_of(block));
}

pool_figures pool_mallinfo() {
    std::lock_guard hold(memory.lock);
    pool_figures sum{.blocks = memory.blocks};
    for (const pool &each : memory.pools) {
        sum.total += each.size;
        sum.used += each.used;
        sum.free += each.free();
        // A maximum, not a sum, since a block has to fit into one pool.
        sum.largest_free = std::max(sum.largest_free, each.free());
    }
    return sum;
}

// Changes the limits only; the weights by which large blocks are spread stay.
void pool_set_sizes(std::size_t small, std::size_t large) {
    std::lock_guard hold(memory.lock);
    memory.pools[0].size = small;
    memory.pools[1].size = large;
}

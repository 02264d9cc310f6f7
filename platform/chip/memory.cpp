/*
 * Backs the chip's addresses with one anonymous mapping and hands out blocks of it. `host_pointer`
 * and `bus_address` convert between the chip's addresses and the program's pointers by the
 * distance from the mapping's start. The arena deals in chip addresses alone and keeps its books
 * outside the mapping, so `arena_allocate` and `arena_free` convert on the way out and in. An
 * address of 0 means failure there, and becomes a null pointer.
 */
#include "platform/chip/internal.h"
#include "platform/chip/map.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <map>
#include <mutex>

#include <sys/mman.h>
#include <unistd.h>

namespace chip {

namespace {

std::byte *map_address_space() {
    void *const bytes = mmap(nullptr, memory_end, PROT_READ | PROT_WRITE,
                             MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (bytes == MAP_FAILED) {
        std::perror("The chip's memory can't be had");
        std::abort();
    }
    auto *const space = static_cast<std::byte *>(bytes);
    // After a reset the DSP runs at 48 MHz * 25 / 2.
    constexpr std::array<std::uint8_t, 4> pll_after_reset = {0, 1, 24, 0};
    std::memcpy(space + pll_base, pll_after_reset.data(), pll_after_reset.size());
    return space;
}

// Spans by address. What is free is joined with its neighbours at once, and the lowest span that
// fits is taken, which keeps the pages in use together.
class arena {
  public:
    // The alignment must be a power of two, as the mask below relies on it. Returns 0 when no span
    // fits.
    std::uint32_t allocate(std::uint32_t size, std::uint32_t alignment) {
        std::lock_guard hold(lock_);
        for (auto span = free_.begin(); span != free_.end(); ++span) {
            const auto [begin, length] = *span;
            // A span that begins at 0x1010 gives 0x1040 for an alignment of 0x40; the 0x30 bytes
            // before it stay free under the old beginning.
            const std::uint32_t place = (begin + alignment - 1) & ~(alignment - 1);
            // The first test keeps the subtraction in the second from wrapping below zero.
            if (place - begin > length || length - (place - begin) < size) continue;
            free_.erase(span);
            if (place > begin) free_[begin] = place - begin;
            if (const std::uint32_t rest = begin + length - (place + size); rest > 0)
                free_[place + size] = rest;
            used_[place] = size;
            return place;
        }
        return 0;
    }

    bool release(std::uint32_t place) {
        std::lock_guard hold(lock_);
        const auto block = used_.find(place);
        if (block == used_.end()) return false;
        // A copy, since the entry is erased next. An address that isn't in use, such as one freed
        // twice, has already returned false.
        auto [begin, length] = *block;
        used_.erase(block);
        auto next = free_.upper_bound(begin);
        if (next != free_.end() && next->first == begin + length) {
            length += next->second;
            next = free_.erase(next);
        }
        // `next` is now the first free span behind the block, so the one before it is the only
        // other that can touch it.
        if (next != free_.begin()) {
            const auto before = std::prev(next);
            if (before->first + before->second == begin) {
                before->second += length;
                return true;
            }
        }
        free_[begin] = length;
        return true;
    }

  private:
    std::mutex lock_;
    // The window between the two spans is never handed out, which also keeps them from being
    // joined.
    std::map<std::uint32_t, std::uint32_t> free_ = {{memory_base, window_base - memory_base},
                                                    {window_end, memory_end - window_end}};
    std::map<std::uint32_t, std::uint32_t> used_;
};

arena &the_arena() {
    static arena *const only = new arena; // blocks may be freed while the program ends
    return *only;
}

} // namespace

std::byte *address_space() {
    static std::byte *const space = map_address_space();
    return space;
}

void *host_pointer(std::uint32_t address) {
    // The cached and the uncached address of a byte give the same pointer.
    address &= ~uncached;
    if (address < memory_base || address >= memory_end) return nullptr;
    return address_space() + address;
}

std::uint32_t bus_address(const void *pointer) {
    const auto offset = reinterpret_cast<std::uintptr_t>(pointer) -
                        reinterpret_cast<std::uintptr_t>(address_space());
    // A pointer below the mapping wraps to a huge offset and fails the upper bound.
    return offset >= memory_base && offset < memory_end ? static_cast<std::uint32_t>(offset) : 0;
}

// Whole pages are handed back to Linux, which supplies zeros when they are next touched; just the
// ends are written. With pages of 0x1000, 0x3000 bytes from 0x100 on mean writing 0xf00 bytes,
// dropping two pages and writing 0x100 bytes.
void clear_memory(std::uint32_t address, std::size_t size) {
    auto *at = static_cast<std::byte *>(host_pointer(address));
    if (at == nullptr) return;
    std::byte *const end = at + std::min<std::size_t>(size, memory_end - (address & ~uncached));
    const auto page = static_cast<std::uintptr_t>(sysconf(_SC_PAGESIZE));
    const auto page_begin = [page](std::byte *place) {
        return place - reinterpret_cast<std::uintptr_t>(place) % page;
    };
    std::byte *const first = page_begin(at + page - 1);
    std::byte *const last = page_begin(end);
    if (first < last && madvise(first, last - first, MADV_DONTNEED) == 0) {
        std::memset(at, 0, first - at);
        at = last;
    }
    // The tail, or the whole range if it holds no full page or `madvise` failed.
    std::memset(at, 0, end - at);
}

void *arena_allocate(std::size_t size, std::size_t alignment) {
    // Checked before the casts to 32 bits below, which would cut a larger size down to one that
    // fits.
    if (size > memory_end - memory_base || alignment > memory_base) return nullptr;
    // A block of its own cache lines: the other processor's writes never meet ours in one.
    const std::size_t whole_lines = (std::max<std::size_t>(size, 1) + 63) & ~std::size_t{63};
    return host_pointer(
        the_arena().allocate(static_cast<std::uint32_t>(whole_lines),
                             static_cast<std::uint32_t>(std::max<std::size_t>(alignment, 64))));
}

void arena_free(void *block) {
    if (block == nullptr) return;
    // A pointer from elsewhere converts to 0 or to an address that isn't in use, and both end the
    // program.
    if (!the_arena().release(bus_address(block))) {
        std::fputs("chip: a block was freed that the arena didn't hand out\n", stderr);
        std::abort();
    }
}

} // namespace chip

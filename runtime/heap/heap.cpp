#include "runtime/heap/heap.h"

#include "runtime/commands/commands.h"
#include "runtime/format/held_text.h"
#include "runtime/heap/sub_heap.h"
#include "runtime/logger/logger.h"
#include "runtime/pools/pools.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <limits>
#include <new>
#include <vector>

namespace {

enum class origin : std::uint32_t { freed = 0, sub_heap = 0xa110ced, pools = 0xdec011a };

// In front of every block. A cleared origin shows a block that is freed twice.
struct alignas(std::max_align_t) block_header {
    std::size_t size; // this header included
    sub_heap *heap;
    origin from;
};

constexpr std::size_t longest_name = 15;

struct {
    std::mutex lock;
    std::vector<sub_heap *> all;
} heaps;

// Since the last summary, and the bytes that the pools hold for sub-heaps now.
std::atomic<int> sub_heap_allocations{0};
std::atomic<int> pool_allocations{0};
std::atomic<std::size_t> pool_bytes{0};

std::atomic<std::ptrdiff_t> managed_bytes{0};
std::atomic<std::ptrdiff_t> most_managed_bytes{0};

sub_heap *find_heap(std::string_view name) {
    std::lock_guard hold(heaps.lock);
    for (sub_heap *each : heaps.all)
        if (each->name == name) return each;
    return nullptr;
}

int sub_heap_command(tn_session *session) {
    std::string_view name(session->line);
    name.remove_prefix(std::min(name.find(' '), name.size()));
    heap_report(OS_THREAD_STDOUT_GET(), std::string(str_trim(name)).c_str());
    return 0;
}

void list_heaps(std::FILE *stream) {
    const held_text text(stream);
    std::fputs("Available heaps:-\r\n", text.stream());
    std::lock_guard hold(heaps.lock);
    for (const sub_heap *each : heaps.all)
        std::fprintf(text.stream(), "\t%s\r\n", each->name.c_str());
}

// Behind the last block comes the first.
void list_blocks(std::FILE *stream, const std::map<std::byte *, sub_heap::block> &blocks) {
    const auto next_free = [&](auto from) {
        const auto is_free = [](const auto &each) { return each.second.is_free; };
        const auto found = std::find_if(from, blocks.end(), is_free);
        const auto any =
            found != blocks.end() ? found : std::find_if(blocks.begin(), from, is_free);
        return any != blocks.end() && any->second.is_free ? any->first : nullptr;
    };
    const auto at = [](const std::byte *place) { return reinterpret_cast<std::uintptr_t>(place); };
    std::byte *const first = blocks.begin()->first;
    std::fprintf(stream, "heap start 0x%zX, first block 0x%zX, free list head 0x%zX\r\n", at(first),
                 at(first), at(next_free(blocks.begin())));
    std::fputs("in use blocks =>\r\n", stream);
    int number = 0;
    for (auto each = blocks.begin(); each != blocks.end(); ++each, ++number) {
        const auto after = std::next(each);
        const std::uintptr_t next = at(after != blocks.end() ? after->first : first);
        if (each->second.is_free) {
            std::fprintf(stream, "free block   %d, start 0x%zX, next 0x%zX, next free 0x%zX\r\n",
                         number, at(each->first), next, at(next_free(after)));
        } else {
            std::fprintf(stream, "in-use block %d, start 0x%zX, next 0x%zX\r\n", number,
                         at(each->first), next);
        }
    }
}

std::uint32_t kib(std::size_t bytes) {
    return static_cast<std::uint32_t>(bytes >> 10);
}

} // namespace

sub_heap *sub_heap_create(std::size_t size, const char *name) {
    void *const area = pool_malloc(size);
    if (area == nullptr) {
        log_printf(LOG_ERROR, "HEAP_MGR: Failed to allocate space for %zub sub-heap\n", size);
        return nullptr;
    }
    auto *const heap = new sub_heap(std::string(name).substr(0, longest_name),
                                    static_cast<std::byte *>(area), size);
    std::lock_guard hold(heaps.lock);
    if (heaps.all.empty())
        tn_cmd_add("SUB_HEAP", sub_heap_command, "Report on sub heap status\r\n");
    heaps.all.push_back(heap);
    return heap;
}

void *xsub_malloc(sub_heap *heap, std::size_t size) {
    constexpr std::size_t alignment = alignof(block_header);
    if (size > std::numeric_limits<std::size_t>::max() / 2) return nullptr;
    const std::size_t whole = sizeof(block_header) + (size + alignment - 1) / alignment * alignment;
    if (void *const block = heap != nullptr ? heap->allocate(whole) : nullptr) {
        ++sub_heap_allocations;
        return new (block) block_header{whole, heap, origin::sub_heap} + 1;
    }
    if (void *const block = pool_malloc(whole)) {
        ++pool_allocations;
        pool_bytes += whole;
        return new (block) block_header{whole, nullptr, origin::pools} + 1;
    }
    log_printf(LOG_DEBUG, "HEAP_MGR: xsub_malloc memory allocation failed\n");
    return nullptr;
}

void *xsub_calloc(sub_heap *heap, std::size_t count, std::size_t size) {
    std::size_t bytes = 0;
    if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
    void *const block = xsub_malloc(heap, bytes);
    return block != nullptr ? std::memset(block, 0, bytes) : nullptr;
}

void SUB_FREE(void *block) {
    if (block == nullptr) return;
    auto *const header = static_cast<block_header *>(block) - 1;
    const origin from = std::exchange(header->from, origin::freed);
    if (from == origin::sub_heap) {
        header->heap->release(reinterpret_cast<std::byte *>(header));
    } else if (from == origin::pools) {
        pool_bytes -= header->size;
        pool_free(header);
    } else {
        header->from = from;
        log_printf(LOG_DEBUG, "HEAP_MGR: SUB_FREE: Bad magic number (%d)\r\n",
                   static_cast<int>(from));
    }
}

void sub_heap_status(std::FILE *stream, const char *name) {
    sub_heap *const heap = find_heap(name);
    if (heap == nullptr) {
        std::fprintf(stream, "Heap %s not found\r\n", name);
        return;
    }
    const auto [free, least_free] = heap->free_bytes();
    log_printf(LOG_DEBUG,
               "HEAP_MGR: %s total %uk, free %uk, min free %uk, main heap %uk, "
               "(allocs: sub %d, main %d)\n",
               name, kib(heap->size), kib(free), kib(least_free), kib(pool_bytes),
               sub_heap_allocations.exchange(0), pool_allocations.exchange(0));
    log_printf(LOG_DEBUG, "HEAP_MGR: managed heap usage: current %zdM, max %zdM\n",
               managed_bytes >> 20, most_managed_bytes >> 20);
}

void heap_report(std::FILE *stream, const char *name) {
    sub_heap *const heap = find_heap(name);
    if (heap == nullptr) {
        if (*name == 0) {
            std::fputs("Usage: SUB_HEAP <name>\r\n", stream);
        } else {
            std::fprintf(stream, "Heap %s not found\r\n", name);
        }
        return list_heaps(stream);
    }
    std::fprintf(stream, "%s: heap_report =>\r\n", name);
    std::fprintf(stream, "heap size 0x%zX, available 0x%zX\r\n", heap->size,
                 heap->free_bytes().free);
    list_blocks(stream, heap->all_blocks());
}

void heap_usage_add(std::ptrdiff_t bytes) {
    const std::ptrdiff_t now = managed_bytes += bytes;
    std::ptrdiff_t most = most_managed_bytes;
    while (now > most && !most_managed_bytes.compare_exchange_weak(most, now)) {
    }
}

void heap_pool_total_get(std::uint32_t *total) {
    *total = kib(pool_mallinfo().total);
}

void heap_img_usage(std::uint32_t *size, std::uint32_t *available) {
    sub_heap *const heap = find_heap("IMG_HEAP");
    *size = heap != nullptr ? kib(heap->size) : 0;
    *available = heap != nullptr ? kib(heap->free_bytes().free) : 0;
}

// The heap manager: named sub-heaps for one kind of block each (pictures, above all), and growable
// buffers that carry their owner's name. All memory comes from the pools (runtime/pools).
//
// For every context, except that a named buffer belongs to one holder at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>

// ---------------------------------------------------------------- sub-heaps

// Up to 15 characters tell one from another in reports. Lives as long as the program.
struct sub_heap;

// Null when the pools have no room for it.
sub_heap *sub_heap_create(std::size_t size, const char *name);

// What the sub-heap can't give (or everything, without one) comes from the pools themselves. Null
// when they can't either.
void *xsub_malloc(sub_heap *heap, std::size_t size);
void *xsub_calloc(sub_heap *heap, std::size_t count, std::size_t size);
// For blocks of either origin, and null.
void SUB_FREE(void *block);

// A summary in the log, and every block on the stream.
void sub_heap_status(std::FILE *stream, const char *name);
void heap_report(std::FILE *stream, const char *name);

// ---------------------------------------------------------------- named buffers

struct alignas(std::max_align_t) named_buffer {
    std::size_t capacity;
    char name[16];
    std::byte *data;
    std::size_t first_capacity; // it never shrinks below this
};

// With some bytes to spare. Null when there is no memory.
named_buffer *buffer_alloc(std::size_t size, const char *name);
void buffer_free(named_buffer *buffer);

// Both make room for `size` bytes and give back what is far too much. They return the buffer to use
// from now on, or null when there is no memory: the old one is gone then. A null buffer is created,
// with the calling thread's name.
named_buffer *check_buffer(named_buffer *buffer, std::size_t size);       // keeps the contents
named_buffer *check_buffer_alloc(named_buffer *buffer, std::size_t size); // needn't keep them

// ---------------------------------------------------------------- figures

// Counts memory that is managed elsewhere among the named buffers'.
void heap_usage_add(std::ptrdiff_t bytes);

// In KiB: the size of the pools, and size and free space of the sub-heap "IMG_HEAP" (0 without
// one).
void heap_pool_total_get(std::uint32_t *total);
void heap_img_usage(std::uint32_t *size, std::uint32_t *available);

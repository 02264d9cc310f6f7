// Memory for pictures, files and other large or long-lived blocks, from two pools of configured
// size, and the figures by which the unit judges how much is left.
//
// The C library gives the memory; the pools limit and count it. The program's small change (new,
// strings, vectors) isn't counted. For every context.
#pragma once

#include <cstddef>

// As the C library's functions of these names; null when neither pool has room.
void *pool_malloc(std::size_t size);
void *pool_calloc(std::size_t count, std::size_t size);
void *pool_realloc(void *block, std::size_t size);
void pool_free(void *block);

// Bytes, over both pools.
struct pool_figures {
    std::size_t total = 0;
    std::size_t used = 0;
    std::size_t free = 0;
    std::size_t largest_free = 0; // what a single block may take
    std::size_t blocks = 0;
};
pool_figures pool_mallinfo();

// Blocks that are there stay, also in a pool that is now smaller than they are.
void pool_set_sizes(std::size_t small, std::size_t large);

/*
 * Checks how blocks are shared between the pools and what the figures say. The tests work on the
 * one set of pools in the process, so each has to free its blocks. The choice of pool also
 * remembers past allocations: the first test needs it fresh and leaves it deciding by size alone.
 */
#include "runtime/pools/pools.h"

#include <cstring>
#include <numeric>

#include <gtest/gtest.h>

namespace {

constexpr std::size_t small_size = 44'415'040;
constexpr std::size_t large_size = 117'440'512;

// Which pool gave a block shows in what the largest possible block loses.
bool from_large_pool(std::size_t size) {
    const std::size_t before = pool_mallinfo().largest_free;
    void *const block = pool_malloc(size);
    const bool large = pool_mallinfo().largest_free < before;
    pool_free(block);
    return large;
}

TEST(Pools, LargeBlocksAreSpreadByWeight) {
    std::size_t small = 0;
    std::size_t large = 0;
    // 30,000,000 bytes in all, about 8.2 million small and 21.8 million large, stay below half of
    // either weight, where spreading would stop.
    for (int i = 0; i < 300; ++i) (from_large_pool(100'000) ? large : small) += 100'000;
    EXPECT_NEAR(static_cast<double>(large) / static_cast<double>(small),
                static_cast<double>(large_size) / small_size, 0.05);
    EXPECT_FALSE(from_large_pool(10'240));
    // Brings the count of allocations past 500,000; from then on 10,240 is small and 10,241 large.
    for (int i = 0; i < 500'000; ++i) pool_free(pool_malloc(1));
    for (int i = 0; i < 10; ++i) EXPECT_TRUE(from_large_pool(10'241));
    EXPECT_FALSE(from_large_pool(10'240));
}

TEST(Pools, FiguresFollowTheBlocks) {
    const pool_figures empty = pool_mallinfo();
    EXPECT_EQ(empty.total, small_size + large_size);
    EXPECT_EQ(empty.free, empty.total);
    EXPECT_EQ(pool_malloc(large_size + 1), nullptr);
    // The product, 2^66, wraps to 0 in 64 bits and must be refused rather than allocated.
    EXPECT_EQ(pool_calloc(std::size_t{1} << 33, std::size_t{1} << 33), nullptr);

    auto *block = static_cast<unsigned char *>(pool_calloc(100, 100));
    EXPECT_EQ(std::accumulate(block, block + 10'000, 0), 0);
    std::memset(block, 7, 10'000);
    // Too large for the pool that it came from.
    block = static_cast<unsigned char *>(pool_realloc(block, small_size + 1));
    ASSERT_NE(block, nullptr);
    EXPECT_EQ(std::accumulate(block, block + 10'000, 0), 70'000);
    const pool_figures moved = pool_mallinfo();
    EXPECT_EQ(moved.blocks, 1U);
    EXPECT_EQ(moved.used, small_size + 1);
    EXPECT_EQ(moved.largest_free, large_size - small_size - 1);
    // The refused block stays valid and is still used below.
    EXPECT_EQ(pool_realloc(block, large_size + 1), nullptr);

    pool_set_sizes(10, 20);
    // The block now far exceeds its pool of 20, which counts as 0 free, so only the small pool's
    // 10 remain.
    EXPECT_EQ(pool_mallinfo().free, 10U);
    EXPECT_EQ(pool_realloc(block, 0), nullptr);
    EXPECT_EQ(pool_mallinfo().free, 30U);
    pool_set_sizes(small_size, large_size);
}

} // namespace

#include "runtime/heap/heap.h"
#include "runtime/pools/pools.h"
#include "tests/support/printed.h"

#include <cstring>
#include <random>
#include <span>
#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

std::string report(const char *name) {
    return printed([name](std::FILE *stream) { heap_report(stream, name); });
}

TEST(SubHeap, BlocksKeepTheirContentsAndMergeWhenFreed) {
    sub_heap *const heap = sub_heap_create(64 * 1024, "TEST_HEAP");
    ASSERT_NE(heap, nullptr);
    struct held {
        unsigned char *block;
        std::size_t size;
        unsigned char fill;
    };
    std::vector<held> all;
    std::minstd_rand random(1);
    for (int i = 0; i < 20'000; ++i) {
        if (random() % 2 == 0 || all.empty()) {
            const std::size_t size = random() % 3000;
            const auto fill = static_cast<unsigned char>(i);
            all.push_back({static_cast<unsigned char *>(xsub_malloc(heap, size)), size, fill});
            ASSERT_NE(all.back().block, nullptr);
            std::memset(all.back().block, fill, size);
        } else {
            std::swap(all[random() % all.size()], all.back());
            const held &each = all.back();
            ASSERT_EQ(std::count(each.block, each.block + each.size, each.fill),
                      std::ssize(std::span(each.block, each.size)));
            SUB_FREE(each.block);
            all.pop_back();
        }
    }
    for (const held &each : all) SUB_FREE(each.block);
    EXPECT_THAT(report("TEST_HEAP"),
                testing::HasSubstr("heap size 0x10000, available 0x10000\r\n"));
    EXPECT_THAT(report("TEST_HEAP"), testing::HasSubstr("free block   0,"));
    EXPECT_THAT(report("TEST_HEAP"), testing::Not(testing::HasSubstr("block 1")));
    EXPECT_EQ(pool_mallinfo().blocks, 1U) << "blocks that came from the pools are back";
}

TEST(SubHeap, PoolsHelpOut) {
    sub_heap *const heap = sub_heap_create(4096, "IMG_HEAP");
    const std::size_t before = pool_mallinfo().used;
    void *const inside = xsub_calloc(heap, 10, 100);
    EXPECT_EQ(pool_mallinfo().used, before);
    std::uint32_t size = 0;
    std::uint32_t available = 0;
    heap_img_usage(&size, &available);
    EXPECT_EQ(size, 4U);
    EXPECT_EQ(available, 2U);
    void *const outside = xsub_malloc(heap, 4000);
    EXPECT_GE(pool_mallinfo().used, before + 4000);
    SUB_FREE(outside);
    EXPECT_EQ(pool_mallinfo().used, before);
    SUB_FREE(inside);
    SUB_FREE(inside); // reported, and nothing else
    heap_img_usage(&size, &available);
    EXPECT_EQ(available, 4U);
    EXPECT_EQ(xsub_malloc(nullptr, ~std::size_t{0}), nullptr);
    EXPECT_THAT(report("no"),
                testing::HasSubstr("Heap no not found\r\nAvailable heaps:-\r\n\tTEST_HEAP\r\n"));
}

TEST(NamedBuffer, GrowsAndShrinksWithItsUse) {
    const std::size_t before = pool_mallinfo().used;
    EXPECT_EQ(buffer_alloc(std::size_t{1} << 40, "huge"), nullptr);
    named_buffer *buffer = buffer_alloc(1000, "a name of more than 15 characters");
    EXPECT_STREQ(buffer->name, "a name of more ");
    EXPECT_EQ(buffer->capacity, 1128U);
    std::memcpy(buffer->data, "contents", 9);
    const struct {
        std::size_t wanted;
        std::size_t capacity;
    } steps[] = {
        {1128, 1128}, {100'000, 112'500}, {60'000, 112'500}, {10'000, 24'576}, {1, 24'576}};
    for (const auto &step : steps) {
        buffer = check_buffer(buffer, step.wanted);
        EXPECT_EQ(buffer->capacity, step.capacity);
        EXPECT_STREQ(reinterpret_cast<char *>(buffer->data), "contents");
    }
    buffer = check_buffer_alloc(buffer, 100'000);
    EXPECT_EQ(buffer->capacity, 112'500U);
    EXPECT_STREQ(buffer->name, "a name of more ");
    EXPECT_EQ(check_buffer_alloc(buffer, std::size_t{1} << 40), nullptr);
    EXPECT_EQ(pool_mallinfo().used, before);
    buffer = check_buffer(nullptr, 10'000);
    EXPECT_EQ(buffer->capacity, 11'252U);
    EXPECT_STREQ(buffer->name, "unknown");
    buffer_free(buffer);
}

} // namespace

#include "sysvars/xqueue/xqueue.h"

#include "platform/kernel/kernel.h"

#include <string_view>

#include <gtest/gtest.h>

namespace {

// With either lock.
class Xqueue : public testing::TestWithParam<bool> {
  protected:
    ~Xqueue() override { xqueue_delete(queue); }
    int write(std::string_view text) { return xqueue_write(queue, text.data(), text.size()); }
    std::string read(std::size_t size) {
        std::string text(size, 0);
        return xqueue_read(queue, text.data(), size) == 0 ? text : "nothing";
    }
    xqueue *queue = xqueue_create(4, GetParam());
};

TEST_P(Xqueue, RecordsTakeWholeWordsAndGoOverTheEnd) {
    for (int round = 0; round < 5; ++round) {
        EXPECT_EQ(write("hello"), 0);
        EXPECT_EQ(xqueue_count(queue), 2U);
        EXPECT_EQ(write("eightbytes"), -1);
        EXPECT_EQ(write("exactly8"), 0);
        EXPECT_EQ(write("x"), -1);
        EXPECT_EQ(read(5), "hello");
        EXPECT_EQ(read(9), "nothing");
        EXPECT_EQ(read(8), "exactly8");
        EXPECT_EQ(write("abc"), 0); // the next round begins one word later
        EXPECT_EQ(read(3), "abc");
    }
}

TEST_P(Xqueue, PeeksAndSkips) {
    std::uint32_t *word = nullptr;
    EXPECT_EQ(xqueue_peek(queue, 0, &word), -1);
    const std::uint32_t numbers[] = {1, 2, 3};
    xqueue_write(queue, numbers, sizeof numbers);
    ASSERT_EQ(xqueue_peek(queue, 5, &word), 0);
    EXPECT_EQ(*word, 3U);
    EXPECT_EQ(xqueue_peek(queue, 12, &word), -1);
    EXPECT_EQ(xqueue_skip(queue, 16), -1);
    EXPECT_EQ(xqueue_skip(queue, 11), 0);
    EXPECT_EQ(xqueue_count(queue), 1U);
}

INSTANTIATE_TEST_SUITE_P(Locks, Xqueue, testing::Bool());

} // namespace

/*
 * Runs the picture pool through its public calls, on one pool of 20 segments that the whole suite
 * shares. A test therefore has to give back what it took, and the count of used segments is
 * compared with 0 after each. The sizes lie around the segment size, so that rounding and holes
 * show in that count.
 */
#include "pictures/dispbuff/dispbuff.h"

#include <vector>

#include <gtest/gtest.h>

namespace {

constexpr int segments = 20;

int in_use() {
    int count = 0;
    dispbuff_get_stats(nullptr, &count, nullptr);
    return count;
}

class Dispbuff : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        // 1 << 20 segments are about 54 GB. The refused call must leave no pool behind, yet not
        // stand in the way of the real one.
        EXPECT_EQ(dispbuff_init(1 << 20), -1) << "more than there is memory";
        EXPECT_EQ(dispbuff_allocate_size(1), nullptr);
        ASSERT_EQ(dispbuff_init(segments), 0);
    }
    void TearDown() override { EXPECT_EQ(in_use(), 0); }
};

TEST_F(Dispbuff, TakesWholeSegmentsUpToTheLast) {
    const struct {
        std::size_t size;
        int segments;
    } cases[] = {{0, 0}, {1, 1}, {51840, 1}, {51841, 2}, {18 * 51840, 18}};
    for (const auto &[size, expected] : cases) {
        DISP_BUFF *const buffer = dispbuff_allocate_size(size);
        ASSERT_NE(buffer, nullptr) << size;
        EXPECT_EQ(buffer->segments, expected);
        EXPECT_EQ(buffer->img_buff != nullptr, size > 0);
        EXPECT_EQ(in_use(), expected);
        dispbuff_free(buffer, false);
    }
    // A hole in the middle is passed over by what doesn't fit, and filled by what does.
    std::vector<DISP_BUFF *> all;
    // Four times 5 segments fill all 20, so the hole is the only room left: 6 can't fit, 5 fit
    // exactly.
    for (int n = 0; n < 4; ++n) all.push_back(dispbuff_allocate_size(5 * 51840));
    std::byte *const hole = all[1]->img_buff;
    dispbuff_free(all[1], false);
    EXPECT_EQ(dispbuff_allocate_size(6 * 51840), nullptr);
    all[1] = dispbuff_allocate_size(5 * 51840);
    EXPECT_EQ(all[1]->img_buff, hole);
    for (DISP_BUFF *each : all) dispbuff_free(each, false);
}

TEST_F(Dispbuff, CopiesShareThePictureAndItsReleaseRunsOnceAfterTheLast) {
    // Static because the callback is a plain function pointer, which a lambda with captures can't
    // become.
    static int released;
    released = 0;
    for (const std::size_t size : {std::size_t{0}, std::size_t{100'000}}) {
        DISP_BUFF *const first = dispbuff_allocate_size(size);
        first->camera = 3;
        DISP_BUFF *const second = dispbuff_dup(first);
        dispbuff_on_release(first, [](DISP_BUFF *buffer) {
            EXPECT_EQ(buffer->camera, 3);
            ++released;
        });
        // Copied from the second record after the callback was set through the first: the callback
        // belongs to the picture, not to a record.
        DISP_BUFF *const third = dispbuff_dup(second);
        EXPECT_EQ(third->img_buff, first->img_buff);
        dispbuff_free(first, false);
        dispbuff_free(third, false);
        EXPECT_EQ(released, 0);
        EXPECT_EQ(in_use(), second->segments);
        dispbuff_free(second, false);
        EXPECT_EQ(std::exchange(released, 0), 1);
    }
}

TEST_F(Dispbuff, StaysWhileAQueueHoldsItAndSurvivesAFreeTooMany) {
    DISP_BUFF *const buffer = dispbuff_allocate_size(1);
    // Goes 2, 1, 0; the free without a queue comes at 1 and must not end the buffer.
    buffer->queued_count = 2;
    dispbuff_free(buffer, true);
    dispbuff_free(buffer, false);
    EXPECT_EQ(in_use(), 1);
    dispbuff_free(buffer, true);
    EXPECT_EQ(in_use(), 0);
    dispbuff_free(buffer, false);
    dispbuff_free(buffer, true);
    EXPECT_EQ(dispbuff_dup(buffer), nullptr);
    // Size 0 uses up records but no segments, so the loop ends when the records do.
    std::vector<DISP_BUFF *> all;
    while (DISP_BUFF *const each = dispbuff_allocate_size(0)) all.push_back(each);
    EXPECT_EQ(all.size(), segments) << "no record is in the free list twice";
    for (DISP_BUFF *each : all) dispbuff_free(each, false);
}

} // namespace

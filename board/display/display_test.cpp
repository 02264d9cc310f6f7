#include "board/display/display.h"

#include <vector>

#include <gtest/gtest.h>

TEST(Display, BlocksAreAveragedUpToTheRegionsEdges) {
    // Two bytes a pixel; only the first of each belongs to the region, and the last pixel doesn't.
    std::vector<std::uint8_t> picture = {10, 1, 20, 2, 30, 3, 99, 4, //
                                         30, 5, 40, 6, 51, 7, 99, 8, //
                                         7,  9, 8,  1, 9,  2, 99, 3};
    disp_block_average(picture.data(), 2, 2, 2, 8, 3, 3);
    EXPECT_EQ(picture, (std::vector<std::uint8_t>{25, 1, 25, 2, 40, 3, 99, 4, //
                                                  25, 5, 25, 6, 40, 7, 99, 8, //
                                                  7,  9, 7,  1, 9,  2, 99, 3}));
}

TEST(Display, ABufferCanWaitForBothFields) {
    display_segment segment;
    display_links first, second;
    disp_queue_append(segment, first, 0);
    disp_queue_append(segment, second, 0);
    disp_queue_append(segment, second, 1);
    EXPECT_EQ(segment.fields[0].head, &first);
    EXPECT_EQ(first.next[0], &second);
    EXPECT_EQ(segment.fields[1].head, &second);
    EXPECT_EQ(second.next[0], nullptr);
    EXPECT_EQ(second.queued_count, 2);
}

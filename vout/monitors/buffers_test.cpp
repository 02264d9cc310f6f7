#include "vout/monitors/monitors.h"

#include <vector>

#include <gtest/gtest.h>

TEST(PictureBuffers, GoBackWithTheLastHolder) {
    const auto at_once = [](void *) { return true; };
    std::vector<pic_buffer *> taken;
    while (pic_buffer *const buffer = get_pic_buffer(1000, at_once, nullptr))
        taken.push_back(buffer);
    ASSERT_EQ(taken.size(), 64U);
    retain_pic_buffer(taken.back());
    release_pic_buffer(taken.back());
    EXPECT_EQ(get_pic_buffer(1000, at_once, nullptr), nullptr);
    release_pic_buffer(taken.back());
    EXPECT_EQ(get_pic_buffer(1000, at_once, nullptr), taken.back());
    for (pic_buffer *const each : taken) release_pic_buffer(each);
}

// The cameras' pictures lie in the same memory.
TEST(PictureBuffers, LargePicturesNeverTakeAllMemory) {
    constexpr std::size_t huge = 16 << 20;
    const auto at_once = [](void *) { return true; };
    std::vector<pic_buffer *> taken;
    while (pic_buffer *const buffer = get_pic_buffer(huge, at_once, nullptr)) {
        ASSERT_GE(buffer->size, huge);
        taken.push_back(buffer);
    }
    EXPECT_GE(taken.size(), 2U);
    EXPECT_LE(taken.size(), 4U);
    for (pic_buffer *const each : taken) release_pic_buffer(each);
    pic_buffer *const again = get_pic_buffer(huge, at_once, nullptr);
    ASSERT_NE(again, nullptr);
    release_pic_buffer(again);
}

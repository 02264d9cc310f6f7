/*
 * Runs a queue of four places through its limits, with pictures that carry a running number as
 * their camera, so that reading them back tells the order. The fixture makes a queue for each test
 * and deletes it afterwards; its reads also store the flags, which a test can check next.
 */
#include "pictures/buffqueue/buffqueue.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

namespace {

// Tests number from 1, because read_camera returns 0 when it gets no picture. Used as an argument,
// the returned reference lives until that call has ended.
img_ref picture(int camera) {
    img_struct *const img = imgrequest_alloc_image_structure();
    img_header(img)->camera = camera;
    img_make_room(img, "", 100);
    return img_ref(img);
}

class BufferQueue : public testing::Test {
  protected:
    BufferQueue() : queue_(buffqueue_create(4)) {}
    ~BufferQueue() override { buffqueue_delete(queue_); }

    int read_camera() {
        img_ref img;
        return buffqueue_read(queue_, &img, &flags_) > 0 ? img->picture->camera : 0;
    }

    int queue_;
    std::uint32_t flags_ = 0;
};

TEST_F(BufferQueue, KeepsRoomForPicturesToCome) {
    EXPECT_EQ(buffqueue_reserve_space(queue_, 3), 3);
    EXPECT_EQ(buffqueue_space_available(queue_), 1);
    for (int i = 1; i <= 2; ++i) EXPECT_GT(buffqueue_write_reserved(queue_, picture(i).get()), 0);
    // Two of the three reserved places were used and the third goes back, so 4 - 2 = 2 are free.
    EXPECT_EQ(buffqueue_free_reserved_space(queue_, 1), 0);
    EXPECT_EQ(buffqueue_space_available(queue_), 2);
    EXPECT_EQ(read_camera(), 1);
    EXPECT_EQ(read_camera(), 2);
    EXPECT_EQ(read_camera(), 0);
}

TEST_F(BufferQueue, LosesAWholeRunAndSaysSo) {
    for (int i = 1; i <= 4; ++i) EXPECT_GT(buffqueue_write(queue_, picture(i).get()), 0);
    EXPECT_EQ(buffqueue_write(queue_, picture(5).get()), BUFFQUEUE_FULL);
    img_ref img;
    EXPECT_GT(buffqueue_read(queue_, &img, &flags_), 0);
    // The first read after the refused fifth picture tells the loss; the one after that has flags
    // 0 again.
    EXPECT_EQ(flags_, BUFFQUEUE_LOST);
    EXPECT_GT(buffqueue_write(queue_, picture(6).get()), 0);
    EXPECT_EQ(read_camera(), 2);
    EXPECT_EQ(flags_, 0U);
}

TEST_F(BufferQueue, GivesAPictureOutOfTheMiddle) {
    for (int i = 1; i <= 4; ++i) buffqueue_write(queue_, picture(i).get());
    std::array<const img_struct *, 10> entries;
    ASSERT_EQ(buffqueue_get_entries(queue_, entries), 4);
    img_ref img;
    EXPECT_GT(buffqueue_take(queue_, entries[2], &img, nullptr), 0);
    EXPECT_EQ(img->picture->camera, 3);
    EXPECT_EQ(buffqueue_take(queue_, entries[2], &img, nullptr), BUFFQUEUE_EMPTY);
    for (const int left : {1, 2, 4, 0}) EXPECT_EQ(read_camera(), left);
}

TEST_F(BufferQueue, HoldsItsPicturesUntilItGoes) {
    img_struct *const img = imgrequest_alloc_image_structure();
    const int queue = buffqueue_create(1);
    EXPECT_GT(buffqueue_write(queue, img), 0);
    EXPECT_EQ(imgrequest_release_image_structure(img), 0);
    EXPECT_EQ(buffqueue_delete(queue), 0);
    EXPECT_EQ(imgrequest_release_image_structure(img), 0) << "gone with the queue";
    EXPECT_EQ(buffqueue_write(queue, img), BUFFQUEUE_INVALID);
}

TEST_F(BufferQueue, EndsAtAThousandAndTwentyFour) {
    std::vector<int> queues;
    // The fixture's queue is one of the 1024, so 1023 more use them up.
    for (int i = 1; i < 1024; ++i) queues.push_back(buffqueue_create(1));
    EXPECT_EQ(buffqueue_create(1), BUFFQUEUE_NONE_LEFT);
    for (const int queue : queues) EXPECT_EQ(buffqueue_delete(queue), 0);
}

} // namespace

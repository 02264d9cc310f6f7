/*
 * Checks images from both sides, as producers fill them and consumers read them: the layout of the
 * block, the count of holders, failed pictures and use by several threads at once. The helper
 * fills an image and hands over its one reference, which most tests wrap in an img_ref so that it
 * is released at the end.
 */
#include "pictures/images/images.h"

#include "platform/kernel/kernel.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <thread>
#include <vector>

namespace {

img_struct *make(std::string_view comment, std::string_view data, std::string_view masks = {}) {
    img_struct *const img = imgrequest_alloc_image_structure();
    // Set before img_make_room, so that the tests notice when the header isn't carried into the
    // block.
    img_header(img)->camera = 3;
    const std::span mask_bytes(reinterpret_cast<const std::uint8_t *>(masks.data()), masks.size());
    std::ranges::copy(data, img_make_room(img, comment, data.size(), mask_bytes).begin());
    return img;
}

std::string text(std::span<const std::uint8_t> bytes) {
    return {bytes.begin(), bytes.end()};
}

TEST(Image, IsOnePieceAsFilesHaveIt) {
    const img_ref img(make("Name: Gate", "12345", "P4"));
    EXPECT_EQ(img->picture->camera, 3) << "what was set before there was room";
    EXPECT_EQ(img->picture->size, 5);
    EXPECT_EQ(text(img->comment), "Name: Gate");
    EXPECT_EQ(text(img->data), "12345");
    EXPECT_EQ(text(img->masks), "P4");

    const pic_struct header = pic_header_load(img->stored.first<pic_header_size>());
    const auto parts = pic_find_parts(header, img->stored.subspan(pic_header_size));
    ASSERT_TRUE(parts);
    EXPECT_EQ(parts->data.data(), img->data.data());
    EXPECT_EQ(text(parts->masks), "P4");

    const img_ref copy(img_copy(img.get()));
    EXPECT_TRUE(std::ranges::equal(copy->stored, img->stored));
    EXPECT_NE(copy->stored.data(), img->stored.data());

    pic_struct sent = pic_header_load(img_network_header(img.get()));
    pic_header_ntoh(&sent);
    EXPECT_EQ(sent.size, 5);
}

TEST(Image, GoesWithItsLastHolderAndNoticesASecondRelease) {
    const img_struct *const img = make("", "1");
    img_retain(img);
    EXPECT_EQ(imgrequest_release_image_structure(img), 0);
    EXPECT_EQ(text(img->data), "1");
    EXPECT_EQ(imgrequest_release_image_structure(img), 1);
    // The pool hands out the record that has been free longest and keeps about 64 in line, so 32
    // new images don't reach this one, and the extra release still finds its count at 0.
    std::vector<img_ref> others;
    for (int i = 0; i < 32; ++i) others.emplace_back(make("", "2"));
    EXPECT_EQ(imgrequest_release_image_structure(img), 0);
    for (const auto &other : others) EXPECT_EQ(text(other->data), "2");
}

TEST(Image, TellsWhyThereIsNoPicture) {
    img_struct *const img = make("comment", "data");
    // The picture was complete already, so its block has to go while the camera number stays.
    img_fail(img, IMG_CAMERA_FAIL, 5);
    const img_ref held(img);
    EXPECT_EQ(held->picture->size, -1);
    EXPECT_EQ(held->picture->flags & IMG_FAIL_REASON, 5U);
    EXPECT_EQ(held->picture->camera, 3);
    EXPECT_TRUE(held->stored.empty());
}

TEST(Image, IsHeldByManyThreads) {
    const img_ref img(make("", "shared"));
    std::vector<std::thread> users;
    for (int i = 0; i < 4; ++i)
        users.emplace_back([img] {
            const kernel::outside_kernel outside;
            for (int turn = 0; turn < 2000; ++turn) {
                const img_ref mine = img;
                // 3 in network order, read on a little-endian machine, is 3 << 24. The threads
                // compete for the first call, which builds the header, and each turn counts one
                // holder up and down again.
                EXPECT_EQ(pic_header_load(img_network_header(mine.get())).camera, 3 << 24);
            }
        });
    for (auto &user : users) user.join();
    EXPECT_EQ(text(img->data), "shared");
}

} // namespace

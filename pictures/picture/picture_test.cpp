/*
 * Checks three readers of picture data with inputs built in memory. A header of bytes that count
 * up goes to network order and back, so a field's value tells where it lies. The search for the
 * data and masks behind a header, and the parser of a mask block, must refuse input that is cut
 * short or contradicts itself.
 */
#include "pictures/picture/picture.h"

#include "runtime/bytes/bytes.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

using block = std::vector<std::uint8_t>;

TEST(Picture, HeaderCrossesTheNetworkUnchanged) {
    std::array<std::uint8_t, pic_header_size> stored;
    for (std::size_t i = 0; i < stored.size(); ++i) stored[i] = static_cast<std::uint8_t>(i);
    pic_struct picture = pic_header_load(stored);
    // Byte i holds i, so 0x0B0A0908 means four bytes from offset 8, the lowest first.
    EXPECT_EQ(picture.camera, 0x0B0A0908);
    EXPECT_EQ(picture.width, 0x7B7A);

    pic_header_hton(&picture);
    std::array<std::uint8_t, pic_header_size> sent;
    pic_header_store(sent, picture);
    // Numbers change their byte order, so the big-endian reading of what is sent must equal the
    // little-endian reading of what was stored.
    for (const std::size_t word : {0, 4, 8, 12, 16, 20, 24, 28, 32, 36, 40, 44, 48, 160, 164})
        EXPECT_EQ(bytes::load_be32(&sent[word]), bytes::load_le32(&stored[word])) << word;
    for (const std::size_t word : {118, 120, 122, 124, 126, 128})
        EXPECT_EQ(bytes::load_be16(&sent[word]), bytes::load_le16(&stored[word])) << word;
    EXPECT_TRUE(std::equal(&sent[52], &sent[118], &stored[52])) << "texts stay";
    EXPECT_TRUE(std::equal(&sent[130], &sent[160], &stored[130]));

    pic_header_ntoh(&picture);
    pic_header_store(sent, picture);
    EXPECT_EQ(sent, stored);
}

TEST(Picture, FindsItsPartsWithinWhatThereIs) {
    pic_struct picture{.comment_length = 13, .size = 1001, .flags = PIC_HAS_MASKS};
    // The 1001 bytes of data are padded to 1004, a multiple of 4, and 20 bytes remain for the
    // masks.
    const block behind(13 + 1004 + 20);
    const auto parts = pic_find_parts(picture, behind);
    ASSERT_TRUE(parts);
    EXPECT_EQ(parts->data.data(), &behind[13]);
    EXPECT_EQ(parts->masks.data(), &behind[13 + 1004]);

    // Comment and data need 13 + 1001 = 1014 bytes, so 1013 is one too few.
    EXPECT_FALSE(pic_find_parts(picture, std::span(behind).first(1013)));
    picture.comment_length = -1;
    EXPECT_FALSE(pic_find_parts(picture, behind));
}

block mask_block(std::initializer_list<std::string_view> masks) {
    block made(8 + 4 * masks.size());
    bytes::store_le32(&made[4], static_cast<std::uint32_t>(masks.size()));
    std::size_t at = 8;
    for (const auto mask : masks) {
        bytes::store_le32(&made[at], static_cast<std::uint32_t>(mask.size()));
        at += 4;
        made.insert(made.end(), mask.begin(), mask.end());
    }
    // The total is known only after the texts have been appended.
    bytes::store_le32(&made[0], static_cast<std::uint32_t>(made.size()));
    return made;
}

TEST(Masks, AreReadOnlyWhenTheWholeBlockIsSound) {
    pic_masks masks;
    const block good = mask_block({"P4 1", "P4 22"});
    ASSERT_EQ(pic_parse_mask_block(good, &masks), 2);
    EXPECT_EQ(masks.total, good.size());
    EXPECT_EQ(masks.masks[1].size(), 5U);

    for (std::size_t cut = 0; cut < good.size(); ++cut)
        EXPECT_EQ(pic_parse_mask_block(std::span(good).first(cut), &masks), 0) << cut;
    EXPECT_EQ(pic_parse_mask_block(mask_block({"P4", "P1"}), &masks), 0);
    block long_mask = good;
    // Offset 8 holds the first mask's length.
    bytes::store_le32(&long_mask[8], 0xFFFFFFFF);
    EXPECT_EQ(pic_parse_mask_block(long_mask, &masks), 0);

    pic_struct picture{.flags = PIC_HAS_MASKS | PIC_FROM_FILE};
    // The failed attempt clears the masks' flag alone, so even the good block yields 0 afterwards.
    EXPECT_EQ(pic_get_pbm_masks(&picture, long_mask, &masks), 0);
    EXPECT_EQ(picture.flags, PIC_FROM_FILE) << "later readers don't try again";
    EXPECT_EQ(pic_get_pbm_masks(&picture, good, &masks), 0);
}

} // namespace

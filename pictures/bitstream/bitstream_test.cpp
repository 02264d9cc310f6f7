/*
 * Checks the H.264 and MPEG-4 functions against short byte strings and a few whole headers. Tables
 * name their cases, so that a failure tells which one it was. Cut or shifted copies of the same
 * data then try the limits: input too short, output too small, a header too far in.
 */
#include "pictures/bitstream/bitstream.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

using bytes = std::vector<std::uint8_t>;

TEST(H264, TellsKeyPicturesFromOthers) {
    const struct {
        const char *what;
        bytes frame;
        int type;
    } cases[] = {
        {"parameter set", {0, 0, 0, 1, 0x67, 0x42, 0}, H264_KEY_PICTURE},
        {"IDR slice", {0, 0, 0, 1, 0x65, 0x88, 0}, H264_KEY_PICTURE},
        {"I slice", {0, 0, 0, 1, 0x41, 0xB0, 0}, H264_KEY_PICTURE},   // 1 011
        {"P slice", {0, 0, 0, 1, 0x41, 0xC0, 0}, H264_OTHER_PICTURE}, // 1 1
        {"delimiter of I pictures", {0, 0, 0, 1, 9, 0x10, 0}, H264_KEY_PICTURE},
        {"delimiter of P pictures", {0, 0, 0, 1, 9, 0x30, 0}, H264_OTHER_PICTURE},
        {"message, then IDR", {0, 0, 0, 1, 6, 5, 0, 0, 0, 1, 0x65, 0x88}, H264_KEY_PICTURE},
        {"short start code", {0, 0, 1, 0x65, 0x88, 0, 0}, H264_NO_PICTURE},
        {"nothing behind the start code", {0, 0, 0, 1, 0x65}, H264_NO_PICTURE},
        {"nothing", {}, H264_NO_PICTURE},
    };
    for (const auto &each : cases)
        EXPECT_EQ(h264_get_frame_type(each.frame), each.type) << each.what;

    EXPECT_TRUE(h264_find_sps(bytes{0, 0, 0, 1, 9, 0x10, 0, 0, 0, 1, 0x67, 0x42}).empty())
        << "the first start code decides";
    EXPECT_TRUE(h264_is_end_of_seq(bytes{0, 0, 0, 1, 10}));
}

// In the cropped case 120 columns and 68 rows of 16 make 1920 by 1088, and a crop of 4 units of 2
// lines leaves 1080.
TEST(H264, ReadsThePictureSize) {
    const struct {
        const char *what;
        bytes sps;
        int width, height;
    } cases[] = {
        // As libx264 writes them.
        {"baseline", {0x67, 0x42, 0xC0, 0x1E, 0xDA, 0x02, 0x80, 0xF6, 0x84, 0x00}, 640, 480},
        {"fields", {0x67, 0x4D, 0x40, 0x1E, 0xEC, 0xA0, 0x5A, 0x12, 0x68, 0x40}, 720, 576},
        {"cropped",
         {0x67, 0x64, 0x00, 0x28, 0xAC, 0xD9, 0x40, 0x78, 0x02, 0x27, 0xE5, 0x84, 0x00},
         1920,
         1080},
        {"4:2:2",
         {0x67, 0x7A, 0x00, 0x15, 0xBC, 0xD9, 0x41, 0x70, 0x9F, 0x88, 0x8F, 0x84},
         354,
         290},
    };
    for (const auto &each : cases) {
        const auto size = h264_parse_sps_size(each.sps);
        ASSERT_TRUE(size) << each.what;
        EXPECT_EQ(size->width, each.width) << each.what;
        EXPECT_EQ(size->height, each.height) << each.what;
        // Fewer than 5 bytes are refused by their number; with 5 or 6 the reader runs out before
        // the size is complete.
        for (std::size_t cut = 0; cut < 7; ++cut)
            EXPECT_FALSE(h264_parse_sps_size(std::span(each.sps).first(cut))) << each.what << cut;
    }
}

TEST(Mpeg4, TellsKeyPicturesFromOthers) {
    EXPECT_EQ(mp4_get_frame_type(bytes{0, 0, 1, 0xB0, 3, 0}), MP4_SEQUENCE);
    EXPECT_EQ(mp4_get_frame_type(bytes{0, 0, 1, 0xB6, 0x10, 0}), MP4_I_VOP);
    EXPECT_EQ(mp4_get_frame_type(bytes{0, 0, 1, 0xB6, 0x50, 0}), MP4_OTHER_VOP);
    // One byte short: the search wants two bytes behind the start code.
    EXPECT_EQ(mp4_get_frame_type(bytes{0, 0, 1, 0xB6, 0x10}), MP4_NO_FRAME);
    EXPECT_TRUE(mp4_is_key_frame(bytes{0, 0, 1, 0xB3, 0, 0, 0, 1, 0xB6, 0x10, 0}));
}

TEST(Mpeg4, WritesAndReadsTheHeaderOfAStream) {
    bytes header(64);
    header.resize(static_cast<std::size_t>(mp4_write_vos_vol_header(header, 640, 480)));
    const bytes expected = {0, 0, 1, 0xB0, 3, 0,    0,    1,    0xB5, 0x0B, 0,    0,    1,    1,
                            0, 0, 1, 0x20, 0, 0x84, 0x40, 0xFA, 0x28, 0xA0, 0x21, 0xE0, 0xA3, 0x1F};
    EXPECT_EQ(header, expected);
    // The header takes 28 bytes, so 27 are one too few.
    EXPECT_EQ(mp4_write_vos_vol_header(std::span(header).first(27), 640, 480), 0);

    const auto size = mp4_parse_vol_size(expected);
    ASSERT_TRUE(size);
    EXPECT_EQ(size->width, 640);
    EXPECT_EQ(size->height, 480);

    // The layer's start code now lies in bytes 198 to 201, the last of the 202 that are searched;
    // one more zero in front pushes it out.
    bytes late(198);
    late.insert(late.end(), expected.begin() + 14, expected.end());
    EXPECT_TRUE(mp4_parse_vol_size(late));
    late.insert(late.begin(), 0);
    EXPECT_FALSE(mp4_parse_vol_size(late)) << "too far from the beginning";
}

} // namespace

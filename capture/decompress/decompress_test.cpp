#include "capture/decompress/internal.h"

#include "platform/chip/chip.h"
#include "tests/support/coprocessor.h"

#include <array>
#include <cstring>

#include <gtest/gtest.h>

namespace {

constexpr int width = 176;
constexpr int height = 144;
constexpr std::size_t room = 50'000;

owned_image gray_picture(int wide, int high, int level) {
    owned_image made(image_create(wide, high, 0, image_format::ycc420));
    std::memset(made->planes[0], level, wide * high);
    for (int plane : {1, 2}) std::memset(made->planes[plane], 128, wide * high / 4);
    return made;
}

int level_of(const image_descriptor &picture) {
    return static_cast<const std::uint8_t *>(picture.planes[0])[picture.stride * 20 + 20];
}

// A coded picture in shared memory.
struct coded {
    coded() : data(static_cast<std::byte *>(chip::arena_allocate(room))) {}
    ~coded() { chip::arena_free(data); }
    coded(const coded &) = delete;
    coded &operator=(const coded &) = delete;
    std::byte *data;
    int length = 0;
    bool key = false;
};

class Decompress : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        decomp_request request;
        EXPECT_EQ(jpeg_decompress_image(&request), -2) << "the task doesn't run yet";
        ASSERT_EQ(start_coprocessor(), 0);
        EXPECT_EQ(encode_decoded_picture({}, 50), -3);
        ASSERT_EQ(decomp_start(7), 0);
        ASSERT_EQ(decomp_start(7), 0);
        context = visualContextCreate();
    }

    // Pictures whose level tells their number: 50, 60, 70...
    static void encode(codec kind, std::span<coded> pictures) {
        cw_encoder *const encoder = cw_encoder_open(kind, width, height, context, 4);
        for (std::size_t n = 0; n < pictures.size(); ++n) {
            const owned_image source = gray_picture(width, height, 50 + 10 * static_cast<int>(n));
            cw_frame frame = {.quality = 5, .second_quality = 5};
            coded &each = pictures[n];
            each.length = cw_encode_frame(encoder, *source, each.data, room, frame);
            each.key = frame.key;
            ASSERT_GT(each.length, 0);
        }
        cw_encoder_close(encoder);
    }

    // Queues the request and waits for its completion.
    int decode(const coded &picture, int format, int stream = 3) {
        request_ = {.data = picture.data,
                    .format = format,
                    .length = picture.length,
                    .pixels = width,
                    .lines = height,
                    .q_factor = 5,
                    .output = *output_,
                    .stream = stream,
                    .completed = [](decomp_request *done) { ++*static_cast<int *>(done->context); },
                    .context = &completed_};
        completed_ = 0;
        EXPECT_EQ(jpeg_decompress_image(&request_), 0);
        kernel::settle();
        EXPECT_EQ(completed_, 1);
        return request_.result;
    }
    int level() const { return level_of(*output_); }

    static visual_context context;
    owned_image output_ = gray_picture(2 * width, height / 2, 0);
    decomp_request request_;
    int completed_ = 0;
};
visual_context Decompress::context;

TEST_F(Decompress, PicturesFillTheOutputInItsSize) {
    std::array<coded, 1> picture;
    encode(codec::jpeg, picture);
    EXPECT_EQ(decode(picture[0], DECOMP_JPEG_420), 0);
    EXPECT_NEAR(level(), 50, 1);

    const owned_image raw(image_create(width, height, 0, image_format::ycc422i));
    ASSERT_EQ(image_scale(context, *gray_picture(width, height, 90), *raw), 0);
    std::memcpy(picture[0].data, raw->planes[0], room);
    picture[0].length = 2 * width * height;
    EXPECT_EQ(decode(picture[0], DECOMP_RAW_422I), 0);
    EXPECT_NEAR(level(), 90, 1);

    picture[0].length = 100;
    EXPECT_EQ(decode(picture[0], DECOMP_RAW_422I), -1);
    EXPECT_EQ(decode(picture[0], DECOMP_JPEG_420), -1);
    EXPECT_EQ(decode(picture[0], 9), -1);
}

struct stream_formats {
    codec kind;
    int key, predicted;
};
constexpr std::array streams = {
    stream_formats{codec::h264, DECOMP_H264_I, DECOMP_H264_P},
    stream_formats{codec::mpeg4, DECOMP_MP4_GOV_I, DECOMP_MP4_GOV_P},
};

// 'x' an error, '.' decoded, by the pictures' numbers; a damaged one loses those that build on it.
TEST_F(Decompress, AStreamGoesOnAtTheNextKeyPicture) {
    for (const auto &[kind, key, predicted] : streams) {
        std::array<coded, 12> pictures;
        encode(kind, pictures);
        std::string results;
        for (std::size_t n = 1; n < pictures.size(); ++n) { // the first one is missing
            if (n == 5) std::memset(pictures[n].data, 0xff, room);
            const int result = decode(pictures[n], pictures[n].key ? key : predicted);
            results += result == 0 ? '.' : 'x';
            if (result != 0) continue;
            EXPECT_NEAR(level(), 50 + 10 * static_cast<int>(n), 2);
        }
        EXPECT_EQ(results, "xxx.xxx....");
    }
}

TEST_F(Decompress, AStreamMayChangeItsCodecAndStreamsDontMix) {
    std::array<coded, 2> h264, mpeg4;
    encode(codec::h264, h264);
    encode(codec::mpeg4, mpeg4);
    EXPECT_EQ(decode(h264[0], DECOMP_H264_I), 0);
    EXPECT_EQ(decode(mpeg4[0], DECOMP_MP4_GOV_I, 4), 0);
    EXPECT_EQ(decode(h264[1], DECOMP_H264_P), 0);
    EXPECT_EQ(decode(mpeg4[0], DECOMP_MP4_GOV_I), 0);
    EXPECT_EQ(decode(mpeg4[1], DECOMP_MP4_GOV_P), 0);
    EXPECT_EQ(decode(h264[1], DECOMP_H264_P), -1) << "that session is closed";
    EXPECT_EQ(decode(mpeg4[1], DECOMP_MP4_GOV_P, 4), 0);
    EXPECT_EQ(decode(mpeg4[0], DECOMP_MP4_GOV_I, decomp_streams), -1);
}

TEST_F(Decompress, HeadersAloneOpenAStream) {
    std::array<coded, 2> pictures;
    encode(codec::mpeg4, pictures);
    const auto bytes = std::span(reinterpret_cast<std::uint8_t *>(pictures[0].data),
                                 static_cast<std::size_t>(pictures[0].length));
    const sequence_start start = find_sequence_start(codec::mpeg4, bytes);
    ASSERT_GT(start.headers.size(), 20U);
    EXPECT_TRUE(start.has_picture);
    const int whole = pictures[0].length;
    pictures[0].length = static_cast<int>(start.headers.size());
    EXPECT_EQ(decode(pictures[0], DECOMP_MP4_RAW_I, 5), -2);
    EXPECT_EQ(decode(pictures[1], DECOMP_MP4_RAW_P, 5), -1);
    pictures[0].length = whole;
    EXPECT_EQ(decode(pictures[0], DECOMP_MP4_RAW_I, 5), 0);
}

TEST_F(Decompress, TheLastPictureBecomesAFile) {
    std::array<coded, 1> picture;
    encode(codec::jpeg, picture);
    ASSERT_EQ(decode(picture[0], DECOMP_JPEG_420), 0);
    const std::span file(reinterpret_cast<std::uint8_t *>(picture[0].data), room);
    EXPECT_EQ(encode_decoded_picture(file.first(100), 50), -1);
    EXPECT_EQ(encode_decoded_picture(file.first(700), 50), -2);
    picture[0].length = encode_decoded_picture(file, 50);
    ASSERT_GT(picture[0].length, 700);
    EXPECT_EQ(file[0], 0xff);
    EXPECT_EQ(decode(picture[0], DECOMP_JPEG_420), 0);
    EXPECT_NEAR(level(), 50, 1);
}

TEST_F(Decompress, AFullQueueRefuses) {
    static kernel::semaphore go_on;
    std::array<decomp_request, 258> requests;
    for (decomp_request &each : requests) each.format = -1;
    requests[0].completed = [](decomp_request *) { go_on.wait(); };
    EXPECT_EQ(jpeg_decompress_image(&requests[0]), 0);
    kernel::settle();
    for (std::size_t n = 1; n < 257; ++n) EXPECT_EQ(jpeg_decompress_image(&requests[n]), 0);
    EXPECT_EQ(jpeg_decompress_image(&requests[257]), -6);
    go_on.post();
    kernel::settle();
    EXPECT_EQ(requests[256].result, -1);
}

} // namespace

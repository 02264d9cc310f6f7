/*
 * Drives the whole way of a picture, from request to coded data, against a coprocessor and a clock
 * that the tests control. A test puts requests into a shared source, wakes the collection, lets
 * time pass and looks at the outcomes that came back. Compression is started once for all tests,
 * so encoders, qualities and registered handlers outlast a single test; those who change handlers
 * or covers that would disturb others put them back. After each test no display buffer may be in
 * use.
 */
#include "capture/compress/compress.h"

#include "board/hwconfig/hwconfig.h"
#include "cameras/resolution/resolution.h"
#include "pictures/bitstream/bitstream.h"
#include "tests/support/coprocessor.h"
#include "tests/support/in_task.h"

#include <algorithm>
#include <deque>
#include <map>
#include <mutex>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

// What became of a stream. The data is gone with the call, so it is copied.
struct outcome {
    int stream = 0;
    int status = 0;
    std::vector<std::vector<std::uint8_t>> pictures;
    // Of the last picture of the stream, when it has several.
    bool is_key = false;
};

// The request source of these tests, and where everything ends.
struct {
    // Guards the requests and the outcomes, which the tasks and the test both touch.
    std::mutex lock;
    std::deque<pic_info> requests;
    std::vector<outcome> finished;
    // One post lets one stalled call of take go on.
    kernel::semaphore go_on{0};
    bool stalls = false;
} source;

// False tells the collection that there is nothing more to do for now.
bool next_request(pic_info &request) {
    std::lock_guard hold(source.lock);
    if (source.requests.empty()) return false;
    request = source.requests.front();
    source.requests.pop_front();
    return true;
}

void take(PICREQ &request) {
    outcome one;
    one.stream = request.stream;
    one.status = request.status;
    for (int n = 0; n < request.wanted.picture_count; ++n) {
        const coded_picture &coded = request.coded.at(n);
        const auto *const data = reinterpret_cast<const std::uint8_t *>(coded.data);
        // A failed picture has no data and a size that may not be positive; it becomes an empty
        // vector, so the tests can still look at its place.
        one.pictures.emplace_back(data, data + std::max(coded.size, 0));
        one.is_key = coded.is_key;
    }
    // Pictures that were dropped don't wait, because they are reported from the collection's own
    // thread, and that would stop with them.
    const bool waits = source.stalls && request.status == PICTURE_GOOD;
    // Before the lock is taken. Waiting with it held would block collect and the reports of
    // dropped pictures.
    if (waits) source.go_on.wait();
    std::lock_guard hold(source.lock);
    source.finished.push_back(one);
}

std::vector<outcome> collect(const std::vector<pic_info> &requests) {
    {
        std::lock_guard hold(source.lock);
        source.requests.assign(requests.begin(), requests.end());
        // Cleared in the same hold as the new requests are set, so outcomes of the last round
        // don't mix with those of this one.
        source.finished.clear();
    }
    img_collection_wake();
    // Time moves only by such calls; this is enough for the requests to be collected, coded and
    // handed over.
    kernel::advance(200);
    // Tasks may still be at work, so the outcomes are copied under the lock.
    std::lock_guard hold(source.lock);
    return source.finished;
}

int segments_in_use() {
    int count = 0;
    dispbuff_get_stats(nullptr, &count, nullptr);
    return count;
}

constexpr int width = 704;
constexpr int height = 512;

// A raw picture with a ramp that is lighter on the right.
DISP_BUFF *make_picture() {
    // Two bytes for each pixel, colour first and then brightness. The colour stays at 128, which
    // is grey; the brightness runs from 16 at the left edge to 16 + 703 / 4 = 191 at the right
    // one.
    DISP_BUFF *const buffer = dispbuff_allocate_size(std::size_t{2} * width * height);
    for (int at = 0; at < width * height; ++at) {
        buffer->img_buff[2 * at] = std::byte{128};
        buffer->img_buff[2 * at + 1] = static_cast<std::byte>(16 + at % width / 4);
    }
    return buffer;
}

// Each request gets a buffer of its own, which the compression gives back whatever becomes of the
// request.
pic_info request_for(const std::map<int, schedule_stream> &streams) {
    pic_info request{.kind = COLLECTION_IN_BUFFER,
                     .camera = 1,
                     .width = width,
                     .height = height,
                     .buffer = make_picture()};
    for (const auto &[number, stream] : streams) request.streams.at(number) = stream;
    return request;
}

// With a GOV length of 3 every third picture is a key picture, and 40 ms between pictures make 25
// a second. No quality is set, so the target size rules.
schedule_stream stream_of(int resolution, int compression, int target) {
    return {.picture_count = 1,
            .resolution = resolution,
            .gov_length = 3,
            .pictures = {
                schedule_picture{.compression = compression, .target = target, .interval = 40}}};
}

class Compress : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        hw_config.codecs = 1;
        ASSERT_EQ(start_coprocessor(), 0);
        // While the unit starts the coprocessor may be too busy to answer. Pictures come later.
        dsp::set_fate_rule([](auto) { return dsp::fate{.lost = true}; });
        // While answers get lost, the start must still succeed.
        compress_init(false, {.next = next_request, .finished = take});
        ASSERT_EQ(compress_ready(), 1);
        kernel::advance(1100);
        // A picture is coded while the coprocessor doesn't answer. The coder has to cope without a
        // context and get one later, which the tests after this rely on.
        collect({request_for({{0, stream_of(RES_CIF, COMPRESS_JPEG, 10'000)}})});
        kernel::advance(5000);
        dsp::set_fate_rule(nullptr);
    }
    // Finds buffers that any way through the code forgot, failures included.
    void TearDown() override { EXPECT_EQ(segments_in_use(), 0); }
};

TEST_F(Compress, EveryStreamGetsThePictureInItsSizeAndFormat) {
    // Static, so that the handler can reach it without a capture.
    static int raw_width;
    // The stream with a raw user: the handler gets the picture before any coding and has to free
    // it himself.
    register_stream_handler_func(1, 28, [](PICREQ &request) {
        raw_width = request.image->picture.width;
        img_collection_free_image(request);
    });
    const std::map<int, schedule_stream> streams = {
        {0, stream_of(RES_4CIF, COMPRESS_JPEG, 30'000)},
        {1, stream_of(RES_CIF, COMPRESS_H264, 500'000)},
        {2, stream_of(RES_CIF, COMPRESS_MPEG4_GOV, 500'000)},
        {28, stream_of(RES_QCIF, COMPRESS_JPEG, 0)},
    };
    for (int round = 0; round < 4; ++round) {
        const std::vector<outcome> all = collect({request_for(streams)});
        // The raw stream is reported as finished too, only without coded data, so four outcomes
        // are expected.
        ASSERT_EQ(all.size(), streams.size());
        for (const outcome &each : all) {
            EXPECT_EQ(each.status, PICTURE_GOOD) << each.stream;
            if (each.stream == 28) continue;
            ASSERT_FALSE(each.pictures[0].empty()) << each.stream;
            if (each.stream == 0) continue;
            // Rounds 0 and 3 bring key pictures, 1 and 2 predicted ones. The flag is then compared
            // with what the coded data itself says.
            EXPECT_EQ(each.is_key, round % 3 == 0) << each.stream << " " << round;
            EXPECT_EQ(each.stream == 1 ? h264_is_key_frame(each.pictures[0])
                                       : mp4_is_key_frame(each.pictures[0]),
                      each.is_key);
        }
    }
    // The handler got the picture in the size of its own stream and not in the 704 pixels of the
    // source.
    EXPECT_EQ(raw_width, 176);
}

// The quality that suits an empty scene makes snow larger than the raw picture.
TEST_F(Compress, SnowAfterADarkNightIsShown) {
    for (const int compression : {COMPRESS_JPEG, COMPRESS_MPEG4_P}) {
        const schedule_stream stream = stream_of(RES_4CIF, compression, 700'000);
        // The plain ramp is far below the target, so in these rounds the quality becomes finer and
        // finer.
        for (int round = 0; round < 20; ++round) collect({request_for({{3, stream}})});
        std::size_t size = 0;
        // The first pictures of snow may not fit and come back empty; each such failure makes the
        // next one coarser. Only the last of the five has to be there.
        for (int round = 0; round < 5; ++round) {
            const pic_info snow = request_for({{3, stream}});
            std::uint32_t flakes = 1;
            for (int at = 0; at < 2 * width * height; ++at) {
                // A simple generator whose overflow is wanted. Its top bit chooses between nearly
                // white and black for each byte, which leaves the encoder hardly anything to save.
                flakes = flakes * 1664525 + 1013904223;
                snow.buffer->img_buff[at] = flakes >> 31 != 0 ? std::byte{235} : std::byte{16};
            }
            size = collect({snow}).at(0).pictures[0].size();
        }
        EXPECT_GT(size, 0U) << compression;
    }
}

TEST_F(Compress, WhatFailsEndsOnceWithoutAPicture) {
    const schedule_stream jpeg = stream_of(RES_CIF, COMPRESS_JPEG, 10'000);
    std::vector<pic_info> requests;
    // Below the first camera, above the last, and far beyond any table.
    for (const int camera : {0, 33, 5'000'000}) {
        requests.push_back(request_for({{1, jpeg}}));
        requests.back().camera = camera;
    }
    // An unknown kind, and without a buffer.
    requests.push_back({.kind = 77, .camera = 1});
    requests.back().streams[1] = jpeg;
    requests.push_back(request_for({{1, stream_of(RES_NONE, COMPRESS_JPEG, 1000)}}));
    requests.push_back(request_for({{28, jpeg}})); // nobody takes them
    // An earlier test may have left its handler there; without one the raw stream has no taker.
    register_stream_handler_func(1, 28, nullptr);
    const std::vector<outcome> all = collect(requests);
    // Six requests with one stream each must give six outcomes: none is forgotten and none is told
    // twice.
    EXPECT_EQ(all.size(), requests.size());
    for (const outcome &each : all) {
        EXPECT_NE(each.status, PICTURE_GOOD);
        EXPECT_TRUE(each.pictures[0].empty());
    }
}

TEST_F(Compress, CoveredAreasAreBlackForEverybody) {
    // One bit for each pixel, so 88 bytes for a line of 704.
    constexpr int stride = width / 8;
    static std::byte *const mask =
        static_cast<std::byte *>(chip::arena_allocate(std::size_t{stride} * height));
    // Bytes 0 to 43 of a line are clear and 44 to 87 are set, which covers pixels 352 to 703.
    for (int at = 0; at < stride * height; ++at) // the right half
        mask[at] = at % stride < stride / 2 ? std::byte{0} : std::byte{0xff};
    img_collection_set_covers([](int camera, int, int) {
        return camera == 1 ? image_cover_mask{mask, stride} : image_cover_mask{};
    });
    static std::vector<int> luma;
    register_stream_handler_func(1, 28, [](PICREQ &request) {
        const image_descriptor &picture = request.image->picture;
        const auto *const line = static_cast<const std::uint8_t *>(picture.planes[0]);
        // One pixel from the open half and one from the covered half of the first line. The open
        // one lies at a quarter of the width, where the ramp has 16 + 176 / 4 = 60 and so passes
        // the limit of 50; the covered one must be black.
        luma = {line[picture.width / 4], line[picture.width * 3 / 4]};
        img_collection_free_image(request);
    });
    collect({request_for({{28, stream_of(RES_CIF, COMPRESS_JPEG, 0)}})});
    EXPECT_THAT(luma, testing::ElementsAre(testing::Gt(50), testing::Le(16)));
    // Nobody sees a picture that can't be covered.
    for (const cover_source broken :
         {cover_source([](int, int, int) { return image_cover_mask{.has_failed = true}; }),
          cover_source([](int, int, int) {
              // One byte for a line is too short for 704 pixels, so this mask can't be used
              // although it reports no failure.
              return image_cover_mask{mask, 1};
          })}) {
        // Emptied first, for a handler that isn't called leaves the old values, and these would
        // look like a picture.
        luma.clear();
        img_collection_set_covers(broken);
        collect({request_for({{28, stream_of(RES_CIF, COMPRESS_JPEG, 0)}})});
        EXPECT_TRUE(luma.empty());
    }
    // Covers and handler hold for the whole program and would reach into the other tests.
    img_collection_set_covers(nullptr);
    register_stream_handler_func(1, 28, nullptr);
}

TEST_F(Compress, SinglePicturesAreCodedForThoseWhoHaveARawOne) {
    DISP_BUFF *const buffer = make_picture();
    void *const output = chip::arena_allocate(100'000);
    const image_descriptor picture = image_over(buffer->img_buff, width, height, 2 * width);
    int good = 0;
    int coarse = 0;
    int failed = 0;
    // compress_frame_to_jpeg may only be called from a thread of the system, which the test itself
    // is not.
    in_task([&] {
        good = compress_frame_to_jpeg(picture, 10, output, 100'000);
        coarse = compress_frame_to_jpeg(picture, 200, output, 100'000);
        // 100 bytes don't even hold what stands before the image data of a JPEG file, so it has to
        // fail and not write a part.
        failed = compress_frame_to_jpeg(picture, 10, output, 100);
    });
    // A higher Q factor is coarser and gives fewer bytes.
    EXPECT_GT(good, coarse);
    EXPECT_GT(coarse, 1000);
    EXPECT_LE(failed, 0);
    chip::arena_free(output);
    dispbuff_free(buffer, false);
}

TEST_F(Compress, AUserWhoStallsLosesPicturesAndNothingElse) {
    constexpr int pictures = 50; // more than find a place
    std::vector<pic_info> requests;
    for (int n = 0; n < pictures; ++n)
        requests.push_back(request_for({{1, stream_of(RES_CIF, COMPRESS_JPEG, 10'000)}}));
    // The first good picture now holds up "Hostwrite", the records run out behind it, and the rest
    // are dropped.
    source.stalls = true;
    const std::vector<outcome> early = collect(requests);
    EXPECT_GT(early.size(), 0U) << "what finds no place is told at once";
    // Switched off before the posts, so that later pictures pass without waiting. One post frees
    // the call that is held; the others are more than enough.
    source.stalls = false;
    for (int n = 0; n < pictures; ++n) source.go_on.post();
    kernel::settle();
    std::lock_guard hold(source.lock);
    // Those dropped early and those handed over late add up to all 50, so each was told exactly
    // once.
    EXPECT_EQ(source.finished.size(), std::size_t{pictures});
}

} // namespace

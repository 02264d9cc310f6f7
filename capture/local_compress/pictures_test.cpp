// The whole way of a picture, from four cameras to those who watch them.
#include "cameras/resolution/resolution.h"
#include "capture/common_compress/common_compress.h"
#include "capture/sequence/seqcam.h"
#include "pictures/dispbuff/dispbuff.h"
#include "runtime/heap/heap.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/cameras.h"
#include "tests/support/home.h"
#include "tests/support/player.h"
#include "tests/support/viewer.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <string>

#include <gtest/gtest.h>

namespace {

// Counts the segments of raw picture memory that are taken. The other two figures of the call
// aren't needed, so they are left null.
int raw_memory_in_use() {
    int segments = 0;
    dispbuff_get_stats(nullptr, &segments, nullptr);
    return segments;
}
std::uint32_t free_picture_memory() {
    std::uint32_t size = 0;
    std::uint32_t available = 0;
    heap_img_usage(&size, &available);
    return available;
}

// A test has to leave both kinds of memory as it found them: TearDown() compares them, so a
// picture that isn't given back fails the test that kept it.
class Pictures : public testing::Test {
  protected:
    // The home is static because it has to outlive this function: the picture that camera 4 shows
    // lies in it. That picture is two by two points, all of the same red; the other three cameras
    // show scenes.
    static void SetUpTestSuite() {
        static test_home home("[cameras]\ncamera1 = scene\ncamera2 = scene\ncamera3 = scene\n"
                              "camera4 = picture wall.ppm\n");
        photo = home.path() + "/wall.ppm";
        std::ofstream(photo) << "P3 2 2 255  250 0 0  250 0 0  250 0 0  250 0 0\n";
        start_cameras();
        // Measured when the cameras run but before the first stream exists, so what the cameras
        // themselves hold isn't taken for a loss later.
        free_memory = free_picture_memory();
    }
    void TearDown() override {
        // Streams and viewers are gone by now, as they are local to the tests. The second lets
        // pictures that are still being worked on come to their end before the memory is compared.
        kernel::advance(1000);
        EXPECT_EQ(raw_memory_in_use(), 0);
        EXPECT_EQ(free_picture_memory(), free_memory);
    }
    static inline std::string photo;
    static inline std::uint32_t free_memory;
};

std::vector<std::uint8_t> jpeg_file(const img_struct &image) {
    // Room for the most that can come: data, comment and header. jfif_make_image gives the length
    // that was really used, and the file is cut to it.
    std::vector<std::uint8_t> file(image.data.size() + image.comment.size() + jfif_header_room);
    file.resize(jfif_make_image(*image.picture, image.comment, image.data, file, true));
    return file;
}

TEST_F(Pictures, EachCameraShowsItsOwnSceneInItsColours) {
    // Luma, blue and red of their walls, as JPEG files have them.
    const std::map<int, std::array<int, 3>> walls = {
        {1, {50, 173, 106}}, {2, {53, 112, 175}}, {3, {62, 112, 98}}, {4, {75, 86, 253}}};
    std::vector<std::unique_ptr<seqcam_context, decltype(&seqcam_destroy)>> all;
    // A map is walked in the order of its keys, so the contexts stand in the order of cameras 1 to
    // 4. The loop below relies on that when it only counts `camera` up.
    for (const auto &[camera, wall] : walls)
        all.emplace_back(seqcam_init({.sequence = mask64{1} << (camera - 1),
                                      .queue_size = 20,
                                      .resolution = camera % 2 == 0 ? RES_4CIF : RES_CIF,
                                      .target = 30'000,
                                      .interval = 40}),
                         seqcam_destroy);
    kernel::advance(2000);
    int camera = 0;
    for (const auto &one : all) {
        // The wall of camera 4 can be worked out from the 250 0 0 in its file: luma 0.299 * 250 =
        // 75, blue 128 - 0.169 * 250 = 86, red 128 + 0.5 * 250 = 253.
        const std::array<int, 3> &wall = walls.at(++camera);
        player screen(AV_CODEC_ID_MJPEG);
        img_ref picture;
        while (seqcam_read(one.get(), &picture, nullptr) == 0) {
            const std::vector<std::uint8_t> file = jpeg_file(*picture);
            // The text in the file names the camera. A picture that went to the wrong context is
            // found by it even if the colours were alike.
            EXPECT_NE(std::string(file.begin(), file.end())
                          .find("Number: " + std::to_string(camera) + "\r\n"),
                      std::string::npos);
            screen.play(file);
            ASSERT_EQ(screen.width(), camera % 2 == 0 ? 704 : 352);
            // Only the upper half is compared, each eighth line near the left edge. The tolerance
            // of 20 leaves room for what the coding loses.
            for (int y = 0; y < screen.height() / 2; y += 8) // below, something moves
                for (int n = 0; n < 3; ++n)
                    ASSERT_NEAR(screen.pixel(2, y)[n], wall[n], 20) << camera << " line " << y;
        }
        EXPECT_GT(screen.shown(), 3) << camera;
    }
}

TEST_F(Pictures, StreamsPlayFromTheFirstPictureOfEveryViewer) {
    const struct {
        int compression;
        AVCodecID codec;
    } cases[] = {{COMPRESS_H264, AV_CODEC_ID_H264},
                 {COMPRESS_MPEG4_GOV, AV_CODEC_ID_MPEG4},
                 {COMPRESS_MPEG4_P, AV_CODEC_ID_MPEG4}};
    for (const auto &[compression, codec] : cases) {
        SCOPED_TRACE(compression);
        // A group is 25 pictures of 40 ms, which is one second. Viewers come 1300 ms apart, so
        // they don't all join where a group would begin, and still each has to get a stream that
        // plays.
        const watched_stream stream({.camera = 2,
                                     .stream = 1,
                                     .interval = 40,
                                     .resolution = RES_4CIF,
                                     .compression = {compression},
                                     .target = 1'000'000,
                                     .gov_length = 25});
        std::deque<viewer> viewers;
        for (int joined = 0; joined < 3; ++joined) {
            viewers.emplace_back(stream, 200);
            kernel::advance(1300);
        }
        // The three watch for 3900, 2600 and 1300 ms, which at 40 ms makes about 97, 65 and 32
        // pictures. The limits 80, 48 and 16 follow that: 32 pictures fewer for each 1300 ms, with
        // some left out for the start.
        int least = 80;
        for (viewer &each : viewers) {
            player screen(codec);
            for (const img_ref &picture : each.read()) screen.play(picture->data);
            EXPECT_GT(screen.shown(), least);
            least -= 32;
        }
    }
}

TEST_F(Pictures, APulledCameraFailsAloneAndComesBack) {
    const auto wish = [](int camera) {
        return collection_request{
            .camera = camera, .interval = 100, .resolution = RES_CIF, .target = 10'000};
    };
    const watched_stream lost(wish(4));
    const watched_stream other(wish(1));
    viewer sees_lost(lost);
    viewer sees_other(other);
    // Camera 4 is there, then pulled by moving its file away, then there again. The last round
    // also puts the file back for the tests that follow.
    for (const bool is_there : {true, false, true}) {
        if (!is_there) std::filesystem::rename(photo, photo + ".away");
        // In the first round nothing has been moved yet, so there is nothing to bring back.
        if (std::filesystem::exists(photo + ".away") && is_there)
            std::filesystem::rename(photo + ".away", photo);
        kernel::advance(1000);
        // What came in the first second may be from before the change, so it is read and dropped.
        // Only the second one is judged.
        sees_lost.read();
        sees_other.read();
        kernel::advance(1000);
        const std::vector<img_ref> pictures = sees_lost.read();
        // A camera that fails isn't silent: its viewers still get pictures, but with a size that
        // isn't above 0.
        EXPECT_GT(pictures.size(), is_there ? 3U : 0U);
        for (const img_ref &each : pictures) {
            EXPECT_EQ(each->picture->camera, 4);
            EXPECT_EQ(each->picture->size > 0, is_there) << each->picture->size;
        }
        const std::vector<img_ref> others = sees_other.read();
        // At 100 ms there are about 10 pictures in the second. The other camera has to go on at
        // its pace, whatever became of camera 4.
        EXPECT_GT(others.size(), 5U);
        for (const img_ref &each : others) EXPECT_GT(each->picture->size, 0);
    }
}

TEST_F(Pictures, GoOnAfterFaultsOfTheCoprocessor) {
    std::deque<watched_stream> streams;
    // The compression serves as the number of the stream too, which keeps the three streams of
    // camera 1 apart.
    for (const int compression : {COMPRESS_JPEG, COMPRESS_H264, COMPRESS_MPEG4_GOV})
        streams.emplace_back(collection_request{.camera = 1,
                                                .stream = compression,
                                                .interval = 40,
                                                .resolution = RES_CIF,
                                                .compression = {compression},
                                                .target = 100'000,
                                                .gov_length = 10});
    std::deque<viewer> viewers;
    for (const watched_stream &each : streams) viewers.emplace_back(each, 500);
    // Static, so that the lambdas can count without capturing anything. The count runs on through
    // all three rules.
    static int calls; // every third one meets its fate
    // The rules refuse every third order, lose every third one, or delay them by 700, 1400 and 0
    // ms in turn, as `++calls % 3 * 700` gives for 1, 2 and 3. With different delays, later orders
    // can be done before earlier ones.
    for (const dsp::fate_rule rule : {
             dsp::fate_rule{[](auto) { return dsp::fate{.refused = ++calls % 3 == 0}; }},
             dsp::fate_rule{[](auto) { return dsp::fate{.lost = ++calls % 3 == 0}; }},
             dsp::fate_rule{[](auto) { return dsp::fate{.delay_ms = ++calls % 3 * 700}; }},
         }) {
        dsp::set_fate_rule(rule);
        kernel::advance(5000);
        // The faults end here. The three seconds that follow are for recovery, and their pictures
        // are dropped together with those from the time of the faults.
        dsp::set_fate_rule(nullptr);
        kernel::advance(3000);
        for (viewer &each : viewers) each.read();
        kernel::advance(1000);
        for (viewer &each : viewers) {
            const std::vector<img_ref> pictures = each.read();
            // One second at 40 ms is 25 pictures, so more than 20 means that the stream is back at
            // its full pace and doesn't merely limp on.
            EXPECT_GT(pictures.size(), 20U);
            for (const img_ref &picture : pictures) EXPECT_GT(picture->picture->size, 0);
        }
    }
}

TEST_F(Pictures, GoOnAfterRawMemoryRanOut) {
    const watched_stream stream({.camera = 1, .interval = 40, .target = 30'000});
    viewer watching(stream, 500);
    std::vector<DISP_BUFF *> taken;
    // Takes segment after segment until none is left. They are kept in `taken`, as the memory has
    // to stay short for the whole next second.
    while (DISP_BUFF *const buffer = dispbuff_allocate_size(dispbuff_segment_size))
        taken.push_back(buffer);
    kernel::advance(1000);
    // Without raw memory nothing can be grabbed. What reaches the viewer in that time has to carry
    // a negative size and not pass for a picture.
    for (const img_ref &each : watching.read()) EXPECT_LT(each->picture->size, 0);
    for (DISP_BUFF *const buffer : taken) dispbuff_free(buffer, false);
    kernel::advance(1000);
    EXPECT_GT(watching.read().size(), 20U);
}

// Places where the lines of two fields show different moments.
int combs(const player &screen) {
    // Looks only at the band from three quarters to seven eighths of the height, where the scene
    // moves. With 512 lines that is 384 to 447, so the line two below is still inside the picture.
    int count = 0;
    for (int y = screen.height() * 3 / 4; y < screen.height() * 7 / 8; ++y)
        for (int x = 0; x < screen.width(); ++x) {
            // A comb is a line that differs from the next one but resembles the one after it,
            // which is of its own field. Luma 50, 200, 50 counts, with differences of 150 and 0. A
            // plain edge of 50, 200, 200 doesn't, as both differences are 150.
            const int here = screen.pixel(x, y)[0];
            count += std::abs(here - screen.pixel(x, y + 1)[0]) > 60 &&
                     std::abs(here - screen.pixel(x, y + 2)[0]) < 30;
        }
    return count;
}

TEST_F(Pictures, MovementHasNoCombsWhereUsersDontWantThem) {
    const watched_stream stream(
        {.camera = 1, .interval = 100, .resolution = RES_4CIF, .target = 60'000});
    viewer watching(stream);
    const struct {
        const char *deinterlace;
        const char *blend;
        bool has_combs;
    } cases[] = {{"0", "0", true}, {"1", "0", false}, {"1", "1", false}};
    for (const auto &[deinterlace, blend, has_combs] : cases) {
        set_sysvar("deinterlace_mask", deinterlace);
        set_sysvar("deinterlace_type_mask", blend);
        set_sysvar("filter_3d_ip_en_mask", blend);
        // Pictures made before the new settings took effect would spoil the count, so half a
        // second of them is read and dropped.
        kernel::advance(500);
        watching.read();
        kernel::advance(1000);
        player screen(AV_CODEC_ID_MJPEG);
        for (const img_ref &each : watching.read()) {
            screen.play(jpeg_file(*each));
            EXPECT_EQ(combs(screen) > 50, has_combs) << deinterlace << blend;
            // The combs must not vanish merely because half of the lines are left out: the height
            // is the same in all three cases.
            EXPECT_EQ(screen.height(), 512);
        }
        EXPECT_GT(screen.shown(), 5);
    }
    // The settings outlast this test, so they go back to the values of the first case.
    for (const char *name : {"deinterlace_mask", "deinterlace_type_mask", "filter_3d_ip_en_mask"})
        set_sysvar(name, "0");
}

TEST_F(Pictures, APictureIsCodedAgainForThoseWhoWantItSmaller) {
    // Profile 0 is smaller than the CIF original, profile 1 is larger, and from 2 on there is
    // none. This covers each answer that the requests below ask for.
    picture_calls.transmission = [](int, int profile, schedule_stream *stream) {
        stream->resolution = profile == 0 ? RES_QCIF : RES_4CIF;
        stream->pictures[0] = {.compression = COMPRESS_JPEG, .target = 5000};
        return profile < 2;
    };
    const watched_stream stream(
        {.camera = 3, .interval = 100, .resolution = RES_CIF, .target = 15'000});
    viewer watching(stream);
    kernel::advance(500);
    // The reference keeps the original alive after the vector is gone. at() throws if fewer than
    // two pictures came, which ends the test there.
    const img_ref original = watching.read().at(1);
    img_ref smaller;
    bool others_came = false;
    // Only profile 0 may give a picture. Profile 1 would have to enlarge the original, and 2 and 6
    // don't exist.
    in_task([&] {
        smaller = set_recompress_request(original.get(), 0, false);
        for (const int larger_or_none : {1, 2, 6})
            others_came |= bool(set_recompress_request(original.get(), larger_or_none, false));
    });
    kernel::advance(500);
    ASSERT_TRUE(smaller);
    EXPECT_FALSE(others_came);
    // The smaller picture shows the same moment and carries the same text as the original: only
    // its size and coding are new.
    EXPECT_EQ(smaller->picture->milliseconds, original->picture->milliseconds);
    EXPECT_TRUE(std::ranges::equal(smaller->comment, original->comment));
    player screen(AV_CODEC_ID_MJPEG);
    screen.play(jpeg_file(*smaller));
    EXPECT_EQ(screen.width(), 176);
    // The blue of the wall of camera 3 is 112, as in the test of the scenes. It shows that the
    // picture was really coded, and from the right source.
    EXPECT_NEAR(screen.pixel(2, 60)[1], 112, 20);
}

TEST_F(Pictures, ACodecThatCantBeReadFailsItsPicturesOnly) {
    // The simplest way to read a codec: the bytes are copied as they stand.
    const codec_functions copies = {
        .read = [](int, const std::byte *from, std::span<std::uint8_t> to) {
            std::memcpy(to.data(), from, to.size());
        }};
    // Codecs count from 0, so their number is the first index that is out of range.
    EXPECT_EQ(common_compress_add_funcs(hw_config.codecs, copies), -1) << "there is no such codec";
    // The order matters: without a way to read, the pictures fail, and with the copying one they
    // succeed. As that comes last, codec 0 can be read again afterwards.
    for (const codec_functions &functions : {codec_functions(), copies}) {
        EXPECT_EQ(common_compress_add_funcs(0, functions), 0);
        const watched_stream stream({.camera = 1, .interval = 100, .target = 30'000});
        viewer watching(stream);
        kernel::advance(1000);
        const std::vector<img_ref> pictures = watching.read();
        EXPECT_GT(pictures.size(), 5U);
        for (const img_ref &each : pictures)
            EXPECT_EQ(each->picture->size > 0, functions.read != nullptr);
    }
}

// A slow coprocessor makes everything later: recording, too, but it misses nothing.
TEST_F(Pictures, NoneIsLeftOutWhenCodingIsSlow) {
    // Set before the first stream begins and taken back after the last one has ended, so that
    // closing is tried with a slow coprocessor too.
    dsp::set_fate_rule([](auto) { return dsp::fate{.delay_ms = 10}; });
    {
        std::deque<watched_stream> streams;
        std::deque<viewer> viewers;
        // Twelve streams want 12 pictures in 40 ms. Coded one after another at 10 ms each they
        // would take 120 ms, so the full pace can't be asked for, only that pictures come and are
        // good.
        for (const int camera : {1, 2, 3, 4})
            for (const int stream : {1, 2, 3}) {
                streams.emplace_back(collection_request{.camera = camera,
                                                        .stream = stream,
                                                        .interval = 40,
                                                        .resolution = RES_QCIF,
                                                        .target = 5000});
                viewers.emplace_back(streams.back(), 200);
            }
        kernel::advance(5000);
        for (viewer &each : viewers) {
            const std::vector<img_ref> pictures = each.read();
            EXPECT_GT(pictures.size(), 5U);
            for (const img_ref &picture : pictures) EXPECT_GT(picture->picture->size, 0);
        }
    }
    dsp::set_fate_rule(nullptr);
    // Gives orders that are still delayed the time to finish before the memory is compared.
    kernel::advance(2000);
}

TEST_F(Pictures, ViewersWhoComeGoAndStallLeaveEverythingAsItWas) {
    const watched_stream stream({.camera = 1,
                                 .interval = 40,
                                 .resolution = RES_CIF,
                                 .compression = {COMPRESS_H264},
                                 .target = 500'000,
                                 .gov_length = 25});
    viewer steady(stream, 500);
    // Never read in this test, so its short queue stays full while the others watch.
    viewer stalled(stream, 3, ATTACH_DROP_AND_RESTART);
    for (int n = 0; n < 40; ++n) {
        // Lives for one turn only, with a queue of 1 to 5 pictures, so viewers leave with full and
        // with empty queues.
        viewer brief(stream, 1 + n % 5, ATTACH_DROP_AND_RESTART);
        // The steps go 0, 17, 34 and so on, and begin again below 200, so that viewers come and go
        // at ever different moments. All 40 make 3660 ms, or about 91 pictures at 40 ms, of which
        // the steady viewer must show more than 80.
        kernel::advance(17 * n % 200);
    }
    player screen(AV_CODEC_ID_H264);
    for (const img_ref &picture : steady.read()) screen.play(picture->data);
    EXPECT_GT(screen.shown(), 80) << "nobody disturbs the steady viewer";
}

} // namespace

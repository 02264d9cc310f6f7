// From requests to what the display gets, for which a stand-in is here.
#include "vout/framestore/framestore_driver.h"

#include "board/hwconfig/hwconfig.h"
#include "cameras/resolution/resolution.h"
#include "pictures/codecs/codecs.h"
#include "pictures/dispbuff/dispbuff.h"
#include "platform/videoout/videoout.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/cameras.h"
#include "tests/support/home.h"
#include "tests/support/viewer.h"
#include "vout/display/display.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include <gtest/gtest.h>

// Sends requests to channel 0 and checks both ends: the statuses that each request's callback
// gathers, and the pictures that arrive in `display_enqueue`, which is defined here and notes them
// in `screen`. Time moves through kernel::advance, so a test decides how many camera pictures can
// come. The channel is started once for the whole suite. After each test TearDown halts
// everything, expects every display buffer to be back and empties `screen`. Fate rules, lenses,
// mirrors, zoom and the watched register outlast a test, so the tests that change them set them
// back.
void PrintTo(const disp_area &area, std::ostream *out) {
    *out << area.width << 'x' << area.lines << '@' << area.x << ',' << area.y;
}

namespace {

// What came to the display.
struct shown_picture {
    int segment;
    std::uint32_t mode;
    disp_area shown;
    int plane;
    disp_area private_area;
    std::uint32_t timestamp;
    std::array<int, 3> colour;    // in the middle: luma, blue, red
    std::array<int, 4> quadrants; // luma, from the top left
};
// Guards `screen`, which is filled from the driver's side while a test may be reading it.
std::mutex lock;
std::vector<shown_picture> screen;

} // namespace

// The buffer belongs to this function from here on: what tests look at is copied out, then the
// buffer is freed. Without that free the count in TearDown wouldn't come down to 0.
int display_enqueue(int, DISP_BUFF *buffer, int segment, int) {
    shown_picture one{.segment = segment,
                      .mode = buffer->display_mode,
                      .shown = buffer->shown,
                      .plane = buffer->plane,
                      .private_area = buffer->private_area,
                      .timestamp = buffer->timestamp,
                      .colour = {},
                      .quadrants = {}};
    // Without pixels, colour and quadrants stay 0.
    if (buffer->img_buff != nullptr) {
        const auto pixel = [&](int x, int y) { // in eighths of the picture
            // Two pixels share four bytes, Cb Y Cr Y, so a line has 2 * width bytes and x eighths
            // of it are width * x / 4. `& ~3` goes back to the start of a group: width 90 and x 2
            // give 45, then 44. That is why [0] is blue, [1] luma and [2] red.
            return reinterpret_cast<const std::uint8_t *>(buffer->img_buff) +
                   buffer->stride * (buffer->lines * y / 8) + (buffer->width * x / 4 & ~3);
        };
        one.colour = {pixel(4, 4)[1], pixel(4, 4)[0], pixel(4, 4)[2]};
        one.quadrants = {pixel(2, 2)[1], pixel(6, 2)[1], pixel(2, 6)[1], pixel(6, 6)[1]};
    }
    {
        const std::lock_guard hold(lock);
        screen.push_back(one);
    }
    dispbuff_free(buffer, false);
    return 0;
}

namespace {

// Leaves `screen` empty, so the next call gives only what came since. Tests also call it just to
// forget earlier pictures.
std::vector<shown_picture> take_screen() {
    const std::lock_guard hold(lock);
    return std::exchange(screen, {});
}

constexpr int width = 704;
constexpr int height = 576;

// A coded picture in shared memory, with a level of gray for each quadrant.
class coded {
  public:
    // With an encoder the picture continues that encoder's stream and may build on earlier ones;
    // with null it gets an encoder of its own and stands alone.
    coded(cw_encoder *encoder, codec kind, visual_context context, std::array<int, 4> levels) {
        image_descriptor *const gray = image_create(width, height, 0, image_format::ycc420);
        // Row 300 is in the lower half: 300 / 288 * 2 gives 2, so its left half takes levels[2]
        // and its right half levels[3].
        for (int y = 0; y < height; ++y)
            for (int half : {0, 1})
                std::memset(static_cast<std::byte *>(gray->planes[0]) + width * y +
                                width / 2 * half,
                            levels[y / (height / 2) * 2 + half], width / 2);
        // 128 is neutral for both colour planes, which have a quarter of the luma's samples.
        for (const int plane : {1, 2}) std::memset(gray->planes[plane], 128, width * height / 4);
        cw_frame frame = {.quality = 5, .second_quality = 5};
        cw_encoder *const own =
            encoder == nullptr ? cw_encoder_open(kind, width, height, context) : encoder;
        header.size = cw_encode_frame(own, *gray, data.get(), room, frame);
        if (encoder == nullptr) cw_encoder_close(own);
        image_free(gray);
        header.width = width;
        header.height = height;
        header.q_factor = 5;
        // Read after encoding, since only then is it known whether the encoder made a key picture.
        header.vid_format = kind == codec::jpeg ? PIC_MODE_JPEG_411
                            : frame.key         ? PIC_MODE_H264_I
                                                : PIC_MODE_H264_P;
    }
    static constexpr std::size_t room = 100'000;
    // Requests need coded data that both processors see, so it comes from the arena. It goes back
    // with this object, which must therefore outlive any request made from it.
    std::unique_ptr<std::byte, void (*)(void *)> data{
        static_cast<std::byte *>(chip::arena_allocate(room)), chip::arena_free};
    pic_struct header{};
};

class Framestore : public testing::Test {
  protected:
    // Cameras 1 and 2 give pictures, 3 and 4 none. Camera 2 shows a file, so a test can pull it by
    // renaming that file.
    static void SetUpTestSuite() {
        static test_home home("[cameras]\ncamera1 = scene\ncamera2 = picture wall.ppm\n"
                              "camera3 = none\ncamera4 = none\n");
        std::ofstream(home.path() + "/wall.ppm")
            << "P3 2 2 255  250 0 0  250 0 0  250 0 0  250 0 0\n";
        wall = home.path() + "/wall.ppm";
        start_cameras();
        chip::write32(videoout::watched_register, 1); // nobody else says so here
        fsto_channel_register(0, &fsto_cw_ops);
        // A registered channel that hasn't been started refuses even a halt, with -2.
        fsto_request early{.display = {.operation = FSTO_HALT}};
        EXPECT_EQ(fsto_submit_request(0, &early, 1), -2);
        ASSERT_EQ(fsto_channel_start(0, false, nullptr), 0);
        context = visualContextCreate();

        // When the first pictures come the coprocessor is busy, which must not last.
        request live(FSTO_LIVE);
        live.submit(fsto_endless);
        dsp::set_fate_rule([](auto) { return dsp::fate{.refused = true}; });
        kernel::advance(500);
        dsp::set_fate_rule(nullptr);
    }
    void TearDown() override {
        // Requests local to the test are already destroyed here; this halt catches what the driver
        // still has.
        request(FSTO_HALT).finish();
        // Gives buffers on their way time to return before they are counted.
        kernel::advance(500);
        int in_use = 0;
        dispbuff_get_stats(nullptr, &in_use, nullptr);
        EXPECT_EQ(in_use, 0);
        take_screen();
    }

    // A request for a segment of a quad, which notes how it ends.
    struct request : fsto_request {
        // Places segments in two columns of 352 by 256: segment 3 is at 352, 256 and segment 5 at
        // 352, 512.
        explicit request(int operation, int segment = 0, int camera = 1) {
            display = {.operation = operation,
                       .camera = camera,
                       .segment = segment,
                       .x = segment % 2 * 352,
                       .y = segment / 2 * 256,
                       .width = 352,
                       .height = 256};
            // A plain function pointer can't capture, so the callback finds its object by casting
            // the base that the driver hands back.
            callback = [](int, fsto_request *self) {
                auto &me = static_cast<request &>(*self);
                EXPECT_FALSE(me.over) << "a request that is over";
                me.statuses.push_back(me.status);
                me.over = me.is_last;
                if (me.over) ended.push_back(&me);
            };
        }
        // Only pointers are taken; the coded picture has to stay until the request is over.
        request(const coded &coded_picture, int segment) : request(FSTO_DECOMPRESS, segment) {
            picture = &coded_picture.header;
            data = coded_picture.data.get();
            length = coded_picture.header.size;
        }
        // The driver would go on writing to a request that no longer exists, so one still under
        // way is ended first. The halt made here is over after `finish`, so its own destructor
        // doesn't start another.
        ~request() {
            if (!over && status > 0) request(FSTO_HALT).finish();
        }
        void submit(int repeats = 1) { EXPECT_EQ(fsto_submit_request(0, this, repeats), 0); }

        // Until it is over.
        std::vector<int> finish() {
            submit();
            // Lets the tasks do what they can without waiting out a delay: a decoder slowed down
            // by a fate rule isn't finished after this.
            kernel::settle();
            EXPECT_TRUE(over);
            return statuses;
        }

        std::vector<int> statuses;
        bool over = false;
    };

    // Shared by all tests and never emptied by the fixture. Entries may point to requests that are
    // gone, so a test clears it first and then only compares addresses.
    static inline std::vector<const request *> ended; // in this order
    static inline std::string wall;
    static inline visual_context context;
};

TEST_F(Framestore, ACodedPictureFillsItsSegment) {
    const coded picture(nullptr, codec::jpeg, context, {90, 90, 90, 90});
    request shows(picture, 3);
    shows.private_area = {.left = 250, .top = 500, .right = 501, .bottom = 1000};
    shows.timestamp = 1234;
    EXPECT_EQ(shows.finish(), std::vector{0});
    const auto seen = take_screen();
    ASSERT_EQ(seen.size(), 1U);
    EXPECT_EQ(seen[0].segment, 3);
    EXPECT_EQ(seen[0].shown, (disp_area{.x = 8 + 352, .y = 32 + 256, .width = 352, .lines = 256}));
    // The zone is in thousandths of the picture. Its left edge is 352 * 250 / 1000 = 88; its right
    // edge, 352 * 501 / 1000 = 176.35, is widened to 178, so 90 pixels are covered. Hiding too
    // much is accepted here, too little isn't.
    EXPECT_EQ(seen[0].private_area,
              (disp_area{.x = 360 + 88, .y = 288 + 128, .width = 90, .lines = 128}));
    EXPECT_EQ(seen[0].timestamp, 1234U);
    // Coding loses a little, hence the tolerance.
    EXPECT_NEAR(seen[0].colour[0], 90, 2);
}

TEST_F(Framestore, EachSegmentDecodesItsOwnStream) {
    constexpr std::array<std::array<int, 4>, 3> levels = {{
        {40, 40, 40, 40},
        {50, 50, 50, 50},
        {60, 60, 60, 60},
    }};
    // Both streams are coded in advance, each by its own encoder, and then shown in turns.
    std::deque<coded> live;
    std::deque<coded> replay;
    for (std::deque<coded> *const stream : {&live, &replay}) {
        cw_encoder *const encoder = cw_encoder_open(codec::h264, width, height, context, 50);
        for (std::array<int, 4> level : levels) {
            // The replay is brighter by 100, so a picture decoded with the other stream's state
            // would stand out.
            if (stream == &replay)
                for (int &each : level) each += 100;
            stream->emplace_back(encoder, codec::h264, context, level);
        }
        cw_encoder_close(encoder);
    }
    for (int n = 0; n < 2; ++n) {
        EXPECT_EQ(request(live[n], 0).finish(), std::vector{0});
        EXPECT_EQ(request(replay[n], 1).finish(), std::vector{0});
        const auto seen = take_screen();
        EXPECT_NEAR(seen.at(0).colour[0], levels[n][0], 3);
        EXPECT_NEAR(seen.at(1).colour[0], 100 + levels[n][0], 3);
    }
    // The third picture follows the two that segment 0 has decoded, but it now claims another
    // camera. The decoder's state counts for one camera only, so the picture fails.
    request other_camera(live[2], 0);
    other_camera.display.camera = 2;
    EXPECT_EQ(other_camera.finish(), std::vector{-4}) << "it builds on pictures that aren't there";
    // A halt also ends the stream of segment 1: even its proper next picture is refused
    // afterwards.
    request(FSTO_HALT).finish();
    EXPECT_EQ(request(replay[2], 1).finish(), std::vector{-4}) << "some may have been left out";
    EXPECT_TRUE(take_screen().empty());
}

TEST_F(Framestore, OnePictureASecondIsEnoughWhileNobodyLooks) {
    request live(FSTO_LIVE, 0, 1);
    live.submit(fsto_endless);
    // Each repeat of a live request calls back once, so new statuses count pictures.
    const auto pictures_in = [&](int ms) {
        const std::size_t before = live.statuses.size();
        kernel::advance(ms);
        return static_cast<int>(live.statuses.size() - before);
    };
    chip::write32(videoout::watched_register, 0);
    // Of 100 possible pictures at least 90 come: the rate isn't lowered as soon as the register
    // says that nobody looks.
    EXPECT_GE(pictures_in(4000), 90) << "he may look again";
    kernel::advance(2500);
    // Now 6.5 seconds have gone by, and 8 seconds bring about 8 pictures.
    EXPECT_NEAR(pictures_in(8000), 8, 1);
    chip::write32(videoout::watched_register, 1);
    // The slow rhythm may take up to a second to notice that somebody looks again.
    kernel::advance(1100);
    EXPECT_GE(pictures_in(1000), 24);
    // Pictures left out to save work aren't reported as failures.
    EXPECT_EQ(std::ranges::count(live.statuses, 0), std::ssize(live.statuses));
}

TEST_F(Framestore, CamerasAreFollowedAtFullRateUntilTheyAreHalted) {
    request live(FSTO_LIVE, 0, 1);
    // The same camera in another segment: both requests run side by side, as a live request
    // replaces only the one of its own segment.
    request again(FSTO_LIVE, 1, 1);
    live.submit(fsto_endless);
    again.submit(10);
    kernel::advance(500);
    take_screen();
    const std::size_t before = live.statuses.size();
    kernel::advance(4000);
    // 4000 ms at 40 ms make 100 pictures; two may be missing.
    EXPECT_GE(live.statuses.size() - before, 98U);
    EXPECT_EQ(again.statuses, std::vector(10, 0));
    EXPECT_TRUE(again.over);
    request halt(FSTO_HALT_CAMERA, 0, 1);
    halt.submit();
    kernel::settle();
    // Halting adds one last call with -3 after the calls for pictures shown.
    EXPECT_EQ(live.statuses.back(), -3);
    EXPECT_TRUE(live.over && halt.over);
    // Drops what was shown before the halt, so that anything found a second later came after it.
    take_screen();
    kernel::advance(1000);
    EXPECT_TRUE(take_screen().empty());
}

TEST_F(Framestore, LivePicturesLeaveRecordingAndViewersTheirs) {
    request live(FSTO_LIVE, 0, 1);
    live.submit(fsto_endless);
    const watched_stream recorded(
        {.camera = 2, .priority = 0, .interval = 450, .resolution = RES_4CIF, .target = 30'000});
    const watched_stream viewed({.camera = 1,
                                 .priority = 2,
                                 .stream = 1,
                                 .interval = 40,
                                 .resolution = RES_CIF,
                                 .target = 10'000});
    viewer recording(recorded, 100);
    viewer viewing(viewed, 1000);
    kernel::advance(9'000);
    // 9000 / 450 gives 20 recorded pictures, of which one may still be under way.
    EXPECT_GE(recording.read().size(), 19U);
    EXPECT_GT(take_screen().size(), 100U);
    EXPECT_GT(viewing.read().size(), 100U);
}

TEST_F(Framestore, APulledCameraSaysSoAndComesBack) {
    request live(FSTO_LIVE, 0, 2);
    live.submit(fsto_endless);
    // The first round only proves that the camera works; the file is moved away in the second and
    // back in the third.
    for (const bool is_there : {true, false, true}) {
        if (!is_there) std::filesystem::rename(wall, wall + ".away");
        if (is_there && std::filesystem::exists(wall + ".away"))
            std::filesystem::rename(wall + ".away", wall);
        kernel::advance(1000);
        // The second before this lets the change take effect. What is counted afterwards must be
        // all of one kind, and the request goes on without being submitted again.
        live.statuses.clear();
        take_screen();
        kernel::advance(1000);
        ASSERT_FALSE(live.statuses.empty());
        EXPECT_EQ(live.statuses, std::vector(live.statuses.size(), is_there ? 0 : -2));
        EXPECT_EQ(take_screen().empty(), !is_there);
    }
    hw_config.codecs = 2; // an only one has all cameras
    set_sysvar("rec_chan[1]", "0");
    kernel::advance(5000);
    EXPECT_EQ(live.statuses.back(), -2) << "it is switched off";
    set_sysvar("rec_chan[1]", "1");
    hw_config.codecs = 1;
    kernel::advance(1000);
    EXPECT_EQ(live.statuses.back(), 0);
}

TEST_F(Framestore, RefusedRequestsNeverCallBack) {
    const coded picture(nullptr, codec::jpeg, context, {90, 90, 90, 90});
    pic_struct text = picture.header;
    text.vid_format = PIC_MODE_XML;
    // Every case starts from a request for a coded picture that would be accepted, and `change`
    // spoils it. -3 comes from a channel without a driver, -1 from a bad repeat count, which
    // includes endless for a coded picture, and -4 from bad contents.
    const struct {
        int result;
        int framestore;
        int repeats;
        std::function<void(request &)> change;
    } cases[] = {
        {-3, 99, 1, [](request &) {}},
        {-1, 0, 0, [](request &) {}},
        {-1, 0, fsto_endless, [](request &) {}},
        {-4, 0, 1, [](request &one) { one.display.operation = 5; }},
        {-4, 0, 1, [](request &one) { one.display.segment = fsto_segments; }},
        {-4, 0, 1, [](request &one) { one.display.width = 0; }},
        {-4, 0, 1, [](request &one) { one.display.x = 1 << 30; }},
        {-4, 0, 1, [](request &one) { one.data = nullptr; }},
        {-4, 0, 1, [](request &one) { one.length = 3; }},
        {-4, 0, 1, [&](request &one) { one.picture = &text; }},
        {-4, 0, 1, [](request &one) { one.display = {.operation = FSTO_LIVE, .camera = 5}; }},
    };
    for (const auto &[result, framestore, repeats, change] : cases) {
        request one(picture, 0);
        change(one);
        EXPECT_EQ(fsto_submit_request(framestore, &one, repeats), result);
        kernel::settle();
        EXPECT_TRUE(one.statuses.empty());
    }
    request twice(FSTO_LIVE);
    twice.submit(fsto_endless);
    // The same object can't be queued twice; it is free again only after its last call.
    EXPECT_EQ(fsto_submit_request(0, &twice, 1), -5) << "it is under way";
}

TEST_F(Framestore, GoesOnAfterPictureMemoryRanOut) {
    const coded picture(nullptr, codec::jpeg, context, {90, 90, 90, 90});
    request live(FSTO_LIVE, 0);
    live.submit(fsto_endless);
    std::vector<DISP_BUFF *> taken;
    // Takes buffers of this size until none is left.
    while (DISP_BUFF *const buffer = dispbuff_allocate_size(dispbuff_segment_size))
        taken.push_back(buffer);
    // Decoding needs a buffer for its result, so the request ends as not shown instead of waiting
    // for one.
    EXPECT_EQ(request(picture, 1).finish(), std::vector{-1});
    // The live request finds no memory for half a second, and must neither end nor stop for good.
    kernel::advance(500);
    for (DISP_BUFF *const buffer : taken) dispbuff_free(buffer, false);
    EXPECT_EQ(request(picture, 1).finish(), std::vector{0});
    take_screen();
    kernel::advance(1000);
    EXPECT_GT(take_screen().size(), 20U);
}

TEST_F(Framestore, AHaltWaitsForTheDecoderAndLaterRequestsForTheHalt) {
    const coded picture(nullptr, codec::jpeg, context, {90, 90, 90, 90});
    // Keeps the decoder busy for 100 ms with each job, so that the halt meets work it can't take
    // back.
    dsp::set_fate_rule([](auto) { return dsp::fate{.delay_ms = 100}; });
    // The driver holds the addresses of these requests; a deque doesn't move its elements when it
    // grows.
    std::deque<request> before;
    for (int segment = 0; segment < 4; ++segment) before.emplace_back(picture, segment).submit(2);
    request live(FSTO_LIVE, 0);
    request halt(FSTO_HALT);
    request later(picture, 1);
    live.submit(fsto_endless);
    kernel::settle();
    ended.clear();
    halt.submit();
    later.submit();
    kernel::settle();
    EXPECT_FALSE(halt.over);
    // Accepted, but waiting for the halt's end: FSTO_AFTER_HALT.
    EXPECT_EQ(later.status, 9);
    dsp::set_fate_rule(nullptr);
    kernel::advance(1000);
    // One call, although two repeats were asked for: a halt ends all that remain at once.
    for (const request &each : before) EXPECT_EQ(each.statuses, std::vector{-3});
    EXPECT_EQ(live.statuses, std::vector{-3});
    EXPECT_EQ(later.statuses, std::vector{0});
    // Four coded pictures, the live request, the halt and the later one make 7. The five halted
    // ones come in any order, but before the halt itself.
    ASSERT_EQ(ended.size(), 7U);
    EXPECT_EQ(ended[5], &halt);
    EXPECT_EQ(ended[6], &later);
    EXPECT_EQ(take_screen().size(), 1U) << "nothing halted is shown";
}

TEST_F(Framestore, NothingOlderIsSeenAfterAClear) {
    const coded picture(nullptr, codec::jpeg, context, {90, 90, 90, 90});
    request(picture, 0).finish();
    // Accepted, though the picture may not go out again right away: after both calls there are two
    // pictures, the original and one repeat.
    EXPECT_EQ(fsto_scale_reenqueue(0, 0), 0);
    kernel::advance(50);
    EXPECT_EQ(fsto_scale_reenqueue(0, 0), 0);
    kernel::settle();
    EXPECT_EQ(take_screen().size(), 2U) << "once more, but not at once";
    // Keeps `shown` in the decoder while the clear overtakes it.
    dsp::set_fate_rule([](auto) { return dsp::fate{.delay_ms = 50}; });
    request shown(picture, 0);
    shown.submit();
    kernel::settle();
    request clear(FSTO_CLEAR, 0);
    clear.display.overlay_plane = 1;
    // Doesn't wait for the decoder, which still has 50 ms to go.
    EXPECT_EQ(clear.finish(), std::vector{0});
    dsp::set_fate_rule(nullptr);
    kernel::advance(500);
    // It counts as done, though its picture came too late to be seen after the clear.
    EXPECT_EQ(shown.statuses, std::vector{0});
    const auto seen = take_screen();
    ASSERT_EQ(seen.size(), 1U);
    EXPECT_TRUE(seen[0].mode & DISPLAY_CLEAR);
    EXPECT_EQ(seen[0].plane, 1) << "pictures in front of it stay";
    // After a clear the segment has no picture left that could be scaled again.
    EXPECT_EQ(fsto_scale_reenqueue(0, 0), -1);
}

TEST_F(Framestore, ALensDoesntMixThePicturesOfTwoFields) {
    DISP_BUFF *const picture = dispbuff_allocate_size(std::size_t{2} * width * height);
    picture->width = width;
    picture->lines = height;
    picture->stride = 2 * width;
    // Even lines are 60 and odd ones 200, so scaling across both fields would give something in
    // between.
    for (int y = 0; y < height; ++y)
        std::memset(picture->img_buff + y * picture->stride, y % 2 == 0 ? 60 : 200,
                    static_cast<std::size_t>(picture->stride));
    // The driver owns the buffer now; null at the end of the test lets it go, which TearDown's
    // count relies on.
    fsto_set_substitute(0, 1, picture);
    fsto_set_lens(0, 0, {.type = 1, .ratio = 2});
    request live(FSTO_LIVE, 0, 1);
    live.submit();
    kernel::advance(500);
    const auto seen = take_screen();
    ASSERT_FALSE(seen.empty());
    // Exactly 60, without tolerance: a substitute is never coded, and only the even field may be
    // used.
    EXPECT_EQ(seen[0].colour[0], 60);
    EXPECT_EQ(seen[0].quadrants, (std::array{60, 60, 60, 60}));
    fsto_set_lens(0, 0, {});
    fsto_set_substitute(0, 1, nullptr);
}

TEST_F(Framestore, LivePicturesAreHeldReplacedAndSubstituted) {
    request first(FSTO_LIVE, 0, 1);
    request held(FSTO_LIVE, 1, 2);
    held.display.hold = true;
    first.submit(fsto_endless);
    held.submit(3);
    kernel::advance(500);
    // FSTO_ON_HOLD. Pictures that are held back don't use up repeats, so all three are still to
    // come.
    EXPECT_EQ(held.status, 1);
    EXPECT_TRUE(held.statuses.empty());
    EXPECT_EQ(fsto_set_hold(0, &first, true), 0);
    EXPECT_EQ(fsto_set_hold(0, &held, false), 0);
    kernel::advance(500);
    EXPECT_EQ(held.statuses, std::vector(3, 0));
    take_screen();
    kernel::advance(500);
    // `first` is on hold and `held` has had its three repeats, so nothing is left to show.
    EXPECT_TRUE(take_screen().empty());

    request second(FSTO_LIVE, 0, 2);
    second.submit(fsto_endless);
    kernel::advance(500);
    // A request on hold is replaced like any other, and hears of it.
    EXPECT_EQ(first.statuses.back(), -3);
    EXPECT_GT(take_screen().back().colour[2], 200) << "a red wall";

    // Far smaller than the segment, so it has to be scaled up. All bytes are 128, which makes luma
    // and both colours equal.
    DISP_BUFF *const gray = dispbuff_allocate_size(2 * 32 * 16);
    gray->width = 32;
    gray->lines = 16;
    gray->stride = 64;
    std::memset(gray->img_buff, 128, gray->size);
    EXPECT_EQ(fsto_set_substitute(0, 2, gray), 0);
    kernel::advance(200);
    EXPECT_EQ(take_screen().back().colour, (std::array{128, 128, 128}));
    EXPECT_EQ(fsto_set_substitute(0, 2, nullptr), 0);
}

TEST_F(Framestore, SegmentsShowTheirViewOfAPicture) {
    const coded picture(nullptr, codec::jpeg, context, {40, 90, 140, 190});
    fsto_enable_zoom(true);
    const disp_area top_left{.x = 8, .y = 32, .width = 352, .lines = 256};
    const disp_area top_right{.x = 360, .y = 32, .width = 352, .lines = 256};
    const disp_area bottom_left{.x = 8, .y = 288, .width = 352, .lines = 256};
    const disp_area everything{.x = 8, .y = 32, .width = 704, .lines = 512};
    // Mirrors swap columns or rows of the four levels, and the hidden area goes with them. At 50
    // percent one quadrant can fill the segment: the top left one is then hidden entirely, the top
    // right one not at all. With a lens no area is handed on; the zone is painted black instead,
    // which is the 16.
    const struct {
        const char *across;
        const char *down;
        std::array<int, 3> zoom; // in percent, and its place
        int lens;
        std::array<int, 4> quadrants;
        disp_area hidden;
    } cases[] = {
        {"0", "0", {100, 50, 50}, 0, {40, 90, 140, 190}, top_left},
        {"1", "0", {100, 50, 50}, 0, {90, 40, 190, 140}, top_right},
        {"0", "1", {100, 50, 50}, 0, {140, 190, 40, 90}, bottom_left},
        {"0", "0", {50, 0, 0}, 0, {40, 40, 40, 40}, everything},
        {"0", "0", {50, 100, 0}, 0, {90, 90, 90, 90}, {}},
        {"0", "0", {50, 50, 50}, 1, {16, 90, 140, 190}, {}},
    };
    for (const auto &[across, down, zoom, lens, quadrants, hidden] : cases) {
        set_sysvar("vout_mirror_h_cam_mask[0]", across);
        set_sysvar("vout_mirror_v_cam_mask[0]", down);
        fsto_set_zoom(0, zoom[0], zoom[1], zoom[2]);
        EXPECT_EQ(fsto_set_lens(0, 0, {.type = lens}), 0);
        for (const int size : {1, 2}) { // a whole frame, and a segment that gets by with a field
            SCOPED_TRACE(testing::Message() << across << down << zoom[0] << lens << '/' << size);
            request shows(picture, 0);
            shows.display.width = 704 / size;
            shows.display.height = 512 / size;
            // The other two edges keep their defaults; in the unmirrored case this covers the top
            // left quarter.
            shows.private_area = {.left = 500, .top = 500};
            EXPECT_EQ(shows.finish(), std::vector{0});
            const auto seen = take_screen().at(0);
            for (int n = 0; n < 4; ++n) EXPECT_NEAR(seen.quadrants[n], quadrants[n], 3) << n;
            disp_area expected = hidden;
            // The table holds areas for the full size. At half size 360 becomes 8 + (360 - 8) / 2
            // = 184.
            if (hidden.width > 0)
                expected = {.x = 8 + (hidden.x - 8) / size,
                            .y = 32 + (hidden.y - 32) / size,
                            .width = hidden.width / size,
                            .lines = hidden.lines / size};
            EXPECT_EQ(seen.private_area, expected);
            // At 100 percent a segment of 256 lines gets by with one field of 288. At 50 percent
            // that field has only 144 lines to offer, so both fields are used and need
            // deinterlacing. With a lens it isn't asked for.
            EXPECT_EQ((seen.mode & DISPLAY_DEINTERLACE) != 0,
                      lens == 0 && (size == 1 || zoom[0] < 100));
        }
    }
    fsto_enable_zoom(false);
    set_sysvar("vout_mirror_v_cam_mask[0]", "1");
    coded text(nullptr, codec::jpeg, context, {40, 90, 140, 190});
    // Marks a picture that no camera took; mirrors leave it as it is, so 40 stays at the top left
    // and not 140.
    text.header.flags |= PIC_FROM_FILE;
    EXPECT_EQ(fsto_set_lens(0, 0, {}), 0);
    EXPECT_EQ(request(text, 0).finish(), std::vector{0});
    EXPECT_NEAR(take_screen().at(0).quadrants[0], 40, 3) << "a message stands on its head";
    set_sysvar("vout_mirror_v_cam_mask[0]", "0");
    EXPECT_EQ(fsto_set_lens(0, 0, {}), 0);
}

TEST_F(Framestore, FollowersHearWhatSegmentsShow) {
    const coded picture(nullptr, codec::jpeg, context, {90, 90, 90, 90});
    // Static, because functions without captures can't reach a local variable.
    static std::string heard;
    constexpr std::array<fsto_scale_callback, 5> followers = {
        [](int, int, const fsto_scale_info &, void *) { heard += '1'; },
        [](int, int, const fsto_scale_info &, void *) { heard += '2'; },
        [](int, int, const fsto_scale_info &info, void *) { heard += std::to_string(info.width); },
        [](int, int, const fsto_scale_info &, void *) { heard += '4'; },
        [](int, int, const fsto_scale_info &, void *) { heard += '5'; },
    };
    // Four may follow at a time, so the fifth is refused.
    for (const fsto_scale_callback each : followers)
        EXPECT_EQ(fsto_channel_set_scale_callback(0, each, nullptr), each == followers[4] ? -1 : 0);
    EXPECT_EQ(fsto_remove_scale_callback(0, followers[1]), 0);
    EXPECT_EQ(fsto_remove_scale_callback(0, followers[1]), -1);
    // No other test here uses segment 5, so the first picture is a change and the second, being
    // the same, isn't.
    for (int n = 0; n < 2; ++n) request(picture, 5).finish();
    // One round of calls in the order of registration: 1, then the width 352, then 4. The second
    // was removed and the fifth never accepted.
    EXPECT_EQ(heard, "13524") << "only when something changes";
    fsto_scale_info info;
    EXPECT_EQ(fsto_channel_seg_scale_info(0, 5, &info), 0);
    EXPECT_EQ(info.source_width, width);
    EXPECT_EQ(info.zoom, 1000);
    EXPECT_EQ(fsto_channel_seg_scale_info(0, fsto_segments, &info), -1);
    // The list outlasts the test, so whoever still follows has to leave.
    for (const int n : {0, 2, 3}) EXPECT_EQ(fsto_remove_scale_callback(0, followers[n]), 0);
}

} // namespace

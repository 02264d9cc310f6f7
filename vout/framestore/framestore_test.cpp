// From requests to what the display gets, for which a stand-in is here.
#include "vout/framestore/framestore_driver.h"

#include "capture/codecs/codecs.h"
#include "capture/dispbuff/dispbuff.h"
#include "tests/support/cameras.h"
#include "tests/support/home.h"
#include "vout/display/display.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace {

// What came to the display, with the colour in the middle: luma, blue, red.
struct shown_picture {
    int segment;
    std::uint32_t mode;
    disp_area shown;
    disp_area private_area;
    std::uint32_t timestamp;
    std::array<int, 3> colour;
};
std::mutex lock;
std::vector<shown_picture> screen;

} // namespace

int display_enqueue(int, DISP_BUFF *buffer, int segment, int) {
    shown_picture one{.segment = segment,
                      .mode = buffer->display_mode,
                      .shown = buffer->shown,
                      .private_area = buffer->private_area,
                      .timestamp = buffer->timestamp,
                      .colour = {}};
    if (buffer->img_buff != nullptr) {
        const auto *const pixel = reinterpret_cast<const std::uint8_t *>(buffer->img_buff) +
                                  buffer->stride * (buffer->lines / 2) + (buffer->width & ~3);
        one.colour = {pixel[1], pixel[0], pixel[2]};
    }
    {
        const std::lock_guard hold(lock);
        screen.push_back(one);
    }
    dispbuff_free(buffer, false);
    return 0;
}

namespace {

std::vector<shown_picture> take_screen() {
    const std::lock_guard hold(lock);
    return std::exchange(screen, {});
}

constexpr int width = 704;
constexpr int height = 576;

// A coded picture of one level of gray, in shared memory.
class coded {
  public:
    coded(cw_encoder *encoder, codec kind, visual_context context, int level) {
        image_descriptor *const gray = image_create(width, height, 0, image_format::ycc420);
        std::memset(gray->planes[0], level, width * height);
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
        header.vid_format = kind == codec::jpeg ? PIC_MODE_JPEG_411
                            : frame.key         ? PIC_MODE_H264_I
                                                : PIC_MODE_H264_P;
    }
    static constexpr std::size_t room = 100'000;
    std::unique_ptr<std::byte, void (*)(void *)> data{
        static_cast<std::byte *>(chip::arena_allocate(room)), chip::arena_free};
    pic_struct header{};
};

class Framestore : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        static test_home home("[cameras]\ncamera1 = scene\ncamera2 = picture wall.ppm\n"
                              "camera3 = none\ncamera4 = none\n");
        std::ofstream(home.path() + "/wall.ppm")
            << "P3 2 2 255  250 0 0  250 0 0  250 0 0  250 0 0\n";
        wall = home.path() + "/wall.ppm";
        start_cameras();
        fsto_channel_register(0, &fsto_cw_ops);
        fsto_request early{.display = {.operation = FSTO_HALT}};
        EXPECT_EQ(fsto_submit_request(0, &early, 1), -2);
        ASSERT_EQ(fsto_channel_start(0, false, nullptr), 0);
        context = visualContextCreate();
    }
    void TearDown() override {
        kernel::advance(500);
        int in_use = 0;
        dispbuff_get_stats(nullptr, &in_use, nullptr);
        EXPECT_EQ(in_use, 0);
        take_screen();
    }

    // A request for a segment of a quad, which notes how it ends.
    struct request : fsto_request {
        explicit request(int operation, int segment = 0, int camera = 1) {
            display = {.operation = operation,
                       .camera = camera,
                       .segment = segment,
                       .x = segment % 2 * 352,
                       .y = segment / 2 * 256,
                       .width = 352,
                       .height = 256};
            callback = [](int, fsto_request *self) {
                auto &me = static_cast<request &>(*self);
                EXPECT_FALSE(me.over) << "a request that is over";
                me.statuses.push_back(me.status);
                me.over = me.is_last;
            };
        }
        request(const coded &coded_picture, int segment) : request(FSTO_DECOMPRESS, segment) {
            picture = &coded_picture.header;
            data = coded_picture.data.get();
            length = coded_picture.header.size;
        }
        ~request() {
            if (over || statuses.empty()) return;
            request halt(FSTO_HALT);
            halt.submit();
            kernel::settle();
            EXPECT_TRUE(halt.over && over);
        }
        void submit(int repeats = 1) { EXPECT_EQ(fsto_submit_request(0, this, repeats), 0); }

        std::vector<int> statuses;
        bool over = false;
    };

    static inline std::string wall;
    static inline visual_context context;
};

TEST_F(Framestore, ACodedPictureFillsItsSegment) {
    const coded picture(nullptr, codec::jpeg, context, 90);
    request shows(picture, 3);
    shows.private_area = {.left = 250, .top = 500, .right = 501, .bottom = 1000};
    shows.timestamp = 1234;
    shows.submit();
    kernel::settle();
    EXPECT_EQ(shows.statuses, std::vector{0});
    EXPECT_TRUE(shows.over);
    const auto seen = take_screen();
    ASSERT_EQ(seen.size(), 1U);
    EXPECT_EQ(seen[0].segment, 3);
    EXPECT_EQ(seen[0].shown, (disp_area{.x = 8 + 352, .y = 32 + 256, .width = 352, .lines = 256}));
    EXPECT_EQ(seen[0].private_area,
              (disp_area{.x = 360 + 88, .y = 288 + 128, .width = 90, .lines = 128}));
    EXPECT_EQ(seen[0].timestamp, 1234U);
    EXPECT_NEAR(seen[0].colour[0], 90, 2);
}

TEST_F(Framestore, CamerasAreFollowedAtFullRateUntilTheyAreHalted) {
    request live(FSTO_LIVE, 0, 1);
    request again(FSTO_LIVE, 1, 1);
    live.submit(fsto_endless);
    again.submit(10);
    kernel::advance(500);
    take_screen();
    const std::size_t before = live.statuses.size();
    kernel::advance(4000);
    EXPECT_GE(live.statuses.size() - before, 98U);
    EXPECT_EQ(again.statuses, std::vector(10, 0));
    EXPECT_TRUE(again.over);
    request halt(FSTO_HALT_CAMERA, 0, 1);
    halt.submit();
    kernel::settle();
    EXPECT_EQ(live.statuses.back(), -3);
    EXPECT_TRUE(live.over && halt.over);
    take_screen();
    kernel::advance(1000);
    EXPECT_TRUE(take_screen().empty());
}

TEST_F(Framestore, APulledCameraSaysSoAndComesBack) {
    request live(FSTO_LIVE, 0, 2);
    live.submit(fsto_endless);
    for (const bool is_there : {true, false, true}) {
        if (!is_there) std::filesystem::rename(wall, wall + ".away");
        if (is_there && std::filesystem::exists(wall + ".away"))
            std::filesystem::rename(wall + ".away", wall);
        kernel::advance(1000);
        live.statuses.clear();
        take_screen();
        kernel::advance(1000);
        ASSERT_FALSE(live.statuses.empty());
        EXPECT_EQ(live.statuses, std::vector(live.statuses.size(), is_there ? 0 : -2));
        EXPECT_EQ(take_screen().empty(), !is_there);
    }
}

} // namespace

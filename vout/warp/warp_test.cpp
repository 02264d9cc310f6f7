#include "vout/warp/warp.h"

#include "platform/dsp/protocol.h"
#include "runtime/bytes/bytes.h"
#include "tests/support/coprocessor.h"

#include <atomic>

#include <gtest/gtest.h>

namespace {

// Luma tells the column, and in the second field it is higher by 100.
owned_image make_source(int width, int height) {
    owned_image made(image_create(width, height, 0, image_format::ycc422i));
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            auto *const pixel = static_cast<std::uint8_t *>(made->planes[0]) + 2 * (y * width + x);
            pixel[0] = 128;
            pixel[1] = static_cast<std::uint8_t>(20 + x / 2 + (y % 2 == 0 ? 0 : 100));
        }
    return made;
}

int luma(const image_descriptor &picture, int x, int y) {
    return static_cast<std::uint8_t *>(picture.planes[0])[2 * (y * picture.stride + x) + 1];
}

std::atomic<int> maps_made;

class Warp : public testing::Test {
  protected:
    static void SetUpTestSuite() { ASSERT_EQ(start_coprocessor(), 0); }
    void TearDown() override { dsp::set_fate_rule(nullptr); }

    const owned_image source = make_source(200, 100);
    const owned_image output{image_create(100, 50, 0, image_format::ycc422i)};
};

TEST_F(Warp, WindowsAreZoomedAndMirroredWithinThePicture) {
    struct {
        warp_window window;
        int left, right; // columns of the source
    } const cases[] = {
        {warp_whole(*source, *output), 0, 198},
        {{.zoom_x = 1, .zoom_y = 1}, 50, 148},
        {{.x = -20, .zoom_x = 1, .zoom_y = 1}, 30, 128},
        {{.x = 1000, .y = -1000, .zoom_x = 1, .zoom_y = 1}, 100, 198}, // stops at the edge
        {{.zoom_x = 9, .zoom_y = 9}, 0, 198},
    };
    for (const auto &[window, left, right] : cases) {
        ASSERT_EQ(warp_zoom(*source, *output, window, warp_fields::one), 0);
        EXPECT_NEAR(luma(*output, 0, 20), 20 + left / 2, 1);
        EXPECT_NEAR(luma(*output, 99, 20), 20 + right / 2, 1);
        ASSERT_EQ(warp_mirror(*source, *output, window, warp_fields::one), 0);
        EXPECT_NEAR(luma(*output, 99, 20), 20 + left / 2, 1);
        EXPECT_NEAR(luma(*output, 0, 20), 20 + right / 2, 1);
    }
    // Each field by itself.
    ASSERT_EQ(warp_zoom(*source, *output, warp_whole(*source, *output), warp_fields::apart), 0);
    EXPECT_NEAR(luma(*output, 0, 20), 20, 1);
    EXPECT_NEAR(luma(*output, 0, 21), 120, 1);
}

TEST_F(Warp, ALensViewKeepsItsMapUntilSomethingChanges) {
    dsp::set_fate_rule([](std::span<const std::byte> request) {
        const bool is_map =
            bytes::load_le16(&request[dsp::call_header::subsystem]) == dsp::subsystem::warping &&
            bytes::load_le16(&request[dsp::call_header::number]) == dsp::call_map_lens;
        if (is_map) ++maps_made;
        return dsp::fate{};
    });
    const fsto_lens ceiling = {.type = 2, .ratio = 1};
    fsto_lens lens = {.type = 1, .ratio = 1};
    warp_state_ref state;
    const auto maps_for = [&](warp_view &view) {
        maps_made = 0;
        EXPECT_EQ(warp_lens(state, *source, *output, lens, view), 0);
        return maps_made.load();
    };
    warp_view view = {.pan = 100};
    EXPECT_EQ(maps_for(view), 1);
    EXPECT_EQ(maps_for(view), 0);
    view.pan = 101; // an unsteady hand
    EXPECT_EQ(maps_for(view), 0);
    EXPECT_EQ(view.pan, 100);
    view.pan = 110;
    EXPECT_EQ(maps_for(view), 1);
    view.zoom_x = 2;
    EXPECT_EQ(maps_for(view), 1);
    lens = ceiling;
    view.tilt = 1500;
    EXPECT_EQ(maps_for(view), 1);
    EXPECT_EQ(view.tilt, 900) << "the lens shows no more";
    view.tilt = 1500;
    EXPECT_EQ(maps_for(view), 0);
    EXPECT_EQ(view.tilt, 900);

    const owned_image larger{image_create(120, 60, 0, image_format::ycc422i)};
    EXPECT_EQ(warp_lens(state, *source, *larger, lens, view), 0);
}

} // namespace

#include "vout/framestore/framestore.h"

#include <gtest/gtest.h>

namespace {

TEST(FramestoreChannels, RequestsGoToTheDriverOfTheirCodec) {
    static const fsto_ops first = {.submit = [](int, fsto_request *, int) { return 100; }};
    static const fsto_ops second = {
        .submit = [](int channel, fsto_request *, int repeats) { return channel + repeats; }};
    EXPECT_EQ(fsto_channel_register(16, &first), -1);
    fsto_channel_register(0, &first);
    fsto_channel_register(1, &second);
    fsto_request request;
    EXPECT_EQ(fsto_submit_request(0, &request, 1), 100);
    EXPECT_EQ(fsto_submit_request(2, &request, 1), -3);
    request.codec = 1;
    EXPECT_EQ(fsto_submit_request(2, &request, 5), 7);
    request.codec = 99;
    EXPECT_EQ(fsto_submit_request(0, &request, 1), -3);
}

TEST(FramestoreChannels, TellsOnceThatACameraIsShownDifferently) {
    const fsto_request request{.display = {.operation = FSTO_LIVE, .camera = 4, .width = 352}};
    fsto_display display;
    EXPECT_FALSE(fsto_take_cam_settings(4, 2, &display));
    for (int n = 0; n < 2; ++n) {
        fsto_store_request_params(4, 2, &request);
        EXPECT_EQ(fsto_take_cam_settings(4, 2, &display), n == 0);
        EXPECT_EQ(display.width, 352);
    }
    fsto_store_request_params(4, 2, nullptr);
    EXPECT_TRUE(fsto_take_cam_settings(4, 2, &display));
    EXPECT_EQ(display.operation, FSTO_HALT_CAMERA);
    fsto_store_request_params(33, 0, &request);
    EXPECT_FALSE(fsto_take_cam_settings(33, 0, &display));
}

TEST(FramestoreChannels, ZoomStaysWithinTheSource) {
    EXPECT_EQ(fsto_set_zoom(1, 5, 50, 50), 100);
    EXPECT_EQ(fsto_set_zoom(1, 150, 50, 50), 1000);
    fsto_zoom_window window;
    fsto_set_zoom(1, 50, 100, 0);
    EXPECT_EQ(fsto_get_zoom_window(1, 704, 512, 704, 512, &window), 1);
    EXPECT_EQ(window.scale, 1);
    fsto_enable_zoom(true);
    EXPECT_EQ(fsto_get_zoom_window(1, 704, 512, 704, 512, &window), 0);
    EXPECT_EQ(window.x, 176);
    EXPECT_EQ(window.y, -128);
    EXPECT_EQ(window.scale, 0.5);
    fsto_get_zoom_window(1, 300, 200, 704, 512, &window);
    EXPECT_EQ(window.x, 0) << "the window is larger than the source";
}

} // namespace

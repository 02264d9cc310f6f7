/*
 * Checks that the measure finds a sharp pattern and falls as it is blurred, then that the running
 * task posts its pictures once a camera's setting asks for them.
 */
#include "analytics/focus/focus.h"

#include "analytics/vmdserv/vmdserv.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/cameras.h"
#include "tests/support/home.h"

#include <gtest/gtest.h>

#include <set>
#include <string>
#include <vector>

namespace {

TEST(Focus, FallsWithEveryBitOfBlur) {
    constexpr int width = 352, height = 288;
    std::vector<std::uint8_t> picture(width * height);
    // A chequered pattern of 4 by 4 blocks fills the top right sixteenth: 264 is three quarters of
    // 352, and 72 a quarter of 288.
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            picture[static_cast<std::size_t>(y * width + x)] =
                x >= 264 && y < 72 && (x / 4 + y / 4) % 2 == 0 ? 200 : 60;
    const focus_value sharp = focus_measure(picture.data(), width, height, width);
    // A part is (352 - 2) / 4 = 87 wide, so the last column starts at 262.
    EXPECT_EQ(sharp.left, 1 + 3 * 87) << "where the pattern is";
    EXPECT_EQ(sharp.top, 1);
    EXPECT_GT(sharp.best, sharp.whole);
    int before = sharp.whole;
    for (int blur = 0; blur < 5; ++blur) {
        std::vector<std::uint8_t> next = picture;
        // Weighs each pixel with its neighbours in the row. It reads from picture and writes to
        // next, so that blurred pixels don't feed into the same pass.
        for (std::size_t i = 1; i + 1 < picture.size(); ++i)
            next[i] =
                static_cast<std::uint8_t>((picture[i - 1] + 2 * picture[i] + picture[i + 1]) / 4);
        picture = next;
        const int now = focus_measure(picture.data(), width, height, width).whole;
        EXPECT_LT(now, before) << blur;
        before = now;
    }
}

TEST(Focus, IsShownToWhoeverLooksIntoIt) {
    const test_home home;
    start_cameras();
    in_task([] {
        vidfncs_set_live_cameras(15);
        cfm_variables_create();
        cfm_process_start();
    });
    // Static, since the function below captures nothing and couldn't reach a local.
    static std::set<std::string> posted;
    vmd_stream_calls.post_picture = [](int camera, const char *name, int, int,
                                       std::span<const std::uint8_t> jpeg) {
        if (camera == 2 && !jpeg.empty()) posted.insert(name);
    };
    // Index 1 is camera 2, and 5 is both feature bits, hence the two names expected.
    set_sysvar("cfm_features_enable[1]", "5");
    kernel::advance(2000);
    EXPECT_EQ(posted, (std::set<std::string>{"ctd-rslt-img", "ctd-src-img"}));
    // Gives the task time to let go of the camera before the hook is taken away.
    set_sysvar("cfm_features_enable[1]", "0");
    kernel::advance(2000);
    vmd_stream_calls = {};
}

} // namespace

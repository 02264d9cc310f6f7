// What a guard must not see, looked for in every picture that the monitor shows.
#include "vout/decoder/decoder.h"

#include "board/dma/dma.h"
#include "cameras/resolution/resolution.h"
#include "platform/videoout/videoout.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/cameras.h"
#include "tests/support/home.h"
#include "tests/support/viewer.h"
#include "vout/config/config.h"
#include "vout/display/display.h"
#include "vout/framestore/framestore_driver.h"

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <memory>
#include <string>

#include <gtest/gtest.h>

namespace {

// How many pictures of the monitor showed the camera, and how many of them its secret.
struct sight {
    int camera = 0;
    int secret = 0;
};

// A blue wall with a red picture on it, which is nobody's business.
std::string make_wall() {
    constexpr int width = 320;
    constexpr int height = 240;
    std::string picture = "P6 320 240 255\n";
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            // The red part spans x from 121 to 199 and y from 91 to 149, about 38 to 62 percent
            // each way. An area from a third to two thirds covers it with some 4 percent to spare
            // on every side.
            const bool is_secret =
                std::abs(2 * x - width) < width / 4 && std::abs(2 * y - height) < height / 4;
            // The lengths are given because the colours contain zero bytes, at which the strings
            // would otherwise end.
            picture += is_secret ? std::string("\xfa\0\0", 3) : std::string("\0\0\xfa", 3);
        }
    return picture;
}

class PrivateArea : public testing::Test {
  protected:
    // Runs once for all tests of the suite, so the layout and the private area that one test
    // leaves are still there for the next.
    static void SetUpTestSuite() {
        // Static, so that the directory outlives this function and the wall can still be read
        // while the tests run.
        static test_home home("[cameras]\ncamera1 = picture wall.ppm\ncamera2 = none\n"
                              "camera3 = none\ncamera4 = none\n");
        std::ofstream(home.path() + "/wall.ppm") << make_wall();
        start_cameras();
        videoout::attach();
        ASSERT_EQ(dma_exec_init(), 0);
        decoder_register_vars();
        fsto_channel_register(0, &fsto_cw_ops);
        const vout_mode_geometry geometry = voutconfig_get_config(0);
        ASSERT_EQ(fsto_channel_start(0, false, &geometry), 0);
        // The -2 stands for no answer yet. The display starts in a task, and the loop below moves
        // the clock on by up to 100 steps of 10 ms to let it finish. If it doesn't, the -2 fails
        // the assertion.
        static std::atomic<int> started{-2};
        in_task([&] { started = display_init(0, geometry); });
        for (int n = 0; started == -2 && n < 100; ++n) kernel::advance(10);
        ASSERT_EQ(started, 0);
        decoder_clear_channel(0);
        cover("0");
    }
    // From a third of the picture to two thirds, or nothing.
    static void cover(const char *far_corner) {
        for (const char *name : {"privacy_zone_tlx", "privacy_zone_tly"}) set_sysvar(name, "333");
        // With "0" the far corner falls on the near one, so the area has no extent and hides
        // nothing.
        for (const char *name : {"privacy_zone_brx", "privacy_zone_bry"})
            set_sysvar(name, std::atoi(far_corner) != 0 ? far_corner : "333");
        // The change travels through the task for events to new live requests, and these need time
        // to reach the monitor.
        kernel::advance(200);
    }

    // Looks at every picture.
    sight watch(int ms) {
        // One look per 20 ms, so 200 ms give at most 10 pictures and 500 ms at most 25.
        constexpr int field_ms = 20;
        sight all;
        for (int passed = 0; passed < ms; passed += field_ms) {
            kernel::advance(field_ms);
            const auto picture = monitor.latest();
            if (picture == nullptr) continue;
            bool shows_wall = false;
            bool shows_secret = false;
            // Every fourth pixel in both directions is looked at, and a single one that is red
            // enough makes the picture count as showing the secret.
            for (unsigned y = 0; y < picture->height; y += 4)
                for (unsigned x = 0; x < picture->width; x += 4) {
                    const auto [luma, blue, red] = picture->pixel(x, y);
                    shows_secret |= red > 170;
                    shows_wall |= blue > 170;
                }
            // The wall is counted as well, because a black monitor would show no secret either and
            // prove nothing.
            all.camera += shows_wall ? 1 : 0;
            all.secret += shows_secret ? 1 : 0;
        }
        return all;
    }

    videoout::viewer monitor;
};

TEST_F(PrivateArea, IsNeverSeenWhateverTheLayout) {
    live_image_fstore(0, 0, 1);
    // Shows that the secret is found when it is open. Without this the zeros below could come from
    // a test that can't see it.
    EXPECT_GT(watch(500).secret, 5) << "as long as nothing is private";
    cover("667");
    for (int change = 0; change < 40; ++change) {
        // Steps of 5 modulo 9 give 0, 5, 1, 6, 2, 7, 3, 8, 4 and start again. Neighbours always
        // differ, and 40 changes visit each of the nine layouts at least four times.
        const int layout = change * 5 % 9;
        decoder_set_layout(0, layout);
        const int segment = change % voutconfig_get_layout_segments(0, layout);
        EXPECT_EQ(live_image_fstore(0, segment, 1), 0);
        const sight seen = watch(200);
        EXPECT_GT(seen.camera, 2) << layout << ' ' << segment;
        EXPECT_EQ(seen.secret, 0) << layout << ' ' << segment;
    }
}

TEST_F(PrivateArea, IsCoveredInCodedPicturesToo) {
    cover("667");
    const watched_stream recorded(
        {.camera = 1, .resolution = RES_4CIF, .compression = {COMPRESS_JPEG}, .target = 40000});
    img_ref coded;
    {
        viewer recorder(recorded);
        // Waits up to 5 seconds for a coded picture that has data. The recorder ends with its
        // block, while the reference keeps the picture.
        for (int n = 0; n < 50 && !coded; ++n) {
            kernel::advance(100);
            for (const img_ref &each : recorder.read())
                if (!each->data.empty()) coded = each;
        }
    }
    ASSERT_TRUE(coded);
    const std::size_t size = coded->stored.size();
    // The decoder gets its input from the chip's arena, so the picture is copied there and given
    // back when the test ends.
    const std::unique_ptr<std::byte, void (*)(void *)> memory(
        static_cast<std::byte *>(chip::arena_allocate(size)), chip::arena_free);
    std::memcpy(memory.get(), coded->stored.data(), size);
    // The header, the comment and the data lie one behind the other in what is stored, so the data
    // starts comment_length bytes after the comment.
    const std::byte *const comment = memory.get() + pic_header_size;
    // A copy that the picture points to, so the flag set at the end takes effect without building
    // the picture again.
    pic_struct header = *coded->picture;
    const decoder_picture picture = {
        .header = &header, .comment = comment, .data = comment + header.comment_length};
    const auto show = [&](int layout) {
        decoder_set_layout(0, layout);
        EXPECT_EQ(decode_image_fstore(0, 0, picture, nullptr, nullptr), 0);
        return watch(200);
    };
    for (const int layout : {1, 0, 4, 0, 7}) {
        const sight seen = show(layout);
        EXPECT_GT(seen.camera, 2) << layout;
        EXPECT_EQ(seen.secret, 0) << layout;
    }
    header.flags |= PIC_FROM_REPLAY; // which the settings leave open
    // Camera 1 is among the 32 that the default mask for local replay names, so its area is
    // dropped although the picture's text is the same as before.
    EXPECT_GT(show(0).secret, 0);
}

} // namespace

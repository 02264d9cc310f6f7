/*
 * Runs the console command with different arguments and compares which pictures are then posted
 * for cameras 1 and 2, by name and size.
 */
#include "analytics/debugimages/debugimages.h"

#include "analytics/vmdserv/vmdserv.h"
#include "runtime/commands/commands.h"
#include "tests/support/in_task.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

std::string posted;

TEST(DebugImages, ShowWhatWasChosen) {
    va_debug_images_init();
    vmd_stream_calls.post_picture = [](int camera, const char *name, int width, int height,
                                       std::span<const std::uint8_t> jpeg) {
        // A JPEG starts with FF D8; data that doesn't leaves a "?" in the text and fails the
        // comparison.
        posted += std::to_string(camera) + name + std::to_string(width) + "x" +
                  std::to_string(height) + (jpeg[0] == 0xFF && jpeg[1] == 0xD8 ? " " : "? ");
    };
    const std::vector<std::uint8_t> pixels(40 * 32, 100);
    // Rows are 40 bytes apart for 32 pixels, so stride and width differ here.
    const grey_picture picture{pixels.data(), 32, 32, 40};
    background_model background(32, 32);
    const auto post = [&](const char *command) {
        in_task([&] { tn_cmd_run_line(command); });
        posted.clear();
        for (const int camera : {1, 2}) va_debug_images_post(camera, picture, &background);
        return posted;
    };
    EXPECT_EQ(post("va_db_img"), "");
    EXPECT_EQ(post("va_db_img 9 2 1"), "") << "no such camera";
    EXPECT_EQ(post("va_db_img 2 2 1"), "2std-src-img32x32 ");
    EXPECT_EQ(post("va_db_img 100 2 0"), "");
    EXPECT_EQ(post("va_db_img 1 102 1"), "1std-src-img32x32 1std-diff-img32x32 1std-bkg-img32x32 ");
    // Clears the 0x7 left by the step before, as masks add up; otherwise the foreground and
    // background would show up again below.
    post("va_db_img 1 100 0");
    EXPECT_EQ(post("va_db_img 1 101 1"),
              "1std-src-img32x32 1std-lfbkg-img32x32 1std-cfbkg-img32x32 1std-bdiff-img32x32 ");
}

} // namespace

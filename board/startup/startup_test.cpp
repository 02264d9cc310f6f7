/*
 * Checks two things the start settles: the camera counts in a settings record, and the console
 * prompt, which is made from the global safe mode and settings.
 */
#include "board/startup/internal.h"

#include "board/hwconfig/hwconfig.h"

#include <gtest/gtest.h>

namespace {

TEST(Startup, SettlesTheCameraCounts) {
    // Configured counts of 0 and 33 both give 4, while -1 and the disabling flag give 0. With 8
    // network cameras the default becomes 4 + 8 = 12.
    const struct {
        int configured;
        bool disabled;
        int cameras;
        int network = 0;
    } cases[] = {{0, false, 4},  {33, false, 4}, {32, false, 32},  {2, false, 2},
                 {-1, false, 0}, {2, true, 0},   {0, false, 12, 8}};
    for (const auto &each : cases) {
        hw_config_record config;
        config.cameras = each.configured;
        config.ip_cameras = each.network;
        config.cameras_disabled = each.disabled;
        settle_camera_counts(config);
        EXPECT_EQ(config.cameras, each.cameras) << each.configured;
        EXPECT_EQ(config.recordable_cameras, 4 + each.network);
    }
}

TEST(Startup, PutsTheReasonIntoThePrompt) {
    EXPECT_EQ(console_prompt(), "Karto > ");
    // Both globals keep what is set here, so a test that runs later in this program finds them
    // changed.
    safe_mode = SAFE_MODE_USER;
    EXPECT_EQ(console_prompt(), "Karto  (SAFE MODE User) > ");
    hw_config.console_prompt = "Karto";
    EXPECT_EQ(console_prompt(), "Karto (SAFE MODE User) > ");
}

} // namespace

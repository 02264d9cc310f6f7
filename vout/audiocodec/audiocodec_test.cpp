/*
 * Checks register by register that settings made before the chip is attached reach it with
 * wm8750_init, and that later ones reach it at once.
 */
#include "vout/audiocodec/audiocodec.h"

#include "board/i2c/i2c.h"
#include "platform/chip/chip.h"
#include "platform/soundchip/soundchip.h"

#include <gtest/gtest.h>

namespace {

TEST(AudioCodec, SettingsHoldFromTheStart) {
    using soundchip::register_value;
    chip::power_on();
    i2c_setup(1);
    i2c_start_queue(1);
    EXPECT_EQ(wm8750_init(false), 0) << "there is no chip yet";
    soundchip::attach();
    wm8750_set_in_gain(0, 65535);
    wm8750_set_in_gain(1, 0);
    EXPECT_EQ(wm8750_set_sample_rate(38050), 44100);
    // Nothing has been sent yet; the rate waits for the start.
    EXPECT_EQ(register_value(8), 0);
    EXPECT_EQ(wm8750_init(false), 2);
    EXPECT_EQ(register_value(0), 0x17f);
    EXPECT_EQ(register_value(1), 0x1c0) << "muted";
    EXPECT_EQ(register_value(8), 0x63);

    EXPECT_EQ(wm8750_set_out_volume(1, 70000), 0);
    // 70000 is clamped to 65535, which gives the top step, 127.
    EXPECT_EQ(register_value(3), 0x180 + 127);
    EXPECT_EQ(wm8750_ctrl_in_262(1, 2), 0);
    EXPECT_EQ(wm8750_set_in_mode(1, 1), 0);
    EXPECT_EQ(register_value(33), 0x90);
    EXPECT_EQ(wm8750_ctrl_in_262(1, 3), -2);
    EXPECT_EQ(wm8750_set_in_gain(2, 1), -2);

    constexpr struct {
        int asked, used;
    } rates[] = {{-1, 8000}, {38049, 32000}, {46049, 44100}, {96000, 48000}};
    for (const auto &each : rates) EXPECT_EQ(wm8750_set_sample_rate(each.asked), each.used);
    EXPECT_EQ(wm8750_init(true), 2);
    // The defaults replace the 48000 just set with 8000: 0x41 for the clock plus 0x0c.
    EXPECT_EQ(register_value(8), 0x4d);
}

} // namespace

// The loop of light, sensor, lens and control, driven by the clock. A board has one sensor, so the
// program runs itself once more for another one.
#include "cameras/lens/lens.h"

#include "board/systemstate/systemstate.h"
#include "cameras/grab/img_grab.h"
#include "platform/chip/chip.h"
#include "platform/chip/gpio.h"
#include "platform/chip/map.h"
#include "platform/imagers/internal.h"
#include "platform/kernel/kernel.h"
#include "runtime/commands/commands.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/home.h"
#include "tests/support/in_task.h"
#include "tests/support/power.h"
#include "tests/support/snapshot.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include <gtest/gtest.h>

namespace {

// Names the sensor for which the program was started.
constexpr const char *variable = "KARTO_TEST_SENSOR";
std::string sensor() {
    const char *const chosen = std::getenv(variable);
    return chosen != nullptr ? chosen : "mt9v136";
}

class Lens : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        static test_home home("[board]\nfront_end = " + sensor() +
                              "\n[cameras]\ncamera1 = scene\n");
        light_file = home.path() + "/light";
        power_cameras_on();
        in_task([] { EXPECT_EQ(img_grab_init(0), 0); });
        kernel::advance(5000);
        usual = snapshot().brightness();
        autoiris_init();
        set_system_up_state(SYSTEM_UP, "test");
        kernel::advance(20'000); // the filter has been out and in
    }
    void SetUp() override {
        set_light(100);
        set_sysvar("cam_daynight_mode", "0");
        set_sysvar("cam_lens_type", "0");
        kernel::advance(30'000);
    }

    static void set_light(double percent) { std::ofstream(light_file) << percent << "\n"; }
    static int value(const char *name) { return std::atoi(ssi_var_text(name).c_str()); }
    static bool filter_is_in() { return chip::board_pins().level(chip::infrared_cut_pin); }
    static bool is_grey() { return snapshot().bytes[0] == std::byte{128}; }
    // 1 is what the sensor aims at by itself.
    static double brightness() { return snapshot().brightness() / usual; }
    static inline double usual = 1;
    static inline std::string light_file;
};

TEST_F(Lens, DuskBringsNightAndDawnDay) {
    set_sysvar("cam_daynight_mode", "1");
    for (int day = 0; day < 2; ++day) {
        set_light(1);
        kernel::advance(9'000);
        EXPECT_TRUE(filter_is_in()); // a shadow isn't the night
        kernel::advance(6'000);
        EXPECT_FALSE(filter_is_in());
        EXPECT_EQ(value("cam_daynight_state"), 0);
        kernel::advance(60'000);
        EXPECT_FALSE(filter_is_in()); // though the sensor sees more without the filter
        in_task([] { tn_cmd_run_line("dmsd_reset"); });
        kernel::advance(20'000);
        EXPECT_FALSE(filter_is_in());
        EXPECT_NEAR(brightness(), 1, 0.2);
        EXPECT_EQ(is_grey(), sensor() == "ov10633"); // the others show colours at night too
        set_light(20);
        kernel::advance(15'000);
        EXPECT_TRUE(filter_is_in());
        EXPECT_NEAR(brightness(), 1, 0.2);
    }
}

TEST_F(Lens, TheSunDecidesByTheClock) {
    set_sysvar("cam_daynight_mode", "3");
    // The test's clock begins on 2023-11-14 at 22:13 UTC.
    kernel::advance(1000);
    EXPECT_FALSE(filter_is_in());
    set_sysvar("cam_lng", "150"); // where it is morning
    kernel::advance(1000);
    EXPECT_TRUE(filter_is_in());
    const std::string sunrise = ssi_var_text("cam_sunrise");
    EXPECT_EQ(sunrise.size(), 5u);
    safe_config.utc_offset = 3600;
    kernel::advance(1000);
    EXPECT_NE(ssi_var_text("cam_sunrise"), sunrise) << "the clock shows another hour then";
    safe_config.utc_offset = 0;
    set_sysvar("cam_lng", "");
}

TEST_F(Lens, TheIrisKeepsTheBrightness) {
    constexpr double near = 0.25; // it always moves a little
    set_sysvar("cam_lens_type", "1");
    kernel::advance(60'000);
    EXPECT_NEAR(brightness(), 1, near);
    const double by_day = imagers::lens().opening();
    EXPECT_LT(by_day, 0.9);
    set_light(500);
    kernel::advance(60'000);
    EXPECT_NEAR(brightness(), 1, near);
    EXPECT_LT(imagers::lens().opening(), by_day / 3);
    // Less light than an open lens lets in: gain takes over, and gives way again.
    set_light(10);
    kernel::advance(60'000);
    EXPECT_NEAR(brightness(), 1, near);
    EXPECT_GT(value("cam_sensor_gain"), 32);
    set_light(100);
    kernel::advance(60'000);
    EXPECT_NEAR(brightness(), 1, near);
    EXPECT_LT(imagers::lens().opening(), 0.9);
}

TEST(OtherSensors, DoTheSame) {
    if (std::getenv(variable) != nullptr) return;
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    const std::string command = std::string(variable) + "=ov10633 '" + program + "' >&2";
    const kernel::outside_kernel it_may_take_a_while;
    EXPECT_EQ(std::system(command.c_str()), 0);
}

} // namespace

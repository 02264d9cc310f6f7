/*
 * Checks the failure reports against a clock that the tests move themselves: the settings that
 * list failed cameras, the changes told to a listener, and the switching on of a camera whose
 * signal returns. The suite is set up once, and the first test compares the whole list of told
 * changes, so it must run before other reports add to it.
 */
#include "cameras/camfail/camfail.h"

#include "board/hwconfig/hwconfig.h"
#include "cameras/vidfncs/vidfncs.h"
#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

std::vector<std::string> told;

class CameraFailures : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        hw_config.cameras = hw_config.camera_inputs = 4;
        core_variables_init();
        vidfncs_init();
        camfail_init();
        timer_init();
        timer_set_wall_seconds(1'000'000);
        camfail_add_listener([](int camera, bool failed) {
            told.push_back(std::to_string(camera) + (failed ? " fails" : " works"));
        });
    }
    static void report(int camera, bool failed) { camfail_set_state(camera - 1, failed, "TEST"); }
    static std::string value(const char *name) {
        char text[80];
        find_sysvar_value(name, text, sizeof text, false);
        return text;
    }
};

TEST_F(CameraFailures, ACameraThatComesBackIsBelievedAfterASecond) {
    report(9, true); // there is none
    report(2, false);
    report(2, true);
    report(2, false);
    EXPECT_EQ(camfail_get_mask(), 0U) << "a first failure is two seconds old";
    report(2, true);
    // Repeated failure isn't told again: two reports in a row give one "2 fails".
    report(2, true);
    report(3, true);
    EXPECT_EQ(value("cam_fail"), "2-3");
    // Cameras 2 and 3 are bits 1 and 2, so the mask is 2 + 4 = 6.
    EXPECT_EQ(value("cam_fail_mask"), "0000000000000006");
    report(2, false);
    EXPECT_EQ(value("cam_fail"), "2-3") << "it may be a loose plug";
    kernel::advance(2000);
    report(2, false);
    EXPECT_EQ(value("cam_fail"), "3");
    EXPECT_EQ(told,
              (std::vector<std::string>{"2 fails", "2 works", "2 fails", "3 fails", "2 works"}));
}

TEST_F(CameraFailures, ACameraThatIsConnectedIsSwitchedOnUnlessThatIsUnwanted) {
    const auto connect = [](int camera) {
        report(camera, true);
        // Longer than the second for which a returning camera still counts as failed.
        kernel::advance(3000);
        report(camera, false);
        return vidfncs_camera_mode(camera);
    };
    vidfncs_set_live_cameras(0b0001);
    EXPECT_EQ(connect(4), CAMERA_ON);
    set_sysvar("disable_cam_detect", "1");
    vidfncs_set_live_cameras(0b0001);
    EXPECT_EQ(connect(4), CAMERA_OFF);
    // Clearing the setting is enough: camera 4 is on without a further report.
    set_sysvar("disable_cam_detect", "0");
    EXPECT_EQ(vidfncs_camera_mode(4), CAMERA_ON);
}

} // namespace

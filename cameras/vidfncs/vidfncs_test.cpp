#include "board/hwconfig/hwconfig.h"
#include "cameras/vidfncs/aliases.h"
#include "cameras/vidfncs/vidfncs.h"
#include "sysvars/core/core.h"

#include <gtest/gtest.h>

namespace {

class VideoFunctions : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        hw_config.cameras = 5;
        hw_config.camera_inputs = 4;
        core_variables_init();
        vidfncs_init();
    }
    static int number(const char *name) {
        char text[32];
        find_sysvar_value(name, text, sizeof text, false);
        return std::atoi(text);
    }
};

TEST_F(VideoFunctions, AliasesAndTheirRangeFollowEachOther) {
    set_sysvar("alias_base", "10");
    set_sysvar("alias_mask[0]", "18"); // cameras 2 and 5
    const int expected[] = {0, 10, 0, 0, 11};
    for (int camera = 1; camera <= 5; ++camera)
        EXPECT_EQ(vidfncs_get_camera_alias(camera), expected[camera - 1]) << camera;
    EXPECT_EQ(number("alias_last_cam"), 11);

    set_sysvar("alias_number[0]", "7");
    set_sysvar("alias_number[1]", "-1");
    EXPECT_EQ(number("alias_mask[0]"), 17);
    EXPECT_EQ(number("alias_base"), 7);
    EXPECT_EQ(vidfncs_get_camera_alias(2), 0);
    EXPECT_EQ(vidfncs_get_camera_alias(99), 0);
}

TEST_F(VideoFunctions, ModesAndTheSetOfLiveCamerasAgree) {
    vidfncs_set_live_cameras(0b10101);
    EXPECT_EQ(vidfncs_camera_mode(1), CAMERA_ON);
    EXPECT_EQ(vidfncs_camera_mode(2), CAMERA_OFF);
    EXPECT_EQ(vidfncs_camera_mode(5), CAMERA_IP) << "it is no input of this unit";
    set_sysvar("cam_mode[1]", "1");
    set_sysvar("cam_mode[4]", "2");
    EXPECT_EQ(number("live_cam[0]"), 0b0111);
    EXPECT_EQ(vidfncs_camera_mode(5), CAMERA_OFF);
    vid_set_camera_mode(0, 0b1);
    EXPECT_EQ(number("live_cam[0]"), 0b0110);
    for (const int no_mode : {7, -1}) {
        set_sysvar("cam_mode[4]", "5");
        vid_set_camera_mode(no_mode, 0b10001);
        EXPECT_EQ(vidfncs_camera_mode(1), CAMERA_ON);
        EXPECT_EQ(vidfncs_camera_mode(5), CAMERA_STREAM) << "it has no input";
        vid_set_camera_mode(0, 0b10001);
        vid_set_camera_mode(no_mode, 0b10000);
        EXPECT_EQ(number("live_cam[0]"), 0b10110);
    }
}

TEST_F(VideoFunctions, ScriptsSetTargetsWithinLimits) {
    vid_set_target_size("hi", 30000);
    vid_set_target_size("lo", 10);
    vid_set_target_size("huge", 10);
    EXPECT_EQ(safe_config.high_size, 24576U);
    EXPECT_EQ(safe_config.low_size, 6000U);
    vid_set_record_mode("med");
    EXPECT_EQ(number("rec_size"), 12000);
}

TEST_F(VideoFunctions, CommentsKeepWholeLinesWithinTheirRoom) {
    std::uint32_t flags = 0;
    const std::string plain = vidfncs_build_comment(1, &flags);
    EXPECT_EQ(plain.size() % 4, 0U);
    EXPECT_EQ(plain.back(), '\0') << "also behind a text of a multiple of four";

    vidfncs_set_comment_writer(
        COMMENT_GPS, [](int, std::string &text, std::uint32_t *) { text += "GPS: here\r\n"; },
        [](int, std::string &text, std::uint32_t *) { text += "GPS: there\r\n"; });
    vidfncs_add_comment_func([](int camera, std::string &text, std::uint32_t *marks) {
        *marks |= 0x4000;
        for (int i = 0; i < 2000 && camera == 2; ++i) text += "Line\r\n";
    });
    EXPECT_NE(vidfncs_build_comment(1, &flags).find("GPS: here\r\n"), std::string::npos);
    EXPECT_EQ(flags, 0x4000U);
    const std::string full = vidfncs_build_comment(2, &flags);
    EXPECT_LE(full.size(), most_comment);
    EXPECT_EQ(full.substr(full.find('\0') - 6, 6), "Line\r\n");

    set_sysvar("cam_mode[0]", "4");
    vidfncs_follow_source(1, "Site-Id: other\r\nGPS: there\r\n");
    EXPECT_NE(vidfncs_build_comment(1, &flags).find("\r\nGPS: there\r\n"), std::string::npos);
    set_sysvar("cam_mode[0]", "2");
    EXPECT_NE(vidfncs_build_comment(1, &flags).find("GPS: here\r\n"), std::string::npos);

    const std::string stream = vidfncs_build_stream_comment(
        {.camera = 1, .site_id = "Depot", .frame_number = 12, .is_passed_on = true}, &flags);
    EXPECT_EQ(stream.find("Site-Id: Depot\r\n"), 0U);
    EXPECT_NE(stream.find("GPS: there\r\nFrameNum: 00000012\r\n"), std::string::npos);
}

} // namespace

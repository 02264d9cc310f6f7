/*
 * Sets variables, moves the clock and reads back the texts that describe the cameras. The unit is
 * set up once for all tests, and each works on a camera of its own: 2 as a plain input, 3 through
 * its modes, 1 as a camera of the network, 4 as that of another unit. The waits of 5000 ms match
 * the pause between two passes of the task that follows the modes.
 */
#include "cameras/capabilities/internal.h"
#include "cameras/resolution/resolution.h"
#include "cameras/vidfncs/vidfncs.h"
#include "pictures/picture/picture.h"
#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

#include <cstdlib>

#include <gtest/gtest.h>

namespace {

class Capabilities : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        hw_config.cameras = 4;
        timer_init();
        core_variables_init();
        compress_res_init();
        vidfncs_init();
        capability_str_init();
        // The texts are empty until the task has made its first pass, which this lets happen.
        kernel::settle();
    }
};

TEST_F(Capabilities, DescribeTheUnitsOwnCameras) {
    EXPECT_EQ(capability_str_get(2),
              "vid_std=0&hres=704&vres=512&aspect_ratio=4:3&resolutions=4CIF;2CIF;CIF;QCIF"
              "&resolution_codes=0;1;2;3&camclass=01&mpeg_enabled=TRUE&jpeg_enabled=TRUE"
              "&h264_enabled=TRUE&alarms=0&relays=0&audio_in=0x0&audio_out=0x0"
              "&lens_type=0&telm_cam_protocol=00&pixel_aspect=15:16&udp=2&supported_streams=32"
              "&custom_res=1&remote_analytics=FALSE");
    EXPECT_EQ(capability_str_get(5), "");

    set_sysvar("camera_lens_pitch[1]", "-90");
    // Only now do pitch and ratio enter the text, as a normal lens is told by its type alone. No
    // time passes before the text is read, so the change of the setting itself must have remade
    // it.
    set_sysvar("camera_lens_type[1]", "1");
    camera_capabilities known;
    ASSERT_EQ(capability_str_get_lens_params(2, &known), 0);
    EXPECT_EQ(known.lens, (camera_lens{1, -90, 75, 0, 0}));
    set_sysvar("camera_lens_type[1]", "0");

    // Ends with 704, the width that later tests expect.
    for (const char *const width : {"640", "704"}) {
        set_sysvar("sys_hres[0]", width);
        kernel::advance(5000);
        EXPECT_NE(capability_str_get(2).find(std::string("hres=") + width), std::string::npos);
    }
}

TEST_F(Capabilities, FollowTheModes) {
    const std::string known = capability_str_get(3);
    const auto is_on = [] {
        return capability_str_to_xml(0b100, 0, 0).find("<enabled opt=\"true,false\">true") !=
               std::string::npos;
    };
    EXPECT_TRUE(is_on());
    set_sysvar("cam_mode[2]", "0");
    kernel::advance(5000);
    EXPECT_EQ(capability_str_get(3), known) << "recordings of it are still there";
    EXPECT_FALSE(is_on());
    // No stream of this camera was ever seen, so it gets the fixed text instead of one built from
    // its input.
    set_sysvar("cam_mode[2]", "5");
    kernel::advance(5000);
    EXPECT_NE(capability_str_get(3), known);
    set_sysvar("cam_mode[2]", "2");
    kernel::advance(5000);
    EXPECT_EQ(capability_str_get(3), known);
}

TEST_F(Capabilities, OfTheNetworkAreWhatTheyLastSent) {
    capability_calls.telemetry_protocol = [](int) { return 7; };
    capability_calls.makes_jpeg = [](int camera) { return camera == 1; };
    const capability_stream seen{.width = 640, .height = 480, .vid_format = PIC_MODE_H264_I};
    for (const char *const mode : {"3", "5"}) {
        SCOPED_TRACE(mode);
        set_sysvar("cam_mode[0]", mode);
        // Must follow the change of mode: the kept stream is used only while the camera's source
        // is the network.
        capability_str_build(1, &seen);
        for (const char *const lens : {"1", "0"}) {
            set_sysvar("camera_lens_type[0]", lens);
            camera_capabilities known;
            ASSERT_EQ(capability_str_get_lens_params(1, &known), 0);
            EXPECT_EQ(known.lens.type, std::atoi(lens)) << "at once";
        }
        kernel::advance(5000);
        EXPECT_EQ(capability_str_update_config_strs(1), 0);
        const std::string text = capability_str_get(1);
        // The stream is H.264, so JPEG is offered only because makes_jpeg says so for camera 1.
        // Protocol 7 is written with two digits.
        for (const char *const item : {"hres=640&vres=480&", "jpeg_enabled=TRUE&h264_enabled=TRUE",
                                       "mpeg_enabled=FALSE", "telm_cam_protocol=07"})
            EXPECT_NE(text.find(item), std::string::npos) << item << " isn't in " << text;

        set_sysvar("cam_mode[0]", "0");
        kernel::advance(5000);
        EXPECT_EQ(capability_str_get(1), text) << "its recordings are still there";
    }
    // The stream of 640x480 is still kept, but a plain input must not use it.
    set_sysvar("cam_mode[0]", "2");
    kernel::advance(5000);
    EXPECT_NE(capability_str_get(1).find("hres=704&vres=512&"), std::string::npos);
    capability_calls.telemetry_protocol = [](int) { return 0; };
}

TEST_F(Capabilities, TakeWhatAnotherUnitTells) {
    // The 600 trailing marks make the text longer than a camera's text may be, so it is cut to 511
    // characters. The items come first and survive.
    capability_calls.fetch = [](int) {
        return std::optional<std::string>(
            "hres=1280&vres=720&aspect_ratio=16:9&audio_in=0x5&lens_type=1"
            "&lens_ratio=1.25&telm_cam_protocol=05" +
            std::string(600, '&'));
    };
    set_sysvar("cam_mode[3]", "4");
    kernel::advance(5000);
    EXPECT_EQ(capability_str_get(4).size(), capability_str_size - 1);
    camera_capabilities known;
    ASSERT_EQ(capability_str_get_lens_params(4, &known), 0);
    EXPECT_EQ(known.aspect, (camera_ratio{16, 9}));
    EXPECT_EQ(known.telemetry_protocol, 33) << "it is steered through that unit";
    EXPECT_EQ(known.audio_inputs, 5U);
    EXPECT_EQ(known.lens.ratio_x100, 125);

    // The same camera as XML, on the way to yet another unit.
    const std::string xml = capability_str_to_xml(0b1000, 0, 7);
    // Zero seconds and 7 milliseconds, the last two arguments, give this time.
    EXPECT_NE(xml.find("<timeStamp>1970-01-01T00:00:00.007Z</timeStamp>"), std::string::npos);
    const std::size_t begin = xml.find("<camera>");
    // The 9 is the length of the closing tag, which belongs to the element.
    const std::string camera = xml.substr(begin, xml.find("</camera>") + 9 - begin);
    // The result is 1 because the text is now put together item by item, without the trailing
    // marks of the fetched one.
    EXPECT_EQ(capability_str_build(4, nullptr, camera), 1);
    ASSERT_EQ(capability_str_get_lens_params(4, &known), 0);
    EXPECT_EQ(known.hres, 1280);
    EXPECT_EQ(known.lens.ratio_x100, 125);
    EXPECT_EQ(capability_str_build(4, nullptr, "<camera"), -1);
    EXPECT_FALSE(capability_str_parse("vid_std=0&hres=&vres=x"));
}

} // namespace

#include "cameras/detect/cam_detect.h"

#include "cameras/grab/img_grab.h"
#include "platform/kernel/kernel.h"
#include "tests/support/home.h"
#include "tests/support/in_task.h"
#include "tests/support/power.h"

#include <filesystem>
#include <fstream>
#include <string>

#include <gtest/gtest.h>

TEST(CameraDetection, TellsWhatIsPluggedInAndWhatChanges) {
    const test_home home("[board]\ncameras = 3\n[cameras]\ncamera1 = scene\ncamera2 = none\n"
                         "camera3 = picture wall.ppm\n");
    const std::string photo = home.path() + "/wall.ppm";
    std::ofstream(photo) << "P3 2 1 255  250 0 0  250 0 0\n";
    power_cameras_on();
    in_task([] { EXPECT_EQ(img_grab_init(0), 0); });
    kernel::advance(100);

    static std::string told;
    const auto note = [](int camera, cam_detect_state state) {
        const std::string news = std::to_string(camera) + (state == CAM_PRESENT ? "+ " : "- ");
        if (!told.ends_with(news)) told += news;
    };
    EXPECT_EQ(cam_detect_register(note, 1), 0);
    EXPECT_FALSE(cam_detect_done());
    cam_detect_start();
    kernel::advance(900);
    EXPECT_TRUE(cam_detect_done());
    EXPECT_EQ(told, "1+ 2- 3+ ");
    EXPECT_EQ(cam_detect_status(2), CAM_FAILED);
    EXPECT_EQ(cam_detect_status(4), CAM_UNKNOWN);

    kernel::advance(10'000);
    told.clear();
    std::filesystem::remove(photo);
    kernel::advance(70'000);
    EXPECT_EQ(told, "3- ");
    EXPECT_EQ(cam_detect_status(1), CAM_PRESENT);
    EXPECT_EQ(cam_detect_register(note, 0), 0);
    EXPECT_EQ(cam_detect_register(note, 0), -1);
}

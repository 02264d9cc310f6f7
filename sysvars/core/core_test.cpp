#include "board/eeprom/eeprom.h"
#include "sysvars/core/core.h"

#include <string>

#include <gtest/gtest.h>

namespace {

std::string value(const char *name) {
    char text[100];
    sv_full_value(name, text, sizeof text, false, false, false);
    return text;
}

TEST(Core, TheRecordBeginsWithWhatTheBoardHas) {
    hw_config.cameras = hw_config.camera_inputs = 4;
    hw_config.ntsc = true;
    std::string("Till 3").copy(eeprom_boot.site_name, 7);
    core_variables_init();
    EXPECT_STREQ(sys_unit_name(), "Till 3");
    EXPECT_STREQ(sys_camera_title(3), "Camera 4");
    EXPECT_STREQ(sys_camera_title(4), "");
    EXPECT_EQ(safe_config.zones[5].cameras.get(), 0b10U);
    EXPECT_EQ(value("sys_cam_mask"), "15,0");
    EXPECT_EQ(value("light_level"), "0,0,0,0");
    EXPECT_EQ(value("vid_std"), "NTSC");
    hw_config.capabilities = 0x80004;
    eeprom_cal.build_options = {0xff, 8};
    sys_features_update();
    EXPECT_EQ(value("sys_features"), "81924");
    EXPECT_EQ(set_sysvar_changed("tx_rate", "500"), 0);
    EXPECT_EQ(sys_tx_rate(0), 0U);
    EXPECT_EQ(sys_tx_rate(1), 500U);

    EXPECT_EQ(sys_nonlive_cam_mask(), 0b1111U) << "every analogue camera is on";
    safe_config.live_cameras.set(0b110011);
    EXPECT_EQ(sys_nonlive_cam_mask(), 0b0011U);
}

TEST(Core, AnyNumberOfCamerasWillDo) {
    struct {
        int cameras;
        const char *mask;
        std::uint64_t last_zone;
    } const cases[] = {
        {0, "0,0", 0}, {40, "4294967295,255", 1U << 31}, {64, "4294967295,4294967295", 1U << 31}};
    for (const auto &each : cases) {
        hw_config.cameras = each.cameras;
        core_variables_init();
        EXPECT_EQ(value("sys_cam_mask"), each.mask);
        EXPECT_EQ(safe_config.zones[31].cameras.get(), each.last_zone);
    }
}

TEST(Core, LowContrastIsReportedWhenItChanges) {
    safe_config.low_contrast_level[1] = 10;
    sys_set_contrast_level(1, 10);
    EXPECT_EQ(sys_update_low_contrast(1), 0) << "nobody wants to know";
    EXPECT_EQ(set_sysvar_changed("low_contrast_detect_enable", "2"), 0);
    EXPECT_EQ(sys_update_low_contrast(1), 1);
    EXPECT_EQ(sys_update_low_contrast(1), 0);
    sys_set_contrast_level(1, 11);
    EXPECT_EQ(sys_update_low_contrast(1), 1);
}

TEST(Core, FrameSizesAreKeptOnlyWhenTheInterfaceTookThem) {
    static std::uint32_t given;
    static int status;
    static constexpr sys_network_calls calls{.set_mtu = [](const char *, std::uint32_t mtu) {
        given = mtu;
        return status;
    }};
    EXPECT_NE(sys_mtu_set(0, 1000), 0) << "there is no network yet";
    sys_set_network_calls(&calls);
    for (const auto &[wanted, taken] : {std::pair{67U, 1436U}, {68U, 68U}, {1501U, 1500U}}) {
        EXPECT_EQ(sys_mtu_set(1, wanted), 0);
        EXPECT_EQ(given, taken);
        EXPECT_EQ(safe_config.mtu[1], taken);
    }
    status = -1;
    EXPECT_EQ(sys_mtu_set(1, 900), -1);
    EXPECT_EQ(safe_config.mtu[1], 1500U);
    sys_retransmit_time_set(255);
    EXPECT_EQ(sys_retransmit_time(), 250U);
}

} // namespace

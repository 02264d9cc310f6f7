#include "cameras/privacy/privacy.h"

#include "cameras/vidfncs/vidfncs.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"

#include <gtest/gtest.h>

namespace {

TEST(Privacy, EveryPictureTellsIt) {
    privacy_init();
    static int changes = 0;
    privacy_set_change_hook([] { ++changes; });
    const auto set = [](const char *left, const char *top, const char *right, const char *bottom) {
        set_sysvar("privacy_zone_tlx[1]", left);
        set_sysvar("privacy_zone_tly[1]", top);
        set_sysvar("privacy_zone_brx[1]", right);
        set_sysvar("privacy_zone_bry[1]", bottom);
        std::string text;
        vo_print_priv_zone(2, text);
        std::uint32_t flags = 0;
        EXPECT_NE(vidfncs_build_comment(2, &flags).find("\r\n" + text), std::string::npos);
        EXPECT_EQ(vidfncs_build_comment(1, &flags).find("PrivZone"), std::string::npos);
        return text;
    };
    EXPECT_EQ(set("105", "20", "500", "400"), "PrivZone:10.50,2.00,50.00,40.00\r\n");
    EXPECT_EQ(changes, 4);
    EXPECT_EQ(set("1200", "400", "500", "-3"), "PrivZone:50.00,0.00,100.00,40.00\r\n");
    EXPECT_EQ(set("10", "20", "10", "40"), "") << "nothing lies between the same sides";
    EXPECT_EQ(privacy_zone_of(33), privacy_zone{});
}

TEST(Privacy, CamerasOfOtherUnitsBringTheirs) {
    safe_config.camera_types[2] = CAMERA_REMOTE;
    EXPECT_TRUE(privacy_follow_source(3, "Site-Id: x\r\nPrivZone:10.00,20.00,30.00,40.00\r\n"));
    EXPECT_FALSE(privacy_follow_source(3, "PrivZone:10,20,30,40"));
    EXPECT_FALSE(privacy_follow_source(3, "PrivZone:nan")) << "the last one holds";
    EXPECT_EQ(privacy_zone_of(3), (privacy_zone{100, 200, 300, 400}));
    set_sysvar("privacy_zone_brx[2]", "50");
    set_sysvar("privacy_zone_bry[2]", "900");
    EXPECT_EQ(privacy_zone_of(3), (privacy_zone{0, 0, 300, 900})) << "both are covered";
    safe_config.camera_types[2] = CAMERA_ON;
    EXPECT_EQ(privacy_zone_of(3), (privacy_zone{0, 0, 50, 900})) << "it has a plug now";
    safe_config.camera_types[2] = CAMERA_REMOTE;
    EXPECT_TRUE(privacy_follow_source(3, "Title: PrivZone:1,2,3,4"));
    EXPECT_EQ(privacy_zone_of(3), (privacy_zone{0, 0, 50, 900}));
}

} // namespace

#include "cameras/privacy/privacy.h"

#include "cameras/vidfncs/vidfncs.h"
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

} // namespace

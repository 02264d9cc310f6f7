/*
 * Registers the settings, draws two wires and an area for camera 1 by name, reports a smaller
 * picture and checks where the corners have gone.
 */
#include "analytics/settings/settings.h"

#include "sysvars/registry/sysvars.h"

#include <gtest/gtest.h>

namespace {

// Somebody draws on a picture that is higher than the analysed one, upwards and downwards.
TEST(AnalyticsSettings, WiresStayWhereTheyWereDrawn) {
    va_variables_create();
    // Each list fills the regions from the first one on: the first two are wires, the third is an
    // area.
    for (const auto &[name, value] : {std::pair("va_capability_01[0]", "3,3,1"),
                                      {"va_mode_01[0]", "2,2,1"},
                                      {"va_tl_x_01[0]", "10,360,400"},
                                      {"va_tl_y_01[0]", "20,270,400"},
                                      {"va_br_x_01[0]", "360,10,400"},
                                      {"va_br_y_01[0]", "270,20,400"}})
        ASSERT_GE(set_sysvar(name, value), 0) << name;
    va_tell_size(1, 352, 256);
    const auto regions = va_settings_of(1).regions;
    const auto corners = [&](std::size_t k) {
        const region_settings &own = regions[k];
        return std::array{own.tl_x, own.tl_y, own.br_x, own.br_y};
    };
    // 360 and 270 lie beyond 352 by 256 and become 351 and 255; 10 and 20 stay, whichever end they
    // belong to.
    EXPECT_EQ(corners(0), (std::array{10U, 20U, 351U, 255U}));
    EXPECT_EQ(corners(1), (std::array{351U, 255U, 10U, 20U}));
    EXPECT_EQ(corners(2), (std::array{0U, 0U, 351U, 255U})) << "an area grows";
}

} // namespace

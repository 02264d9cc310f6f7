#include "vehicle/routes/routes.h"

#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "sysvars/registry/sysvars.h"

#include <array>

#include <gtest/gtest.h>

namespace {

constexpr route_reach reach{.zone = 1, .way = 300};

TEST(Routes, ZonesAndWays) {
    memfs::mount("/appdrive");
    EXPECT_EQ(gps_read_routes("/appdrive/etc/routes.ini"), 0);
    fs_store_text("/appdrive/etc/routes.ini", R"(# by hand
[Line 1]
zone=Depot
p1_lat=51 30.0 N
p1_long=0 7.0 W
p2_lat=51 30.5 N
p2_long=0 6.0 W
zone = Market
p1_lat=51 31.0 N
p1_long=0 7.0 W
radius=200
zone=nowhere
p1_lat=51 99 N
[none.txt,1]
[trip.txt, 7]
)");
    fs_store_text("/appdrive/etc/trip.txt",
                  "W,Early,51,0\nM WGS 84\nU LAT LON DEG\n"
                  "W,A,N51.5,W0.1,,,first\nW,B,51.5,0.1,,\nW,C,51.6,0.1,,\n"
                  "W,bad,nan,0.1\nR,3,Other\nW,C\n"
                  "R,7,Line 2\nW,A\nW,B\nW,Early\nW,C\nR,8,Next\nW,A\n");
    ASSERT_EQ(gps_read_routes("/appdrive/etc/routes.ini"), 2);
    const struct {
        int route;
        route_place place;
        const char *zone;
    } cases[] = {
        {0, {51.504, -0.11}, "Depot"}, {0, {51.504, -0.118}, ""},
        {0, {51.504, 0.11}, ""},       {0, {51.5182, -0.1166}, "Market"},
        {0, {51.5187, -0.1166}, ""},   {1, {51.502, 0}, "A_"},
        {1, {51.504, 0}, ""},          {1, {51.55, 0.101}, "B_"},
        {2, {51.504, -0.11}, ""},      {-1, {51.504, -0.11}, ""},
    };
    for (const auto &each : cases)
        EXPECT_EQ(gps_find_zone(each.route, each.place, reach), each.zone)
            << each.route << " " << each.place.latitude << " " << each.place.longitude;
    std::array<char, 100> title{};
    sv_sysvar_value("rt_title[1]", title.data(), title.size());
    EXPECT_STREQ(title.data(), "Line 2");
}

TEST(Routes, AtMostAHundred) {
    std::string text;
    for (int n = 0; n < 120; ++n) text += "[Route " + std::to_string(n) + "]\n";
    fs_store_text("/appdrive/etc/routes.ini", text);
    EXPECT_EQ(gps_read_routes("/appdrive/etc/routes.ini"), 100);
}

} // namespace

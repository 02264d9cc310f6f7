#include "analytics/vmd/vmd.h"

#include "alarms/testing/alarm_unit.h"
#include "analytics/vmdserv/vmdserv.h"
#include "cameras/vidfncs/vidfncs.h"
#include "telemetry/manager/manager.h"

#include <gtest/gtest.h>

namespace {

using namespace testing_alarms;

// Cameras 1 to 3 belong to another unit, which tells what moves there.
class MotionAlarms : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        start();
        vidfncs_init();
        vmd_settings_init();
        for (const char *camera : {"0", "1", "2"})
            set("cam_mode[" + std::string(camera) + "]", "4");
        vmd_start();
        pass(1100);
    }
    void TearDown() override {
        set("vmd_enable[0]", "0");
        set("vmd_mode[0]", "0,0,0");
        set("vmd_scripted", "0");
        pass(10'000);
        EXPECT_EQ(vmd_active_get(), 0U);
        EXPECT_EQ(relays_on(), "");
    }
    static void move(int camera, std::uint32_t zones) {
        vmd_zone_results results;
        results.active = zones;
        vmd_serv_zone_results_in(camera, results);
        kernel::settle();
    }
};

TEST_F(MotionAlarms, LastUntilSomeSecondsAfterTheLastMovement) {
    set("vmd_enable[0]", "3");
    set("vmd_mode[0]", "260,16"); // relay and recording, but not armed; armed, but doing nothing
    set("vmd_relay[0]", "2,2");
    pass(1100);
    move(1, 4);
    EXPECT_EQ(vmd_active_get(), 0U);
    set("vmd_mode[0]", "276");
    pass(1100);
    for (int second = 0; second < 8; ++second) {
        move(1, 0x8004);
        EXPECT_EQ(vmd_active_get(), 1U);
        EXPECT_EQ(relays_on(), "2");
        EXPECT_TRUE(profile_is_event(1));
        pass(1000);
    }
    EXPECT_EQ(vmd_triggered_zone(1), 16);
    EXPECT_TRUE(vmd_zone_in_motion(1, 3));
    EXPECT_FALSE(vmd_zone_in_motion(1, 4));
    move(1, 0);
    EXPECT_FALSE(vmd_zone_in_motion(1, 0));
    // What was begun ends, whatever the settings say by then.
    set("vmd_mode[0]", "0");
    pass(2900);
    EXPECT_EQ(relays_on(), "2");
    pass(2200);
    EXPECT_EQ(relays_on(), "");
    EXPECT_FALSE(profile_is_event(1));
    EXPECT_EQ(vmd_active_get(), 0U);
}

TEST_F(MotionAlarms, ShareRelaysWithZones) {
    for (const auto &[name, value] : {std::pair("alm_enable", "1"),
                                      {"alarm_mode[0]", "256"},
                                      {"alarm_relay[0]", "2"},
                                      {"vmd_mode[0]", "272"},
                                      {"vmd_relay[0]", "2"}})
        set(name, value);
    close_contacts("1");
    move(1, 1);
    pass(1100);
    EXPECT_EQ(relays_on(), "2");
    close_contacts("");
    pass(2000);
    EXPECT_EQ(relays_on(), "2") << "the alarm by motion goes on";
    close_contacts("1");
    move(1, 0);
    pass(6000);
    EXPECT_EQ(vmd_active_get(), 0U);
    EXPECT_EQ(relays_on(), "2") << "now the zone does";
    close_contacts("");
    set("alarm_mode[0]", "0");
}

TEST_F(MotionAlarms, EndWhenAScriptTakesOver) {
    set("vmd_mode[0]", "272");
    set("vmd_relay[0]", "3");
    move(1, 1);
    pass(100);
    EXPECT_EQ(relays_on(), "3");
    set("vmd_scripted", "1");
    pass(1100);
    EXPECT_EQ(relays_on(), "");
    move(1, 0);
    move(1, 1);
    pass(1100);
    EXPECT_EQ(vmd_active_get(), 0U);
}

TEST_F(MotionAlarms, ZonesAreWatchedWhileTheyAreArmed) {
    const struct {
        const char *mode;
        system_set_state state;
        bool is_watched;
    } cases[] = {
        {"16384", UNSET_STATE, true}, {"32768", UNSET_STATE, false},
        {"32768", SET_STATE, true},   {"16384", SET_STATE, false},
        {"65536", SET_STATE, false},  {"65536", OVERRIDE_STATE, true},
        {"16", SET_STATE, true},      {"0", UNSET_STATE, false},
    };
    set("vmd_enable[0]", "1");
    for (const auto &each : cases) {
        set("vmd_mode[0]", each.mode);
        system_state_by_zones({true, each.state, "door"});
        pass(100'000); // with the time to leave
        EXPECT_EQ(vmd_zones_configured(1), each.is_watched) << each.mode << " " << each.state;
    }
    system_state_by_zones({});
}

TEST_F(MotionAlarms, PicturesTellOfZonesButNotWhileTheCameraTurns) {
    set("vmd_enable[0]", "1");
    set("vmd_mode[0]", "16");
    set("vmd_chan1[9]", "5,6,200,1,1,20,20,0");
    pass(2200);
    const auto text = [] {
        std::uint32_t flags = 0;
        const std::string all = vidfncs_build_comment(1, &flags);
        const std::size_t at = all.find("Vmdzone:");
        return at == all.npos ? "" : all.substr(at, all.find('\n', at) - at);
    };
    move(1, 2);
    EXPECT_EQ(text(), "Vmdzone:2,5,6,79,6");
    const tlm_vmd_handler turns = tlm_set_vmd_handler(nullptr);
    turns(0, true);
    move(1, 2);
    EXPECT_EQ(text(), "");
    turns(0, false);
    move(1, 0);
}

} // namespace

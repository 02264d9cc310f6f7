#include "alarms/relays/relays.h"

#include "alarms/services/services.h"
#include "alarms/testing/alarm_unit.h"
#include "cameras/camfail/camfail.h"
#include "runtime/interrupts/interrupts.h"

#include <gtest/gtest.h>

#include <atomic>

namespace {

using namespace testing_alarms;

class Relays : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        alarm_calls.bus_device_answers = [](int) {
            static std::atomic<int> questions{0};
            if (++questions <= 2) OS_SLEEP(500); // the first one about each board
            return false;
        };
        start();
    }
    void TearDown() override { EXPECT_EQ(relays_on(), ""); }
};

TEST_F(Relays, PulsesEndWhileBoardsAreLookedFor) {
    EXPECT_EQ(relay_set(1, true, 1000), 0);
    pass(1100);
    EXPECT_EQ(relays_on(), "");
    pass(8000); // the others don't wait for them
}

TEST_F(Relays, PulsesEndAndLaterDrivesReplaceThem) {
    EXPECT_EQ(drive_named_relay("LOCAL", 1, true, 3000), 0);
    EXPECT_EQ(relay_set(4, true, 0, 2000), 0);
    EXPECT_EQ(relays_on(), "2");
    pass(2100);
    EXPECT_EQ(relays_on(), "2,4");
    EXPECT_EQ(relay_states(), 0b1010U);
    relay_set(2, true); // for good
    pass(5000);
    EXPECT_EQ(relays_on(), "2,4");
    for (const int relay : {2, 4}) EXPECT_EQ(relay_set(relay, false), 0);
    relay_set(1, true, 0, 1000);
    relay_set(1, false); // before it was switched on
    pass(5000);

    for (const int relay : {-1, 0, 5, 65, 1 << 30}) EXPECT_EQ(relay_set(relay, true), -1) << relay;
    EXPECT_EQ(drive_named_relay("local", -1, true), -1);
    EXPECT_EQ(drive_named_relay("siren", 0, true), -1);
}

int outputs_driven = 0;
mask64 open_doors = 0;
bool is_away = false;
int count_drive(void *, int door, bool on) {
    if (is_away) return -1;
    ++outputs_driven;
    if (door < 64)
        on ? mask64_set_bit(open_doors, static_cast<unsigned>(door))
           : mask64_clear_bit(open_doors, static_cast<unsigned>(door));
    return 0;
}

// A door that can't be locked again isn't opened.
TEST_F(Relays, APulseNeedsRoomForItsEnd) {
    const relay_device doors{"doors", "Doors", "10.0.0.1", 1000, count_drive, nullptr};
    EXPECT_EQ(relay_add_device(doors), 1000);
    EXPECT_EQ(relay_add_device(doors), -1);
    int accepted = 0;
    while (accepted < 1000 && drive_named_relay("doors", accepted, true, 60'000) == 0) ++accepted;
    EXPECT_LT(accepted, 1000);
    EXPECT_EQ(outputs_driven, accepted);
    EXPECT_EQ(drive_named_relay("doors", 1, true, 60'000, 1000), -1) << "needs one place more";
    EXPECT_EQ(relay_set(1, true), 0) << "needs none";
    EXPECT_EQ(relay_set(1, false), 0);
    pass(61'000);
    EXPECT_EQ(outputs_driven, 2 * accepted);
    EXPECT_EQ(open_doors, 0U);

    EXPECT_EQ(drive_named_relay("doors", 5, true, 1000), 0);
    is_away = true;
    pass(30'000);
    is_away = false;
    EXPECT_EQ(open_doors, 0b100000U);
    pass(60'000);
    EXPECT_EQ(open_doors, 0U) << "its device is back";

    const auto wait = [](void *, int, bool) { return OS_SLEEP(400), 0; };
    relay_add_device({"slow", "Slow ones", "10.0.0.9", 1, wait, nullptr});
    EXPECT_EQ(drive_named_relay("slow", 0, true, 0, 900), 0);
    EXPECT_EQ(relay_set(1, true, 1000), 0);
    pass(1100);
    EXPECT_EQ(relays_on(), "") << "others don't wait for them";
    pass(5000);

    relay_device moved = doors;
    moved.host = "10.0.0.2";
    EXPECT_EQ(relay_add_device(moved), -2);
}

// A siren, a gate and the relay that is on while people leave: each for as long as somebody needs
// it.
TEST_F(Relays, StayOnUntilNobodyNeedsThem) {
    const relay_device gates{"gates", "Gates", "10.0.0.2", 4, count_drive, nullptr};
    relay_add_device(gates);
    set("alm_enable", "1");
    set("alarm_mode[0]", "256");
    set("alarm_relay[0]", "1");
    set("alarm_exit_relay", "1");
    const auto expect = [](bool on, const char *what) {
        EXPECT_EQ(relays_on(), on ? "1" : "") << what;
    };
    for (const bool is_elsewhere : {false, true}) {
        set("alarm_relay_name[0]", is_elsewhere ? "Gates" : "");
        const auto is_on = [is_elsewhere] {
            return is_elsewhere ? open_doors == 1 : relays_on() == "1";
        };
        const auto pulse = [is_elsewhere](std::uint32_t ms) {
            EXPECT_EQ(drive_named_relay(is_elsewhere ? "gates" : "local", 0, true, ms), 0);
        };
        pulse(6000);
        close_contacts("1");
        close_contacts("");
        pass(2000);
        pulse(1000);
        pass(2000);
        EXPECT_TRUE(is_on()) << "the first pulse lasts longest";
        pass(3000);
        EXPECT_FALSE(is_on());
        pulse(6000);
        EXPECT_EQ(drive_named_relay(is_elsewhere ? "gates" : "local", 0, false), 0);
        EXPECT_FALSE(is_on()) << "somebody says so";
    }
    set("alarm_relay_name[0]", "");

    set("timer_enable", "3");
    pass(1100);
    close_contacts("1");
    update_system_state(SET_IN_PROGRESS);
    pass(1100);
    update_system_state(UNSET_STATE);
    pass(1100);
    expect(true, "the zone is active");
    update_system_state(SET_IN_PROGRESS);
    close_contacts("");
    pass(1100);
    expect(true, "somebody leaves");
    update_system_state(UNSET_STATE);
    pass(1100);
    expect(false, "nobody does any more");
    set("timer_enable", "0");

    // A device that was away hears what it missed.
    set("alarm_relay_name[0]", "gates");
    is_away = true;
    close_contacts("1");
    pass(5000);
    is_away = false;
    EXPECT_EQ(relay_add_device(gates), -1);
    pass(100);
    EXPECT_EQ(open_doors, 1U);
    close_contacts("");
    pass(1100);
    EXPECT_EQ(open_doors, 0U);
    set("alarm_relay_name[0]", "");
    for (const char *name : {"alm_enable", "alarm_mode[0]", "alarm_relay[0]", "alarm_exit_relay"})
        set(name, "0");
}

TEST_F(Relays, ThoseThatRestClosedOpenForZonesOnly) {
    set("zone_relay_norm_closed", "1");
    relay_set(1, true);
    relay_work(1, true, 1000);
    EXPECT_EQ(relays_on(), "");
    pass(1100);
    EXPECT_EQ(relays_on(), "1");
    relay_set(1, false);
    set("timer_enable", "3");
    set("alarm_exit_relay", "1");
    update_system_state(SET_IN_PROGRESS);
    pass(1100);
    EXPECT_EQ(relays_on(), "1") << "a lamp for those who leave";
    update_system_state(UNSET_STATE);
    pass(1100);
    EXPECT_EQ(relays_on(), "");
    for (const char *name : {"alarm_exit_relay", "timer_enable", "zone_relay_norm_closed"})
        set(name, "0");
    relay_set(1, false);
}

TEST_F(Relays, AFailedCameraThatIsSwitchedOffIsNoFault) {
    set("global_relay_number[2]", "1");
    set("global_relay_mask", "4");
    safe_config.live_cameras.set(0b1);
    for (int i = 0; i < 3; ++i) camfail_set_state(0, true, "test");
    pass(100);
    EXPECT_EQ(relays_on(), "2");
    safe_config.live_cameras.set(0);
    pass(10'100);
    EXPECT_EQ(relays_on(), "");
    set("global_relay_mask", "0");
}

TEST_F(Relays, GlobalOutputsShareARelay) {
    set("global_relay_number[0]", "2,2,9");
    set("global_relay_mask", "7");
    for (const int output : {-1, 2, 10}) grelay_set(output, true);
    pass(10);
    EXPECT_EQ(relays_on(), "") << "there are four relays";
    grelay_set(GRELAY_ALARM, true);
    grelay_set(GRELAY_MOTION, true);
    pass(10);
    EXPECT_EQ(relays_on(), "3");
    grelay_set(GRELAY_ALARM, false);
    pass(10);
    EXPECT_EQ(relays_on(), "3");
    set("global_relay_number[1]", "0");
    EXPECT_EQ(relays_on(), "1") << "it has moved";
    relay_set(1, true, 1000);
    pass(1100);
    EXPECT_EQ(relays_on(), "1") << "which is on for longer than the pulse";
    set("global_relay_mask", "0");
    grelay_set(GRELAY_MOTION, false);
}

TEST_F(Relays, SettingsSwitchThem) {
    set("relay_close", "6");
    set("relay_open64", "4,0");
    EXPECT_EQ(relays_on(), "2");
    set("relay_enable[0]", "1");
    set("relay_open", "2");
    EXPECT_EQ(relays_on(), "2") << "not allowed";
    set("relay_enable[0]", "4294967295");
    set("relay_open", "2");
    set("relay_follow_msec", "500");
    set("relay_follow_trigger", "3");
    EXPECT_EQ(relays_on(), "3");
    pass(600);
}

} // namespace

#include "alarms/relays/relays.h"

#include "alarms/testing/alarm_unit.h"
#include "runtime/interrupts/interrupts.h"

#include <gtest/gtest.h>

namespace {

using namespace testing_alarms;

class Relays : public testing::Test {
  protected:
    static void SetUpTestSuite() { start(); }
    void TearDown() override { EXPECT_EQ(relays_on(), ""); }
};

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

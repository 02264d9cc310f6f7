/*
 * Drives a whole unit through its settings and simulated contacts, and compares the masks that the
 * detectors publish. Time goes on only by pass() in most steps, so each wait is chosen to cover a
 * limit plus the next tick of "ALARM". All tests share one started unit; settings and contacts
 * must therefore be put back before the next one. Contacts are named from 1, and detector 2, with
 * mask 2 and index [1], plays the main part.
 */
#include "alarms/detectors/detectors.h"

#include "alarms/panel/internal.h"
#include "alarms/services/services.h"
#include "alarms/testing/alarm_unit.h"
#include "board/systemstate/systemstate.h"

#include <gtest/gtest.h>

namespace {

using namespace testing_alarms;

constexpr std::int64_t minute = 60'000;

class Detectors : public testing::Test {
  protected:
    static void SetUpTestSuite() { start(); }
    // All 32 bits, so each detector is enabled.
    void SetUp() override { set("alm_enable", "4294967295"); }
    void TearDown() override {
        close_contacts("");
        for (const char *name : {"alm_rec_duration", "alm_repeat_limit", "alm_stuck_time"})
            set(name + std::string("[1]"), "0");
        set("alm_omit_reset", "1");
        // Longer than a tick, so that pulses of 0 seconds have ended before the check.
        pass(2100);
        EXPECT_EQ(detectors_active(), 0U);
    }
};

// The pulse lasts 5 seconds from opening: still there after 4, gone after 6.1, which leaves a
// second for the tick that ends it.
TEST_F(Detectors, AContactAlarmsAndItsPulseIsExtended) {
    set("alm_rec_duration[1]", "5");
    close_contacts("2");
    EXPECT_EQ(detectors_active(), 2U);
    EXPECT_EQ(value("detector_state"), "2");
    close_contacts("");
    EXPECT_EQ(detectors_closed(), 0U);
    pass(4000);
    EXPECT_EQ(detectors_active(), 2U);
    pass(2100);
    EXPECT_EQ(detectors_active(), 0U);

    set("alm_enable", "1");
    // Detector 2 is disabled: its contact shows among the closed ones but alarms nobody. Number 99
    // leaves no trace.
    close_contacts("1-2,99");
    EXPECT_EQ(detectors_active(), 1U);
    EXPECT_EQ(detectors_closed(), 3U);
}

TEST_F(Detectors, OpenContactsAlarmWhereTheyRestClosed) {
    // With a sense of 7 the first three detectors alarm when open, so these closed contacts are at
    // rest.
    close_contacts("1-3");
    set("alm_sense[0]", "7");
    pass(1100);
    EXPECT_EQ(detectors_active(), 0U);
    // An empty file must not pass for three open contacts, which would alarm.
    std::ofstream(home().path() + "/contacts").close(); // a shell that hasn't written yet
    pass(100);
    EXPECT_EQ(detectors_active(), 0U);
    close_contacts("1,3");
    EXPECT_EQ(detectors_active(), 2U);
    set("alm_sense[0]", "0");
}

// Setting the clock ahead makes nobody stuck.
TEST_F(Detectors, AStuckOneIsOmittedUntilItOpens) {
    set("alm_stuck_time[1]", "60");
    close_contacts("2");
    // Stuck times are measured in ticks, not by the wall clock, so a year's jump changes nothing.
    timer_set_wall_seconds(timer_wall_seconds() + 86400 * 365);
    pass(minute / 2);
    EXPECT_EQ(detectors_active(), 2U);
    // 61.1 seconds in all: past the limit of 60 and the next tick.
    pass(minute / 2 + 1100);
    EXPECT_EQ(detectors_active(), 0U);
    EXPECT_EQ(detectors_stuck(), 2U);
    close_contacts("");
    EXPECT_EQ(detectors_stuck(), 0U);
    close_contacts("2");
    EXPECT_EQ(detectors_active(), 2U);
    timer_set_wall_seconds(sunday);
}

TEST_F(Detectors, OneThatCallsTooOftenIsOmittedForAnHour) {
    set("alm_repeat_limit[1]", "5");
    // Four calls alarm; the fifth reaches the limit and never becomes active.
    for (const bool is_fifth : {false, false, false, false, true}) {
        close_contacts("2");
        EXPECT_EQ(detectors_active(), is_fifth ? 0U : 2U);
        close_contacts("");
        // Lets the pulse end. Closing within it would not be a new call.
        pass(1100);
    }
    EXPECT_EQ(detectors_repetitive(), 2U);
    pass(60 * minute);
    EXPECT_EQ(detectors_repetitive(), 0U);
    close_contacts("2");
    EXPECT_EQ(detectors_active(), 2U);

    // The closing above was the first call, so the fourth turn brings the fifth and omits the
    // detector.
    for (int i = 0; i < 5; ++i) { // people on their way out
        close_contacts("");
        pass(1100);
        close_contacts("2");
    }
    EXPECT_EQ(detectors_repetitive(), 2U);
    close_contacts("");
    // The detector is trusted again at once, without waiting for its review.
    update_system_state(SET_STATE);
    pass(100);
    EXPECT_EQ(detectors_repetitive(), 0U);
    close_contacts("2");
    EXPECT_EQ(detectors_active(), 2U);
}

// Those who left by the door aren't why it is omitted by night. One that the wind moves still is,
// though each time somebody seems to come in.
TEST_F(Detectors, CallsCountFromWhenAllHaveLeft) {
    set("alm_repeat_limit[1]", "5");
    set("timer_enable", "1"); // they keep the state
    // Calls from before are more than an hour old by the end and no longer count.
    pass(60 * minute);
    const auto is_heard = [] {
        close_contacts("2");
        const bool alarms = detectors_active() == 2;
        close_contacts("");
        pass(1100);
        return alarms;
    };
    // Four calls before setting and four during it would pass the limit of 5, unless the first
    // four were forgotten in between.
    for (int i = 0; i < 4; ++i) EXPECT_TRUE(is_heard());
    update_system_state(SET_IN_PROGRESS);
    for (int i = 0; i < 4; ++i) EXPECT_TRUE(is_heard());
    update_system_state(SET_STATE);
    // Coming in and setting again keeps the calls here, so the fifth is omitted.
    for (const bool is_fifth : {false, false, false, false, true}) {
        update_system_state(UNSET_IN_PROGRESS);
        update_system_state(SET_STATE);
        pass(100);
        EXPECT_EQ(is_heard(), !is_fifth);
    }
    update_system_state(UNSET_STATE);
    set("timer_enable", "0");
}

TEST_F(Detectors, OperatorsOmitSimulateAndRestore) {
    close_contacts("2,3");
    set("alm_omit_detector", "6");
    EXPECT_EQ(detectors_active(), 0U);
    // 4 is BY_HAND, for detectors 2 and 3.
    EXPECT_TRUE(value("alm_omit_string").starts_with("0 ,4 ,4 ,0"));
    set("alm_restore_detector", "2");
    pass(10);
    EXPECT_EQ(detectors_active(), 2U) << "its contact is still closed";
    // The first three numbers are out of range and do nothing. Detector 4 adds 8 to the 2 that is
    // active, which gives 10.
    for (const char *detector : {"0", "33", "4000000000", "4"}) set("alm_test", detector);
    pass(10);
    EXPECT_EQ(detectors_active(), 10U);
    EXPECT_EQ(detectors_read_input(1, 2), 1);
    EXPECT_EQ(detectors_read_input(1, 32), 0xFFFF);
    EXPECT_EQ(detectors_read_input(-1, 0), 0xFFFF);
}

// The ninth contact of a bank is also the tamper contact of the first one.
TEST_F(Detectors, OfThePanelAlarmThoughTheyTellOfTampering) {
    const auto say = [](std::uint16_t inputs) {
        panel::the_board.lock()->devices[PANEL_INPUTS].set_inputs(0xFFFF, inputs);
        pass(1200);
    };
    {
        // The block gives the lock back before say() takes it.
        const auto board = panel::the_board.lock();
        board->has_port = true;
        board->line = panel::line_state::connected;
    }
    say(0x100);
    set("alm_address[0]", std::to_string(PANEL_INPUTS));
    pass(1200);
    // 0x100 is the ninth contact and so detector 9; shifted by 8 it gives 1, the tamper bit of
    // detector 1.
    for (const std::uint16_t inputs : {0x100, 0, 0x100, 0}) {
        say(inputs);
        EXPECT_EQ(detectors_active(), inputs);
        EXPECT_EQ(detectors_in_tamper(), inputs >> 8);
    }
    set("alm_address[0]", "1");
}

// After a power failure it may start later than the unit, or somebody mends its cable days later.
TEST_F(Detectors, OfABoardOnTheBusAlarmHoweverLateItAnswers) {
    // Static, so that the lambda below can use it without a capture.
    static bool answers = false;
    const auto before = alarm_calls;
    alarm_calls.bus_device_answers = [](int device) { return answers && device == 96; };
    alarm_calls.bus_input = [](int, int input) { return input == 2 ? 0 : 1; }; // one is closed
    set("alm_address[0]", "15");
    set("alarm_mode[18]", std::to_string(ZONE_SYSTEM_DOWN));
    set_system_up_state(SYSTEM_UP, "test");
    pass(5000);
    EXPECT_EQ(detectors_active(), 0U);
    answers = true;
    // Two ticks: the first notices the answer, the second sets up the inputs.
    pass(2100);
    // The 16 virtual inputs come first, so input 2 of the board has index 16 + 2 = 18.
    EXPECT_EQ(detectors_active(), 1U << 18);
    // A closed contact that ends recording does so when it closes anew, as after a start.
    EXPECT_EQ(system_up_state(), SYSTEM_UP);
    set("alarm_mode[18]", "0");
    set("alm_address[0]", "1");
    // "ALARM" takes up the new address before the replaced calls are put back.
    pass(100);
    alarm_calls = before;
}

} // namespace

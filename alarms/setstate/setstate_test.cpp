/*
 * Drives a running alarm unit and checks which state it reaches by timers, holidays, key switch,
 * zones and forced times, and what tones, relays and reports come with it. The tests work from
 * outside: they store settings by name, close contacts, set the clock and let time pass, then read
 * the state. One unit serves the whole suite, so settings, contacts and clock carry over between
 * steps and tests. TearDown resets the weekly timers, the clock and the state; a test that turns
 * on zones or reports turns them off itself.
 */
#include "alarms/setstate/setstate.h"

#include "alarms/services/services.h"
#include "alarms/setstate/internal.h"
#include "alarms/testing/alarm_unit.h"
#include "board/bootwords/bootwords.h"

#include <gtest/gtest.h>

namespace {

using namespace testing_alarms;

constexpr std::uint32_t hour = 3600;
constexpr std::uint32_t day = 24 * hour;

// Passes a little over a second, so that the check which runs once a second has seen the new time
// before the caller looks at the state.
void set_clock(std::uint32_t time) {
    timer_set_wall_seconds(time);
    pass(1100);
}

class State : public testing::Test {
  protected:
    static void SetUpTestSuite() { start(); }
    // The timers go off before the state is unset, or their next check could set it again. The
    // expectation after another second shows that nothing left over from the test still asks for a
    // different state.
    void TearDown() override {
        for (const char *name : {"timer_enable", "schedule_mode"}) set(name, "0");
        set_clock(sunday);
        set("timer_set[0]", "0,0,0,0,0,0,0");
        set("timer_unset[0]", "0,0,0,0,0,0,0");
        update_system_state(UNSET_STATE);
        pass(1100);
        EXPECT_EQ(system_state(), UNSET_STATE);
    }
};

TEST_F(State, FollowsTheWeeksTimers) {
    set("timer_set[0]", "64800,28800,3600,0");
    set("timer_unset[0]", "28800,64800,3600,0");
    set("timer_override_set", std::to_string(6 * day + 23 * hour));
    set("timer_override_unset", std::to_string(2 * hour));
    // Sunday is set from 18:00 to 08:00, Monday from 08:00 to 18:00, Tuesday all day by equal
    // times, and Wednesday not at all. The override runs from Saturday 23:00 to Sunday 02:00, so
    // it also covers the turn of the week; at 02:00 sharp it is over and Sunday's timer counts.
    const struct {
        std::uint32_t weekday, hour;
        system_set_state state, with_override;
    } cases[] = {
        {0, 1, SET_STATE, OVERRIDE_STATE}, {0, 2, SET_STATE, SET_STATE},
        {0, 8, UNSET_STATE, UNSET_STATE},  {0, 18, SET_STATE, SET_STATE},
        {1, 7, UNSET_STATE, UNSET_STATE},  {1, 17, SET_STATE, SET_STATE},
        {2, 0, SET_STATE, SET_STATE},      {3, 12, UNSET_STATE, UNSET_STATE},
        {6, 22, UNSET_STATE, UNSET_STATE}, {6, 23, UNSET_STATE, OVERRIDE_STATE},
    };
    for (const auto &each : cases) {
        // Asks the schedule directly, so the clock needn't move for these cases.
        const std::int64_t time = sunday + each.weekday * day + each.hour * hour;
        set("schedule_mode", "0");
        EXPECT_EQ(set_state::scheduled_state(time), each.state) << each.weekday << " " << each.hour;
        set("schedule_mode", "2");
        EXPECT_EQ(set_state::scheduled_state(time), each.with_override)
            << each.weekday << " " << each.hour;
    }
    set("schedule_mode", "0");
    set("timer_enable", "3");
    // 08:00 is the first moment outside Sunday's hours, as the end doesn't belong to them.
    set_clock(sunday + 8 * hour);
    EXPECT_EQ(system_state(), UNSET_STATE);
    set_clock(sunday + 18 * hour);
    EXPECT_EQ(system_state(), SET_STATE);
    // Leaves the last digit of the seconds open, because the change comes with a check shortly
    // after the clock was set.
    EXPECT_TRUE(system_state_text().starts_with("System Secure at 18:00:0"));
    evaluate_startup_state(); // after a power cut
    EXPECT_EQ(system_state(), SET_STATE);
    set("timer_override_set", "0");
    set("timer_override_unset", "0");
}

TEST_F(State, Holidays) {
    set("schedule_mode", "2");
    set("holiday_on[1]", "0");
    set("holiday_off[1]", "0");
    const std::uint32_t monday = sunday + day;
    // Two of these are kept. The first is given as 05:00 and stored as the midnight of its day;
    // the one that is over, the one with profile 11 and the one that is no date leave slot 2
    // empty.
    for (const std::string &each :
         {std::to_string(monday + 5 * hour) + ",1", std::to_string(monday + day) + ",2",
          std::to_string(sunday - day) + ",1", // over
          std::to_string(monday + 3 * day) + ",11", std::string("x")})
        set("holiday_add", each);
    EXPECT_EQ(value("holiday_date[0]"), std::to_string(monday));
    EXPECT_EQ(value("holiday_date[2]"), "0");
    // The same kind of day gives two answers: profile 1 has an override and profile 2 has none, so
    // Tuesday is simply unset.
    EXPECT_EQ(set_state::scheduled_state(monday + 12 * hour), OVERRIDE_STATE);
    EXPECT_EQ(set_state::scheduled_state(monday + day), UNSET_STATE);
    // Somebody mistypes the year, and sets it right at once.
    set("timer_enable", "3");
    // By this clock both holidays are long over, yet they must survive the second or so until it
    // is set right.
    set_clock(sunday + 365 * day);
    set_clock(sunday);
    EXPECT_EQ(value("holiday_date[0]"), std::to_string(monday));
    // Adding a date again with profile 0 takes the holiday away.
    for (const std::uint32_t date : {monday, monday + day})
        set("holiday_add", std::to_string(date) + ",0");
    EXPECT_EQ(value("holiday_date[0]"), "0");
}

TEST_F(State, AKeySwitchLeavesTimeToGo) {
    set("timer_keyswitch_contact", "8");
    set("alarm_exit_relay", "3");
    set("timer_enable", "7");
    pass(1100);
    // Contacts are named from 1 here but counted from 0 in the settings, so contact 9 is the key
    // switch stored as 8.
    close_contacts("9");
    EXPECT_EQ(system_state(), SET_IN_PROGRESS);
    EXPECT_EQ(relays_on(), "3");
    // Together with the next wait this puts the end of the leaving time between 28 and 31 seconds.
    // The exit relay goes off with it.
    pass(28'000);
    EXPECT_EQ(system_state(), SET_IN_PROGRESS);
    pass(3000);
    EXPECT_EQ(system_state(), SET_STATE);
    EXPECT_EQ(relays_on(), "");
    EXPECT_EQ(boot_word_read(BOOT_WORD_SYSTEM_STATE_TIME), 1U);

    // The key is still on, so when the entry time runs out the system falls back to set. Turning
    // the key off then unsets it with no delay.
    system_entry_begins();
    EXPECT_EQ(system_state(), UNSET_IN_PROGRESS);
    pass(31'000);
    EXPECT_EQ(system_state(), SET_STATE) << "nobody has unset it";
    close_contacts("");
    EXPECT_EQ(system_state(), UNSET_STATE);

    // The key goes back after 20 of the 30 or so seconds. Another 20 seconds later the leaving
    // time would be over, so this shows that the pending change was dropped and the relay
    // released.
    close_contacts("9"); // who comes back while the time runs
    pass(20'000);
    close_contacts("");
    pass(20'000);
    EXPECT_EQ(system_state(), UNSET_STATE);
    EXPECT_EQ(relays_on(), "");
}

TEST_F(State, ZonesSetIt) {
    set("alm_enable", "3");
    set("alarm_mode[0]", "32768,524288");
    // Contact 1 asks for set and contact 2 for override; with both closed, override wins. Going up
    // leaves time to go each time, while going back from override to set takes effect by the next
    // check.
    close_contacts("1");
    EXPECT_EQ(system_state(), SET_IN_PROGRESS);
    pass(31'000);
    EXPECT_EQ(system_state(), SET_STATE);
    close_contacts("1-2");
    EXPECT_EQ(system_state(), OVERRIDE_IN_PROGRESS);
    pass(31'000);
    EXPECT_EQ(system_state(), OVERRIDE_STATE);
    close_contacts("1");
    pass(1100);
    EXPECT_EQ(system_state(), SET_STATE);
    close_contacts("");
    pass(1100);
    EXPECT_EQ(system_state(), UNSET_STATE);
    set("alarm_mode[0]", "0,0");
    set("alm_enable", "0");
}

// Contacts: 1 sets the system, 2 is the entry door, 3 a window, 4 a panic button.
TEST_F(State, ThePanelSoundsTheNewestTone) {
    static std::string heard;
    // The lambda has no captures, so that it can stand in a table of plain functions; this is why
    // heard is static. It and the front end are global and are put back at the end.
    const auto usual = std::exchange(alarm_calls.play_tone, [](int tone, int) {
        heard += std::to_string(tone);
        return 0;
    });
    const std::string board = std::exchange(hw_config.front_end, "mt9d131"); // sounds them itself
    set("alm_enable", "15");
    set("alarm_mode[0]", "32768,2228224,2097152,0");
    struct step {
        const char *contacts;
        int seconds;
        const char *tones, *what;
    };
    // The contacts of a step are all that are closed then, so "1,2" after "1-3" opens the window
    // again. The tones are those started during the step, one after the other: "10" is tone 1
    // while somebody leaves and then 0, which ends it.
    for (const step &each : {step{"1", 1, "1", "somebody leaves"},
                             {"1,2", 1, "", "by the entry door"},
                             {"1", 31, "0", "it is set"},
                             {"1,2", 1, "2", "somebody enters"},
                             {"1-3", 1, "4", "and another one by a window"},
                             {"1,2", 2, "2", "which is closed"},
                             {"1,2", 31, "4", "nobody unsets it"},
                             {"1-3", 1, "4", "the window again"},
                             {"2,3", 2, "0", "somebody unsets it"},
                             {"1", 32, "10", "it is set again"},
                             {"1,2", 1, "2", "somebody enters"},
                             {"1,2,4", 1, "4", "and presses the panic button"},
                             {"2,4", 2, "0", "which he still holds when he unsets it"},
                             {"2", 2, "", "and lets go"},
                             {"2,4", 1, "4", "the next one"},
                             {"", 2, "0", "all is over"}}) {
        // Cleared before the contacts move, because a tone may start as soon as they do.
        heard.clear();
        close_contacts(each.contacts);
        pass(1000 * each.seconds);
        EXPECT_EQ(heard, each.tones) << each.what;
    }
    close_contacts("4");
    // Drops the tone that the button itself has started, so that the 4 expected below must come
    // from the evaluation at the start.
    heard.clear();
    set_state::present = STARTUP_STATE;
    evaluate_startup_state();
    EXPECT_EQ(heard, "4") << "the alarm began before the state was known";
    close_contacts("");
    pass(2000);
    alarm_calls.play_tone = usual;
    hw_config.front_end = board;
    set("alarm_mode[0]", "0,0,0,0");
    set("alm_enable", "0");
}

// Who turns the second key while the first one still lets people leave.
TEST_F(State, WhatIsAskedForMeanwhileComesAfterwards) {
    set("alm_enable", "3");
    set("alarm_mode[0]", "32768,524288");
    close_contacts("1");
    // The wish for override comes while the time to leave for set still runs. It doesn't interrupt
    // or restart that time: 31 seconds after the first key the system is in override, with no
    // second wait.
    close_contacts("1-2");
    EXPECT_EQ(system_state(), SET_IN_PROGRESS);
    pass(31'000);
    EXPECT_EQ(system_state(), OVERRIDE_STATE);
    // The same on the way in: contact 2 opens during the entry time, and when that ends the system
    // goes to set instead of back to override.
    system_entry_begins();
    close_contacts("1");
    pass(31'000);
    EXPECT_EQ(system_state(), SET_STATE);
    close_contacts("");
    pass(1100);
    EXPECT_EQ(system_state(), UNSET_STATE);
    set("alarm_mode[0]", "0,0");
    set("alm_enable", "0");
}

// The last one pulls the door behind him, or leaves it open all night.
TEST_F(State, ADoorThatStaysOpenIsReported) {
    for (const auto &[name, text] :
         {std::pair{"alm_enable", "3"},
          {"alarm_reporting", "1"},
          {"alarm_mode[0]", "32768,2228232"}, // an entry route, while set
          {"alm_rec_duration[1]", "10"}})
        set(name, text);
    for (const bool stays_open : {false, true}) {
        close_contacts("1");
        // The door opens after 25 seconds, while people may still leave. Six seconds later that
        // time is over; a door still open then starts the entry time, and a closed one lets the
        // system be set.
        pass(25'000);
        close_contacts("1-2");
        if (!stays_open) close_contacts("1");
        pass(6000);
        EXPECT_EQ(system_state(), stays_open ? UNSET_IN_PROGRESS : SET_STATE);
        EXPECT_EQ(take_reports(), "") << "he may come back";
        // Outlasts the entry time. Nobody has unset the system, so it is set again and the open
        // door is now reported.
        pass(60'000);
        EXPECT_EQ(system_state(), SET_STATE);
        const std::string told = take_reports();
        EXPECT_EQ(told.find("Entry route") != told.npos, stays_open) << told;
        // The first and the last place are the same, so it is reported at most once. With no
        // report both are npos, which are equal too.
        EXPECT_EQ(told.find("Entry route"), told.rfind("Entry route"));
        close_contacts("");
        pass(1100);
    }
    for (const char *name : {"alm_enable", "alarm_reporting", "alm_rec_duration[1]"})
        set(name, "0");
    set("alarm_mode[0]", "0,0");
}

// He turns the key, and goes by the door when the timer or the centre sets the system, too.
TEST_F(State, WhoLeavesIsntReportedWhoeverSetsIt) {
    for (const auto &[name, text] : {std::pair{"timer_keyswitch_contact", "8"},
                                     {"timer_set[0]", "64800"},
                                     {"timer_enable", "7"},
                                     {"forced_set_enable", "1"},
                                     {"alm_enable", "1"},
                                     {"alarm_reporting", "1"},
                                     {"alarm_mode[0]", "2228232"}}) // an entry route, while set
        set(name, text);
    enum setter { BY_TIMER, BY_CENTRE, INTO_OVERRIDE };
    for (const setter by : {BY_TIMER, BY_CENTRE, INTO_OVERRIDE}) {
        if (by == INTO_OVERRIDE) { // on weekends
            set("schedule_mode", "2");
            set("timer_override_set", std::to_string(18 * hour));
            set("timer_override_unset", std::to_string(day));
        }
        // Ten seconds before the hour, so that the timer or the override window begins while the
        // time to leave is running. The centre's case stays at noon, away from the timer.
        set_clock(sunday + (by == BY_CENTRE ? 12 : 18) * hour - 10);
        close_contacts("9");
        close_contacts("1,9");
        close_contacts("9");
        pass(1100);
        if (by == BY_CENTRE) set("forced_set", std::to_string(sunday + 13 * hour));
        // Now the hour has passed, but the leaving time has not. The timer and the override wait
        // for it, while the centre's command has set the system at once.
        pass(12'000);
        EXPECT_EQ(system_state(), by == BY_CENTRE ? SET_STATE : SET_IN_PROGRESS);
        pass(60'000);
        EXPECT_EQ(system_state(), by == INTO_OVERRIDE ? OVERRIDE_STATE : SET_STATE);
        // The door was used while leaving, so it must not be reported, whichever of the three has
        // ended that time.
        EXPECT_EQ(take_reports(), "");
        set("forced_set", "0");
        // The key unsets the system although the timer's hours run until midnight.
        close_contacts("");
        pass(1100);
        EXPECT_EQ(system_state(), UNSET_STATE);
    }
    set("timer_override_set", "0");
    set("timer_override_unset", "0");
    for (const char *name : {"forced_set_enable", "alm_enable", "alarm_reporting", "alarm_mode[0]"})
        set(name, "0");
}

// The system is in override while files are sent.
TEST_F(State, AnArchiveThatBeginsLeavesTimeToGo) {
    for (const auto &[name, text] : {std::pair{"timer_keyswitch_contact", "8"},
                                     {"timer_enable", "7"},
                                     {"forced_override_enable", "1"},
                                     {"alm_enable", "1"},
                                     {"alarm_reporting", "1"},
                                     {"alarm_mode[0]", "131080"}}) // an entry route
        set(name, text);
    // The archive starts 5 seconds after the key is turned. The short one is over about 11 seconds
    // into the leaving time, the long one well after its end.
    for (const int archive_ms : {5'000, 60'000}) {
        const bool is_short = archive_ms < 30'000;
        close_contacts("9");
        pass(5000);
        download_override_timer_set(timer_wall_seconds() + 3000);
        pass(1000);
        close_contacts("1,9");
        close_contacts("9");
        pass(archive_ms);
        // The override doesn't cut the leaving time short. It takes effect when that has ended, if
        // the archive is still being sent by then.
        EXPECT_EQ(system_state(), is_short ? SET_IN_PROGRESS : OVERRIDE_STATE);
        download_override_timer_set(0);
        pass(2100);
        // After the short archive the leaving time goes on as if nothing had happened. After the
        // long one the key, which is still on, brings the system back to set without a new wait.
        EXPECT_EQ(system_state(), is_short ? SET_IN_PROGRESS : SET_STATE);
        pass(60'000);
        EXPECT_EQ(system_state(), SET_STATE);
        EXPECT_EQ(take_reports(), "");
        close_contacts("");
        pass(1100);
    }
    for (const char *name :
         {"forced_override_enable", "alm_enable", "alarm_reporting", "alarm_mode[0]"})
        set(name, "0");
}

// Burglars come first, and then somebody by the door.
TEST_F(State, AlarmsGoOnWhileSomebodyEnters) {
    set("timer_unset[0]", "86400");
    set("timer_enable", "3");
    // From 0 to 86400 is the whole day, so the timer sets the system by the next check.
    pass(1100);
    EXPECT_EQ(system_state(), SET_STATE);
    set("alm_enable", "1");
    set("alm_rec_duration", "60");
    close_contacts("1");
    // The contact opens at once, but the duration of 60 keeps the alarm active. The entry time
    // must not end it.
    close_contacts("");
    system_entry_begins();
    pass(1100);
    EXPECT_EQ(system_state(), UNSET_IN_PROGRESS);
    EXPECT_EQ(detectors_active(), 1U);
    update_system_state(UNSET_STATE);
    // Far less than the 60 seconds, so it is the unset state that ends the alarm.
    pass(100);
    EXPECT_EQ(detectors_active(), 0U);
    set("alm_rec_duration", "0");
    set("alm_enable", "0");
}

TEST_F(State, APowerCutChangesNothing) {
    set("timer_keyswitch_contact", "8");
    set("timer_set[0]", "64800");
    set("timer_enable", "7");
    set_clock(sunday + 18 * hour);
    EXPECT_EQ(system_state(), SET_STATE) << "by timer, with the key switch off";
    // The key switch is off as before, and an unchanged key must not unset what the timer has set.
    evaluate_startup_state();
    EXPECT_EQ(system_state(), SET_STATE);
    close_contacts("9");
    // Turning the key on and off again is a change, so it unsets the system within the timer's
    // hours. The next start must not let the timer set it again.
    close_contacts("");
    EXPECT_EQ(system_state(), UNSET_STATE);
    evaluate_startup_state();
    EXPECT_EQ(system_state(), UNSET_STATE);
}

TEST_F(State, TheKeySwitchDecidesWhenTheClocksMemoryIsEmpty) {
    set("timer_keyswitch_contact", "8");
    set("timer_enable", "7");
    close_contacts("9");
    pass(31'000);
    // The key stays on, so a state of set below can come just from the evaluation at the start.
    update_system_state(UNSET_STATE);
    test_clock::memory.fill(0);
    // The first start finds the memory empty and goes by the key. The second must come to the same
    // state with what the first has left there.
    for (int start = 0; start < 2; ++start) {
        evaluate_startup_state();
        EXPECT_EQ(system_state(), SET_STATE);
    }
    close_contacts("");
}

// With the key switch off and timers from 18 to 8: only who has disarmed the system does so.
TEST_F(State, AForcedStateOrAPowerCutLeavesItAsItWas) {
    set("timer_keyswitch_contact", "8");
    set("timer_set[0]", "64800,64800");
    set("timer_unset[0]", "0,28800");
    set("timer_enable", "7");
    set("forced_override_enable", "1");
    // The hours count from Sunday midnight, and the timers keep the system set from Sunday 18:00
    // to Monday 08:00. From 20 to 22 nothing switches, so the earlier state returns, also when the
    // key has unset it. From 12 to 20 the timer has set it meanwhile, and by 33, Monday 09:00, it
    // has unset it.
    const struct {
        std::uint32_t begin, end; // hours
        bool is_unset_by_key;
        system_set_state state;
    } cases[] = {
        {20, 22, false, SET_STATE}, {20, 22, true, UNSET_STATE},      {12, 14, false, UNSET_STATE},
        {12, 20, false, SET_STATE}, {20, 24 + 9, false, UNSET_STATE},
    };
    for (const auto &each : cases)
        for (const bool is_forced : {true, false})
            for (const bool is_off : {true, false}) {
                // Neither forced nor off would leave nothing to come back from.
                if (!is_forced && !is_off) continue;
                // At 10:00 the timers want it unset. Passing through that hour makes them switch
                // anew on the way to 20:00, so what the case before has left, such as unset by
                // key, doesn't count.
                set_clock(sunday + 10 * hour);
                set_clock(sunday + each.begin * hour);
                if (each.is_unset_by_key)
                    for (const char *contacts : {"9", ""}) close_contacts(contacts);
                const std::uint32_t end = sunday + each.end * hour;
                if (is_forced) {
                    set("forced_override", std::to_string(end - 1));
                    EXPECT_EQ(system_state(), OVERRIDE_STATE);
                }
                // Sets the clock without letting time pass, so that in the cases with a power cut
                // the start is evaluated before a regular check sees the new time.
                timer_set_wall_seconds(end);
                if (is_off) evaluate_startup_state();
                pass(63'000); // until the clock is believed
                EXPECT_EQ(system_state(), each.state)
                    << each.begin << " to " << each.end << (is_forced ? ", forced" : "")
                    << (is_off ? ", off" : "") << (each.is_unset_by_key ? ", by key" : "");
            }
}

TEST_F(State, ACentreForcesIt) {
    set("forced_set", std::to_string(sunday + hour));
    // A time that isn't allowed is put back to 0 as well as ignored.
    EXPECT_EQ(system_state(), UNSET_STATE) << "nobody has allowed it";
    EXPECT_EQ(value("forced_set"), "0");
    set("forced_set_enable", "1");
    set("forced_override_enable", "1");
    set("forced_set", std::to_string(sunday + hour));
    EXPECT_EQ(system_state(), SET_STATE);
    set("forced_override", std::to_string(sunday + hour));
    EXPECT_EQ(system_state(), OVERRIDE_STATE);
    // A newer forced state takes the place of the older one, whose time is cleared.
    EXPECT_EQ(value("forced_set"), "0");
    EXPECT_EQ(boot_word_read(BOOT_WORD_OVERRIDE_TIME), sunday + hour);
    // 90 seconds before the end, of which about 63 pass here, so the override must still hold.
    set_clock(sunday + hour - 90);
    pass(62'000);
    EXPECT_EQ(system_state(), OVERRIDE_STATE);
    // The wrong date lies beyond the end of the override, but a leap of the clock must not end it
    // at once. Back at 30 seconds before the end, it still runs out on time.
    set_clock(sunday + 2 * day); // somebody mistypes the date, and sets it right at once
    set_clock(sunday + hour - 30);
    EXPECT_EQ(system_state(), OVERRIDE_STATE);
    pass(31'000);
    EXPECT_EQ(system_state(), UNSET_STATE);
    set_clock(sunday + 400 * day); // a wrong clock, which satellites set
    set("forced_override", std::to_string(sunday + 400 * day + 100));
    // The clock goes back by more than a year, with 100 seconds left to run. The end moves along
    // with it, to about 100 seconds after the new time, and after two waits of 60 seconds it is
    // over.
    set_clock(sunday + hour);
    pass(60'000);
    EXPECT_EQ(system_state(), OVERRIDE_STATE);
    EXPECT_NEAR(boot_word_read(BOOT_WORD_OVERRIDE_TIME), sunday + hour + 100, 5);
    pass(60'000);
    EXPECT_EQ(system_state(), UNSET_STATE) << "for more than a year";
    set_clock(sunday + hour);
    set("timer_enable", "3");
    set("forced_override", std::to_string(sunday + 2 * hour));
    EXPECT_EQ(system_state(), OVERRIDE_STATE);
    set("forced_override", "0");
    // The timers have no hours here, as begin and end are both 0, so they want the system unset.
    EXPECT_EQ(system_state(), UNSET_STATE) << "the timers count again";

    set("timer_keyswitch_contact", "8");
    set("timer_enable", "7");
    set("forced_unset_enable", "1");
    set("forced_unset", std::to_string(sunday + 2 * hour));
    // Turning the key ends the forced unset state before its time and begins to set the system,
    // with the usual time to leave.
    close_contacts("9");
    EXPECT_EQ(value("forced_unset"), "0");
    pass(2100);
    EXPECT_EQ(system_state(), SET_IN_PROGRESS) << "with the time to leave";
    close_contacts("");
}

} // namespace

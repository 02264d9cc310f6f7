/*
 * Feeds zone results, activity and records of analytics into the running unit, lets time pass and
 * checks what comes of them: relays, events, reports and the texts of pictures. The unit is
 * started once for all tests, so settings and stored events outlive a test unless it or TearDown()
 * sets them back. Most tests pass 1100 ms after a change of settings, a little more than the
 * second that "VMD_CLI" waits at most between two passes. Indexes of settings count from 0 but
 * cameras from 1, so "vmd_mode[1]" belongs to camera 2, and in masks camera 1 is bit 0.
 */
#include "analytics/vmd/vmd.h"

#include "alarms/events/events.h"
#include "alarms/reporting/internal.h"
#include "alarms/testing/alarm_unit.h"
#include "analytics/settings/settings.h"
#include "analytics/vmdserv/vmdserv.h"
#include "board/eeprom/eeprom.h"
#include "cameras/vidfncs/vidfncs.h"
#include "fs/testing/memfs.h"
#include "runtime/text/text.h"
#include "telemetry/manager/manager.h"

#include <algorithm>

#include <gtest/gtest.h>

namespace {

using namespace testing_alarms;

// Cameras 1 to 3 belong to another unit, which tells what moves there.
class MotionAlarms : public testing::Test {
  protected:
    // Variables have to exist before set() can change them, and the cameras get their modes before
    // vmd_start(), so that the first pass already finds them at another unit.
    static void SetUpTestSuite() {
        start();
        memfs::mount("/hdd0");
        std::strcpy(eeprom_boot.dbasedrive, "hdd0");
        dbase_start();
        vidfncs_init();
        va_variables_create();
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
        // Longer than the five seconds that an alarm goes on after the last movement and the five
        // after which unheard zones count as still. What is active after that was left behind by
        // the test, and would disturb the next one.
        pass(10'000);
        EXPECT_EQ(vmd_active_get(), 0U);
        EXPECT_EQ(relays_on(), "");
    }
    // The line of a picture of camera 1 that begins so.
    static std::string text(const char *begin) {
        // Without a line that begins so the result is empty. The line break isn't part of the
        // result.
        std::uint32_t flags = 0;
        const std::string all = vidfncs_build_comment(1, &flags);
        const std::size_t at = all.find(begin);
        return at == all.npos ? "" : all.substr(at, all.find('\n', at) - at);
    }
    // Bit 0 of `zones` is zone 1, so 4 means zone 3. The report replaces the one before, and 0
    // says that nothing moves any more.
    static void move(int camera, std::uint32_t zones) {
        vmd_zone_results results;
        results.active = zones;
        vmd_serv_zone_results_in(camera, results);
        kernel::settle();
    }
};

// 260 is 256 + 4, a relay and event recording without any time at which they count. 276 adds 16,
// always, and only then does the same movement raise an alarm.
TEST_F(MotionAlarms, LastUntilSomeSecondsAfterTheLastMovement) {
    set("vmd_enable[0]", "3");
    set("vmd_mode[0]", "260,16"); // relay and recording, but not armed; armed, but doing nothing
    set("vmd_relay[0]", "2,2");
    pass(1100);
    move(1, 4);
    EXPECT_EQ(vmd_active_get(), 0U);
    set("vmd_mode[0]", "276");
    pass(1100);
    // Eight seconds are more than an alarm lasts after one movement, so it stays on only if each
    // report prolongs it.
    for (int second = 0; second < 8; ++second) {
        // Bits 2 and 15: zones 3 and 16 move together. The higher one is kept as the triggered
        // zone, hence the 16 expected below.
        move(1, 0x8004);
        EXPECT_EQ(vmd_active_get(), 1U);
        EXPECT_EQ(relays_on(), "2");
        EXPECT_TRUE(profile_is_event(1));
        pass(1000);
        // An hour's leap of the wall clock may neither end the alarm nor prolong it.
        if (second == 3) timer_set_wall_seconds(timer_wall_seconds() + 3600); // the clock is set
    }
    EXPECT_EQ(vmd_triggered_zone(1), 16);
    EXPECT_TRUE(vmd_zone_in_motion(1, 3));
    EXPECT_FALSE(vmd_zone_in_motion(1, 4));
    move(1, 0);
    EXPECT_FALSE(vmd_zone_in_motion(1, 0));
    // What was begun ends, whatever the settings say by then.
    set("vmd_mode[0]", "0");
    // The last movement was told a second before the loop ended. The relay is thus looked at 3.9
    // seconds after it, still on, and 6.1 seconds after it, off.
    pass(2900);
    EXPECT_EQ(relays_on(), "2");
    pass(2200);
    EXPECT_EQ(relays_on(), "");
    EXPECT_FALSE(profile_is_event(1));
    EXPECT_EQ(vmd_active_get(), 0U);
}

// Without any extension an alarm still has to bridge the 160 ms between two reports, instead of
// ending and beginning again with each picture.
TEST_F(MotionAlarms, AreOneWhileSomethingMoves) {
    set("vmd_enable[0]", "1");
    set("vmd_mode[0]", "16");
    set("vmd_pulse_ext", "0");
    pass(1100);
    for (int picture = 0; picture < 12; ++picture) {
        move(1, 1);
        EXPECT_EQ(vmd_active_get(), 1U);
        pass(160);
    }
    set("vmd_pulse_ext", "5");
}

// The contact's zone and camera 1 both switch relay 2. It may go off only when neither of them
// needs it, whichever ends first.
TEST_F(MotionAlarms, ShareRelaysWithZones) {
    for (const auto &[name, value] : {std::pair("alm_enable", "1"),
                                      {"alarm_mode[0]", "256"},
                                      {"alarm_relay[0]", "2"},
                                      {"vmd_enable[0]", "1"},
                                      {"vmd_mode[0]", "272"},
                                      {"vmd_relay[0]", "2"}})
        set(name, value);
    close_contacts("1");
    pass(1100);
    move(1, 1);
    pass(1100);
    EXPECT_EQ(relays_on(), "2");
    close_contacts("");
    // 3.1 seconds after the movement its alarm still runs, so the open contact alone doesn't
    // release the relay.
    pass(2000);
    EXPECT_EQ(relays_on(), "2") << "the alarm by motion goes on";
    close_contacts("1");
    move(1, 0);
    // Now the other way round: the alarm by motion is over after six seconds, while the contact is
    // still closed.
    pass(6000);
    EXPECT_EQ(vmd_active_get(), 0U);
    EXPECT_EQ(relays_on(), "2") << "now the zone does";
    close_contacts("");
    set("alarm_mode[0]", "0");
}

// 1040 is 1024 + 16: cameras 1 and 2 count for zones, always. Camera 3 has only the 16, so its
// movement together with camera 1 adds nothing.
TEST_F(MotionAlarms, OfTwoCamerasTogetherMakeAZone) {
    for (const auto &[name, value] : {std::pair("zone_base[4]", "4"),
                                      {"zone_and[4]", "3"},
                                      {"zone_or[4]", "0"},
                                      {"alarm_mode[4]", "256"},
                                      {"alarm_relay[4]", "4"},
                                      {"vmd_enable[0]", "7"},
                                      {"vmd_mode[0]", "1040,1040,16"}})
        set(name, value);
    pass(1100);
    move(1, 1);
    move(3, 1);
    pass(1100);
    EXPECT_EQ(relays_on(), "");
    // Camera 1 moved 1.1 seconds ago and its alarm is still on, so the two overlap although their
    // movements don't.
    move(2, 1);
    pass(1100);
    EXPECT_EQ(relays_on(), "4");
    pass(7000);
    EXPECT_EQ(relays_on(), "");
    set("alarm_mode[4]", "0");
}

// The relay has to go off although the movement was never told to be over. A new movement, from
// still to moving, raises no alarm either while the script is in charge.
TEST_F(MotionAlarms, EndWhenAScriptTakesOver) {
    set("vmd_enable[0]", "1");
    set("vmd_mode[0]", "272");
    set("vmd_relay[0]", "3");
    pass(1100);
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
    // In decimal: 16384 is 0x4000, while unset; 32768 is 0x8000, while set; 65536 is 0x10000, with
    // override; 16 is always. 0 names no time, so the zones are never watched.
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
    // Takes the state back from the zones, for the tests that follow.
    system_state_by_zones({});
}

TEST_F(MotionAlarms, PicturesTellOfZonesButNotWhileTheCameraTurns) {
    set("vmd_enable[0]", "1");
    set("vmd_mode[0]", "16");
    set("vmd_chan1[9]", "5,6,200,1,1,20,20,0");
    pass(2200);
    // Zone 2, whose values begin at index 9 of "vmd_chan1". Its right edge of 200 is limited to
    // 79, the last column, and its bottom of 1 is raised to the top, 6.
    move(1, 2);
    EXPECT_EQ(text("Vmdzone:"), "Vmdzone:2,5,6,79,6");
    // Setting a handler returns the one before, which vmd_start() has set. So the test can call it
    // as telemetry does, with cameras from 0.
    const tlm_vmd_handler turns = tlm_set_vmd_handler(nullptr);
    turns(0, true);
    // The same report as before, but while the camera turns it counts as one without movement,
    // which also removes the line of the earlier one.
    move(1, 2);
    EXPECT_EQ(text("Vmdzone:"), "");
    turns(0, false);
    move(1, 0);
}

// Activity has to stay in the texts for a second, even if the next report is empty, or pictures
// taken less often than reports come would miss it.
TEST_F(MotionAlarms, EachPictureOfTheLastSecondTellsOfActivity) {
    static bool is_asked_for = false; // at the camera's unit
    vmd_stream_calls.set_up_activity = [](int camera, const vmd_activity_config *config) {
        if (camera == 1) is_asked_for = config != nullptr;
    };
    set("act_actions[0]", "1");
    // No time has passed since the setting changed: it has to wake "VMD_CLI" instead of waiting
    // for its next pass.
    EXPECT_TRUE(is_asked_for);
    vmd_activity_results results;
    results.active[2] = 0x0180;
    vmd_serv_activity_results_in(1, results);
    vmd_serv_activity_results_in(1, {});
    // Two readers, at 0 and at 400 ms, find the same: reading the activity doesn't use it up.
    for (const char *const whose : {"a viewer's", "the recorded one"}) {
        EXPECT_TRUE(text("Actmask:").starts_with("Actmask:0x0000,0x0000,0x0180,0x0000,")) << whose;
        pass(400);
    }
    // 1200 ms after the report, so its second is over.
    pass(400);
    EXPECT_TRUE(text("Actmask:").starts_with("Actmask:0x0000,0x0000,0x0000,"));
    set("act_actions[0]", "0");
    EXPECT_FALSE(is_asked_for);
    vmd_stream_calls = {};
}

// One movement is told and then nothing, not even its end. After three seconds it still counts;
// after six it has passed the 5000 ms of end_unheard_zones() and a further pass of "VMD_CLI".
TEST_F(MotionAlarms, NothingMovesBeforeACameraOutOfReach) {
    set("vmd_enable[0]", "2");
    set("vmd_mode[1]", "16");
    pass(1100);
    move(2, 1);
    pass(3000);
    EXPECT_TRUE(vmd_zone_in_motion(2, 0));
    pass(3000);
    EXPECT_FALSE(vmd_zone_in_motion(2, 0));
}

// Whoever shows the camera there makes the alarm.
TEST_F(MotionAlarms, ZonesAreAlsoWatchedForAnotherUnit) {
    // Static, so that the function below needs no capture to reach it.
    static bool is_watched = false;
    vmd_stream_calls.want_results = [](int camera, bool wanted) {
        if (camera == 3) is_watched = wanted;
    };
    set("vmd_mode[2]", "16");
    for (const bool wanted : {true, false}) {
        // 4 is bit 2, camera 3. It isn't in "vmd_enable", so only the other unit's wish makes it
        // watched.
        vmd_serv_watch_for_others(wanted ? 4 : 0);
        pass(1100);
        EXPECT_EQ(is_watched, wanted);
        // The results are wanted for somebody else. The zones are switched on only in the copy
        // that follow() hands to the camera's unit, so this unit's own state ignores the movement.
        move(3, 1);
        EXPECT_FALSE(vmd_zone_in_motion(3, 0));
        EXPECT_EQ(vmd_active_get(), 0U);
    }
    vmd_stream_calls = {};
}

// Which has forgotten, or never heard, how it is to watch the camera.
TEST_F(MotionAlarms, AnotherUnitHearsOfACameraThatIsItsFromNowOn) {
    static int told = 0;
    vmd_stream_calls.set_up_activity = [](int camera, const vmd_activity_config *) {
        if (camera == 1) ++told;
    };
    for (const char *const mode : {"2", "4"}) {
        // Counts anew for each mode, so that the check below is about the return to the other unit
        // alone.
        told = 0;
        set("cam_mode[0]", mode);
        pass(1100);
    }
    EXPECT_GT(told, 0);
    vmd_stream_calls = {};
}

// 24 is 16 + 8: always, and report. Zone 3 of camera 2 moves, and the report has to name the
// camera, counted from 1.
TEST_F(MotionAlarms, AreReportedAsWhatTheyAre) {
    set("alarm_reporting", "1");
    set("vmd_enable[0]", "2");
    set("vmd_mode[1]", "24");
    pass(1100);
    move(2, 4);
    pass(1100);
    std::uint64_t next = 0;
    const auto reports = reporting::lists_due(&next);
    ASSERT_EQ(reports.size(), 1U);
    EXPECT_NE(reports[0].text.find("VMD alarm initiated"), std::string::npos);
    EXPECT_NE(reports[0].text.find("Activating-Channel: 2\r\n"), std::string::npos);
    set("alarm_reporting", "0");
    move(2, 0);
}

// A record as analytics send it: a text, then what else there is of it.
void find(int camera, va_result_type type, const std::string &text, const std::string &rest) {
    // The type is in the first four bytes, the length of the text in the next ones, the text from
    // byte 8. What follows it begins at 4100, however short the text is. The length is written as
    // one byte, so texts must be shorter than 256.
    std::string message(4 + 4096, '\0');
    message[0] = static_cast<char>(type);
    message[4] = static_cast<char>(text.size());
    message.replace(8, text.size(), text);
    message += rest;
    analytics_results_dispatcher(camera, std::as_bytes(std::span(message)));
}

TEST_F(MotionAlarms, WhatWasReadOffMakesEventsOfItsOwn) {
    // Plates make events whether or not the camera is watched, unless they are switched off. Smoke
    // does so only where it raises no alarm, and that switch doesn't concern it.
    const struct {
        const char *enabled, *without_events;
        std::string events;
    } cases[] = {
        {"0", "0", "1 PLATE=AB 12 C=90%, 2 PLATE=CD 34 C=90%, 1 smoke, "},
        {"1", "0", "1 PLATE=AB 12 C=90%, 2 PLATE=CD 34 C=90%, "}, // smoke raises an alarm there
        {"0", "1", "1 smoke, "},
    };
    for (const auto &each : cases) {
        set("vmd_enable[0]", each.enabled);
        set("va_disable_db_events", each.without_events);
        // Otherwise the events of the case before would be counted again.
        dbase_reset_all();
        // The five characters of the plate and 27 zeros fill 32 bytes. The byte behind them is the
        // confidence: 0x5a is 90, the "C=90%" of the event's name.
        find(1, VA_PLATE, "", std::string("AB 12").append(27, '\0') + "\x5a");
        find(2, VA_PLATE, "", std::string("CD 34").append(27, '\0') + "\x5a");
        find(1, VA_SMOKE, "smoke", "\1");
        pass(100);
        std::string events;
        for (const stored_event &event : dbase_read_events({}))
            if (event.event.type == EVENT_VMD)
                events += std::to_string(event.event.camera) + " " + event.event.name + ", ";
        EXPECT_EQ(events, each.events) << each.enabled << each.without_events;
    }
    set("va_disable_db_events", "0");
}

// Two people cross two wires, and a bag stays: each of them counts.
TEST_F(MotionAlarms, EachFindingOfTheAnalyticsRaisesAZone) {
    // Unlike the records of find(), a text has no fixed room: it ends the message, right after the
    // header of eight bytes.
    const auto say = [](const std::string &text) {
        std::string message(8, '\0');
        message[0] = VA_TEXT;
        message[4] = static_cast<char>(text.size());
        message += text;
        analytics_results_dispatcher(1, std::as_bytes(std::span(message)));
        // Each call takes a second, which the limit tested below depends on.
        pass(1000);
    };
    const auto raised = [](std::string_view title) {
        return std::ranges::count_if(dbase_read_events({}), [title](const stored_event &each) {
            return each.event.name == title;
        });
    };
    set("gen_alarm_duration[1]", "10");
    dbase_reset_all();
    for (const char *component : {"TRIPWIRE", "TRIPWIRE", "OBJECT"})
        say(str_printf("<va><events component=\"%s\"/></va>", component));
    EXPECT_EQ(raised("Analytics"), 3);
    // The eight findings come within eight seconds and each alarm lasts ten, so none ends
    // meanwhile. Of these five only one more gets through, which makes four at once.
    for (int more = 0; more < 5; ++more) say("<va><events component=\"TRIPWIRE\"/></va>");
    EXPECT_EQ(raised("Analytics"), 4) << "who floods the unit leaves room for others";
    // Lets the alarms of ten seconds end, so that the next findings have room again.
    pass(12'000);
    set("gen_alarm_duration[1]", "0"); // they end when somebody says so
    // With a duration of 0 the first alarm stays on, and the second finding of the same kind adds
    // no event: four and one are five.
    say("<va><events component=\"OBJECT\"/></va>");
    say("<va><events component=\"OBJECT\"/></va>");
    EXPECT_EQ(raised("Analytics"), 5);
    zone_request over;
    over.active = false;
    over.message_id = 1;
    // Nothing else would end the alarm without a duration, and it would stay on in the tests that
    // follow.
    zone_gen_trigger_direct(over, "", "Analytics");
    set("gen_alarm_duration[1]", "10");

    // Of two plates each counts, of one that is read again the first time.
    for (const char *plate : {"AB 12", "CD 34", "AB 12"})
        find(1, VA_PLATE, "", std::string(plate).append(27, '\0') + "\x5a");
    pass(12'000);
    // Three readings, but "AB 12" came again while its first alarm was still on.
    EXPECT_EQ(raised("AB 12") + raised("CD 34"), 2);
}

// They aren't watched for motion, but analytics have their pictures anyway.
TEST_F(MotionAlarms, AnalyticsAreHeardForNetworkCameras) {
    const auto events_of = [](int camera) {
        find(camera, VA_PLATE, "", std::string("EF 56").append(27, '\0') + "\x5a");
        // Outlasts an alarm of ten seconds, so the same plate can count again at the next call.
        pass(12'000);
        return std::ranges::count_if(dbase_read_events({}), [camera](const stored_event &each) {
            return each.event.name == "EF 56" && each.event.camera == static_cast<unsigned>(camera);
        });
    };
    dbase_reset_all();
    set("cam_mode[3]", "3");
    pass(1100);
    // Camera 4 is neither watched nor analysed yet, so what is said of it is not heard.
    EXPECT_EQ(events_of(4), 0);
    set("va_run", "1");
    set("va_channel_enabled_mask", "8");
    set("va_capability_04[0]", "3");
    pass(1100);
    // The mask 8 is bit 3, camera 4. The one event is that of the second plate; the first isn't
    // made up for.
    EXPECT_EQ(events_of(4), 1);
    set("va_run", "0");
}

// Whose pictures are decoded for it.
TEST_F(MotionAlarms, ProgramsMayWatchNetworkCameras) {
    set("cam_mode[3]", "3");
    // "vmd_enable" doesn't have camera 4. A zone that a program switches on is enough to have its
    // pictures decoded, and switching it off ends that.
    for (const bool is_on : {true, false}) {
        is_on ? vmd_zone_enable(4, 1) : vmd_zone_disable(4, 1);
        pass(1100);
        move(4, 1);
        EXPECT_EQ(vmd_zone_in_motion(4, 1), is_on);
        move(4, 0);
    }
}

TEST_F(MotionAlarms, ThereAreFiveSensitivities) {
    set("act_sensitivity[1]", "1");
    set("act_sensitivity[1]", "5");
    // 5 is refused, not limited to the highest value: the 1 from before stays.
    EXPECT_EQ(value("act_sensitivity[1]"), "1");
}

} // namespace

/*
 * Drives zones through a simulated unit and checks what comes out: active zones, recording
 * cameras, relays, mails, protected pictures and monitors. A test sets variables, closes contacts,
 * calls the interface or writes messages into the pipe, lets time pass in milliseconds with
 * pass(), and compares. Services are replaced by lambdas without captures, some of which note
 * their calls in static strings. The unit is started once and keeps its state, so what a test
 * changes beyond the settings that TearDown() resets is still there in the next one. TearDown()
 * also expects that no zone is left active.
 */
#include "alarms/zones/zones.h"

#include "alarms/events/events.h"
#include "alarms/reporting/internal.h"
#include "alarms/services/services.h"
#include "alarms/testing/alarm_unit.h"
#include "board/eeprom/eeprom.h"
#include "cameras/vidfncs/vidfncs.h"
#include "capture/pretrig/pretrig.h"
#include "fs/posix/posix.h"
#include "fs/testing/cut_disk.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/text/text.h"
#include "runtime/turn/turn.h"
#include "store/realms/settings.h"
#include "store/testing/recording.h"
#include "tests/support/in_task.h"
#include "vout/monitors/internal.h"
#include "vout/statusline/statusline.h"

#include <gtest/gtest.h>

namespace {

using namespace testing_alarms;

class Zones : public testing::Test {
  protected:
    static void SetUpTestSuite() { start(); }
    void SetUp() override {
        set("alm_enable", "4294967295");
        pass(100);
    }
    void TearDown() override {
        close_contacts("");
        // Each list sets the elements 0 to 2, so zones 1 to 3 are reset; a change to another one
        // stays.
        for (const char *name :
             {"alarm_mode", "zone_and", "zone_or_2", "zone_not", "zone_base", "alarm_relay"})
            set(name + std::string("[0]"), "0,0,0");
        set("zone_or[0]", "1,2,4");
        // Zones are looked at once a second; a little more than that lets the last ones end.
        pass(1100);
        EXPECT_EQ(zones_active(), 0U);
        EXPECT_EQ(cameras_in_event(), "");
    }
    // Those of the first four cameras that record their event profile, as digits: "13" for 1 and
    // 3.
    static std::string cameras_in_event() {
        std::string found;
        for (int camera = 1; camera <= 4; ++camera)
            if (profile_is_event(camera)) found += std::to_string(camera);
        return found;
    }
};

TEST_F(Zones, CombineTheirInputs) {
    const struct {
        // In decimal: "3" stands for detectors 1 and 2, "8" for detector 4. A mask of 0 sets no
        // condition, but a zone with none at all stays inactive, as the last case shows.
        const char *all, *one, *other, *none; // masks of detectors
        const char *contacts;
        bool is_active;
    } cases[] = {
        {"0", "1", "0", "0", "1", true},    {"0", "1", "0", "0", "2", false},
        {"3", "0", "0", "0", "1-2", true},  {"3", "0", "0", "0", "2", false},
        {"0", "3", "4", "0", "2", false},   {"0", "3", "4", "0", "2-3", true},
        {"0", "3", "4", "8", "2-4", false}, {"0", "0", "0", "0", "1-4", false},
    };
    for (const auto &each : cases) {
        set("zone_and[0]", each.all);
        set("zone_or[0]", each.one);
        set("zone_or_2[0]", each.other);
        set("zone_not[0]", each.none);
        // Open for longer than a second first, so that the case before can't have left the zone
        // active.
        close_contacts("");
        pass(1100);
        close_contacts(each.contacts);
        // Bit 0 is the first zone. Contacts 2 and 3 raise zones of their own, which don't count
        // here.
        EXPECT_EQ((zones_active() & 1) != 0, each.is_active)
            << each.all << " " << each.one << " " << each.other << " " << each.none;
    }
    set("zone_not[0]", "0");
    set("zone_or[0]", "1");
    set("zone_base[0]", "3");
    // Input 64, counted from 0, is bit 0 of the third word, which zone_base 3 chooses and zone_or
    // 1 asks for. Input -1 doesn't exist and mustn't disturb it.
    zone_set_system_input(64, true);
    zone_set_system_input(-1, true);
    pass(10);
    EXPECT_EQ(zones_active() & 1, 1U);
    zone_set_system_input(64, false);
}

TEST_F(Zones, CamerasRecordAndRelaysStayWhileAnyZoneNeedsThem) {
    set("alarm_mode[0]", "261,261,1");
    set("zone_cams_lo[0]", "3,6,8");
    set("alarm_relay[0]", "2,2,2");
    // Mode 261 is 256 + 4 + 1: relays, event profile, event; the third zone has the event alone.
    // The camera masks 3, 6 and 8 give that one camera 4, while the first two share camera 2 and
    // the relay.
    close_contacts("1-3");
    EXPECT_EQ(cameras_in_event(), "123") << "the third zone doesn't record";
    EXPECT_EQ(relays_on(), "2");
    close_contacts("2");
    pass(1100);
    EXPECT_EQ(cameras_in_event(), "23");
    EXPECT_EQ(relays_on(), "2");
    close_contacts("");
    pass(1100);
    EXPECT_EQ(cameras_in_event(), "");
    EXPECT_EQ(relays_on(), "");
    set("zone_cams_lo[0]", "1,2,4");

    set("alarm_relay_duration[0]", "3000"); // of the first zone only
    // Both zones want relay 2: the first for 3 seconds, the second for as long as it lasts.
    close_contacts("1-2");
    pass(4000);
    EXPECT_EQ(relays_on(), "2") << "the second zone needs it";
    // The first zone is still active, yet its 3 seconds are over, so nothing holds the relay any
    // more.
    close_contacts("1");
    pass(1100);
    EXPECT_EQ(relays_on(), "") << "the first one's pulse is over";
    set("alarm_relay_duration[0]", "0");

    // The second relay also tells that the system is set.
    set("global_relay_number[3]", "1");
    set("global_relay_mask", "8");
    // The zone and the system's state want the same relay. First the state lets go while the zone
    // lasts, then the zone ends while the state lasts: the relay goes off when neither needs it.
    close_contacts("2");
    pass(1100);
    grelay_set(GRELAY_STATE, true);
    pass(1100);
    grelay_set(GRELAY_STATE, false);
    pass(100);
    EXPECT_EQ(relays_on(), "2") << "the zone is active";
    grelay_set(GRELAY_STATE, true);
    close_contacts("");
    pass(1100);
    EXPECT_EQ(relays_on(), "2") << "it is set";
    grelay_set(GRELAY_STATE, false);
    pass(100);
    EXPECT_EQ(relays_on(), "");
    set("global_relay_mask", "0");
}

TEST_F(Zones, NobodyEndsWhatAnotherHolds) {
    for (const auto &[first, second] : {std::pair(zone_holder::scripts, zone_holder::syslog),
                                        std::pair(zone_holder::syslog, zone_holder::scripts)}) {
        zone_set_active(3, first);
        zone_set_active(3, second);
        zone_clear(3, second);
        pass(1100);
        EXPECT_EQ(zones_active(), 4U);
        zone_clear(3, first);
        pass(1100);
        EXPECT_EQ(zones_active(), 0U);
    }
}

TEST_F(Zones, SomeActOnlyInAStateOfTheSystem) {
    set("alarm_mode[0]", "1048580,2097156,4"); // while unset, while set, always
    // 1048580 is 1048576 + 4 and 2097156 is 2097152 + 4: the state in which a zone acts, and the
    // event profile by which it can be seen.
    close_contacts("1-3");
    EXPECT_EQ(cameras_in_event(), "13");
    // No contact moves here: the change of state alone has to end what the first zone does and
    // begin what the second does.
    update_system_state(SET_STATE);
    pass(10);
    EXPECT_EQ(cameras_in_event(), "23") << "whose contact was closed before";
    update_system_state(UNSET_STATE);
}

// Whether the zone of a contact acts, and one that analytics raises: in each state they agree.
TEST_F(Zones, OfContactsAndHandlersActInTheSameStates) {
    // Their order is that of the digits in `acts`: "0101100" means SET_STATE, SET_IN_PROGRESS and
    // UNSET_IN_PROGRESS.
    constexpr std::array states = {UNSET_STATE,
                                   SET_STATE,
                                   OVERRIDE_STATE,
                                   SET_IN_PROGRESS,
                                   UNSET_IN_PROGRESS,
                                   OVERRIDE_IN_PROGRESS,
                                   OVERRIDE_UNSET_IN_PROGRESS};
    // A mode that names no state acts in all of them, ZONE_EVENT_ALWAYS lifts the condition, and
    // ZONE_NOT_WHILE_SETTING takes SET_IN_PROGRESS away from those of ZONE_WHILE_SET.
    constexpr struct {
        std::uint32_t mode;
        const char *acts; // in each of them
    } modes[] = {
        {0, "1111111"},
        {ZONE_WHILE_UNSET, "1000000"},
        {ZONE_WHILE_SET, "0101100"},
        {ZONE_WHILE_OVERRIDE, "0010011"},
        {ZONE_WHILE_UNSET | ZONE_WHILE_OVERRIDE, "1010011"},
        {ZONE_WHILE_SET | ZONE_EVENT_ALWAYS, "1111111"},
        {ZONE_WHILE_SET | ZONE_NOT_WHILE_SETTING, "0100100"},
    };
    set("timer_enable", "1"); // they keep the state
    pass(1100);
    zone_request analytics;
    analytics.primary_camera = 2;
    for (std::size_t i = 0; i < states.size(); ++i) {
        // Unsetting starts from the state that is being left, so the unit is brought there first.
        if (states[i] == UNSET_IN_PROGRESS) update_system_state(SET_STATE);
        if (states[i] == OVERRIDE_UNSET_IN_PROGRESS) update_system_state(OVERRIDE_STATE);
        update_system_state(states[i]);
        for (const auto &each : modes) {
            ASSERT_EQ(system_state(), states[i]);
            const std::string mode = std::to_string(each.mode | ZONE_RECORD_PROFILE);
            set("alarm_mode[0]", mode);
            set("gen_alarm_mode[1]", mode);
            close_contacts("1");
            analytics.active = true;
            EXPECT_EQ(zone_gen_trigger_direct(analytics, "", "Analytics"), 0);
            // The contact records camera 1 and the handler camera 2: "1" or "2" alone would mean
            // that they disagree.
            EXPECT_EQ(cameras_in_event(), each.acts[i] == '1' ? "12" : "")
                << "state " << states[i] << ", mode " << mode;
            analytics.active = false;
            zone_gen_trigger_direct(analytics, "", "Analytics");
            close_contacts("");
            pass(1100);
        }
        update_system_state(UNSET_STATE);
    }
    set("timer_enable", "0");
    set("gen_alarm_mode[1]", "1");
}

// Who comes in by day isn't told of, nor does the alarm of the night go on for him.
TEST_F(Zones, AHandlersAlarmEndsThoughOthersComeThatMayNotAct) {
    set("gen_alarm_mode[1]", std::to_string(ZONE_WHILE_SET | ZONE_RECORD_PROFILE));
    zone_request analytics;
    analytics.primary_camera = 2;
    analytics.duration = 10;
    update_system_state(SET_STATE);
    EXPECT_EQ(zone_gen_trigger_direct(analytics, "", "Analytics"), 0);
    update_system_state(UNSET_STATE);
    // The first alarm lasts 10 seconds. After 8 comes a second request, which may not act while
    // the unit is unset; had it prolonged the alarm, camera 2 would record until second 18. At
    // 11.1 it has to be over.
    pass(8000);
    EXPECT_EQ(cameras_in_event(), "2");
    EXPECT_EQ(zone_gen_trigger_direct(analytics, "", "Analytics"), 0);
    pass(3100);
    EXPECT_EQ(cameras_in_event(), "");
    set("gen_alarm_mode[1]", "1");
}

TEST_F(Zones, TheirInputsAreCounted) {
    // The lambda below captures nothing and so needs a static string.
    static std::string counted;
    const auto before = std::exchange(alarm_calls.count, [](int counter) {
        // Zones that become active are counted as well, under 4, and would mix with the inputs.
        constexpr int zone = 4;
        if (counter != zone) counted += std::to_string(counter) + " ";
    });
    const auto counts_of = [](auto change) {
        counted.clear();
        change();
        pass(100);
        return counted;
    };
    EXPECT_EQ(counts_of([] { close_contacts("5-6"); }), "0 0 ");
    EXPECT_EQ(counts_of([] { close_contacts("6"); }), "");
    // Inputs 16, 32 and 64 have different counters and 95 has none; switching one off counts
    // nothing.
    for (const auto &[input, counter] : {std::pair{16, "7 "}, {32, "8 "}, {64, "3 "}, {95, ""}}) {
        EXPECT_EQ(counts_of([input = input] { zone_set_system_input(input, true); }), counter);
        EXPECT_EQ(counts_of([input = input] { zone_set_system_input(input, false); }), "");
    }
    EXPECT_EQ(counts_of([] { zones_set_motion(6); }), "5 5 ");
    zones_set_motion(0);
    close_contacts("");
    alarm_calls.count = before;
}

TEST_F(Zones, ASirenWaitsForNoMail) {
    // A mail that takes a minute holds up whoever sends it.
    const auto send_mail = std::exchange(alarm_calls.send_mail, [](const alarm_mail &) {
        OS_SLEEP(60 * os_ticks_per_second());
        return 0;
    });
    set("alarm_mode[0]", "33554432,256");
    set("alarm_relay[1]", "3");
    close_contacts("1");
    close_contacts("1-2");
    // The first zone's mail is still under way: the relay of the second mustn't wait for it.
    EXPECT_EQ(relays_on(), "3");
    close_contacts("");
    pass(60'000);
    EXPECT_EQ(relays_on(), "");
    alarm_calls.send_mail = send_mail;
    set("alarm_relay[1]", "0");
}

// The mail of the first one takes a minute.
TEST_F(Zones, WhatIsQuickIsDoneForAllFirst) {
    static std::string done;
    const alarm_services usual = alarm_calls;
    alarm_calls.send_mail = [](const alarm_mail &mail) {
        // Six characters from "Zone " on, as "Zone 1", tell whose mail it is.
        done += "mail " + mail.body.substr(mail.body.find("Zone "), 6) + ", ";
        OS_SLEEP(60 * os_ticks_per_second());
        return 0;
    };
    alarm_calls.run_script = [](const std::string &, const std::string &zone) {
        done += "script " + zone + ", ";
        return 0;
    };
    set("alarm_reporting", "1");
    set("alarm_mode[0]", "33554440,33554440,33554440"); // reports and mails
    for (const char *zone : {"0", "1", "2"}) set(str_printf("alarm_script[%s]", zone), "a.c");
    // One zone after the other begins, so that the first one's mail is under way when the others
    // come.
    for (const char *contacts : {"1", "1-2", "1-3"}) close_contacts(contacts);
    pass(1000);
    std::uint64_t next = 0;
    EXPECT_EQ(reporting::lists_due(&next).size(), 3U);
    EXPECT_EQ(done, "script 1, mail Zone 1, ");
    pass(60'000);
    // Once the first mail is out, both waiting scripts run before the second mail.
    EXPECT_EQ(done, "script 1, mail Zone 1, script 2, script 3, mail Zone 2, ");
    // Two more minutes for the two mails that are left, or they would go on after the services are
    // put back.
    pass(120'000);
    set("alarm_reporting", "0");
    for (const char *zone : {"0", "1", "2"}) set(str_printf("alarm_script[%s]", zone), "");
    alarm_calls = usual;
}

TEST_F(Zones, TheirCamerasKeepPicturesFromBefore) {
    set("alarm_mode[3]", "0");
    pass(1100);
    // The fourth zone's mode is 0, so it wants no pictures of camera 4 any more.
    EXPECT_FALSE(pretrig_has_buffer(4));
    set("alarm_camera", "4"); // of the first zone, beside those of zone_cams_lo
    set("alarm_mode[0]", "4");
    // No contact closes: being set up for the first zone is enough to give the camera a buffer.
    pass(1100);
    EXPECT_TRUE(pretrig_has_buffer(4));
    set("alarm_camera", "0");
}

// Somebody puts the clock right while a door is open.
TEST_F(Zones, PicturesAndEventsFollowAClockThatIsSet) {
    static testing_fat::cut_disk disk(8 << 20);
    ASSERT_TRUE(testing_store::mount_new_drive() && testing_store::start_store());
    std::strcpy(eeprom_boot.dbasedrive, "hdd0");
    dbase_start();
    pass(11'000);
    dbase_reset_all(); // of what other tests have raised
    store_set.max_prot_part_percent = 100;
    set("alarm_mode[0]", "65"); // events, whose pictures are protected
    set("alm_seq_duration[0]", "10");
    fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    // Records a picture a second into a new partition and returns the time of its beginning, by
    // which is_protected() finds it again.
    const auto record = [wc](int seconds) {
        fs_move_to_next_write_partition(wc);
        const std::uint32_t begin = timer_wall_seconds();
        for (int i = 0; i < seconds; ++i) {
            fs_write_pic(wc, testing_store::make_picture(1, timer_wall_seconds(), 1, 100));
            pass(1000);
        }
        return begin;
    };
    const auto is_protected = [](std::uint32_t begin) {
        for (const fs_partition_record &each : fs_find_partitions(REC_DOMAIN_PRIMARY, 0, ~0U))
            if (each.entry.start_time == begin) return each.entry.is_protected(begin);
        return false;
    };
    const std::uint32_t before = record(20);
    pass(10'000);
    const std::uint32_t first = record(20);
    // The partition `first` is full of pictures before the contact closes, so its protection comes
    // from the time before the alarm.
    close_contacts("1");
    const std::uint32_t alarm = timer_wall_seconds();
    pass(10'000);
    // An hour back: the alarm goes on, and by the new time it began at alarm - 3600.
    timer_set_wall_seconds(timer_wall_seconds() - 3600);
    const std::uint32_t second = record(70);
    timer_set_wall_seconds(timer_wall_seconds() + 86'400);
    const std::uint32_t third = record(5);
    EXPECT_TRUE(is_protected(third)) << "the power may go before the end";
    timer_set_wall_seconds(timer_wall_seconds() - 86'400);
    close_contacts("");
    pass(200'000);
    const std::uint32_t afterwards = record(5);
    fs_close_write(wc);
    EXPECT_FALSE(is_protected(before));
    EXPECT_TRUE(is_protected(first));
    EXPECT_TRUE(is_protected(second));
    EXPECT_FALSE(is_protected(afterwards));

    std::vector<std::uint32_t> times;
    for (const stored_event &each : dbase_read_events({}))
        if (each.event.type == EVENT_ZONE_ALARM) times.push_back(each.event.time);
    // One event for the beginning and one for the clock put back by an hour; the day ahead and
    // back again adds none.
    ASSERT_EQ(times.size(), 2U);
    EXPECT_NEAR(times[0], alarm, 1);
    EXPECT_NEAR(times[1], alarm - 3600, 1);
    set("alm_seq_duration[0]", "0");
}

// Somebody watches another unit there, and a guard chooses cameras meanwhile.
TEST_F(Zones, BorrowTheMonitor) {
    init_voutput(1);
    zones_use_pictures();
    const auto choose = [](const std::string &url, int camera) {
        setup_segment(0, 0, {.url = url, .local_camera = camera, .server_camera = camera});
    };
    const auto shown = [](const std::string &contacts) {
        close_contacts(contacts);
        pass(1100);
        const vout_segment_state now = vout_wanted(0, 0);
        return now.url + " " + std::to_string(now.local_camera);
    };
    const std::string own = "localhost/imgtext.cgi";
    const std::string other = "192.168.0.9/zr_display_pic.cgi?cam=1";
    set("alarm_mode[0]", "4096,4096,4096");
    // From the right: cameras 1, 2 and 4 are on and 3 is off.
    vidfncs_set_live_cameras(0b1011);

    int viewer = 0;
    // A viewer brings a callback and an argument that end with him. When his URL is put back after
    // the alarm they mustn't come along, hence the two nulls expected below.
    const vout_segment_state of_viewer = {
        .url = other,
        .words = {1, 0},
        .data = [](void *, const std::byte *, std::size_t) { return 0; },
        .argument = &viewer};
    setup_segment(0, 0, of_viewer);
    EXPECT_EQ(shown("1"), own + " 1");
    EXPECT_EQ(shown("1,3"), own + " 1") << "camera 3 is off";
    EXPECT_EQ(shown(""), other + " 0");
    EXPECT_EQ(vout_wanted(0, 0).data, nullptr) << "he has gone";
    EXPECT_EQ(vout_wanted(0, 0).argument, nullptr);

    shown("1");
    // A guard's choice during an alarm holds until another alarm begins; that the same one goes on
    // doesn't undo it.
    choose(own, 4);
    EXPECT_EQ(shown("1-2"), own + " 2");
    EXPECT_EQ(shown("1"), own + " 1");
    choose(own, 4);
    EXPECT_EQ(shown("1"), own + " 4") << "he has seen it";
    set("alarm_camera[1]", "1");
    EXPECT_EQ(shown("1-2"), own + " 1") << "a new alarm of the same camera";
    choose(own, 4);
    EXPECT_EQ(shown("1"), own + " 4") << "the older one lasts";
    EXPECT_EQ(shown(""), own + " 4") << "as the guard chose last";
    set("alarm_camera[1]", "2");
    vidfncs_set_live_cameras(0b1111);

    // The second round begins while camera 2 still counts as in motion; that an alarm begins is
    // enough to show it again.
    for (const char *const alarm : {"motion", "the next one, at once"}) {
        zones_show_motion(2, true);
        EXPECT_EQ(shown(""), own + " 2") << alarm;
        choose(own, 4);
        EXPECT_EQ(shown(""), own + " 4") << "he has seen " << alarm;
    }
    zones_show_motion(0, false);
    EXPECT_EQ(shown(""), own + " 4");

    // Changes the setting rather than the segment: the value takes effect through
    // vout_apply_settings(), and who has written it decides whether it may replace an alarm.
    const auto set_to = [](int camera) {
        const std::string url = "localhost/imgtext.cgi?cam=" + std::to_string(camera);
        set_sysvar("connections[0]", url.c_str());
    };
    const auto applied = [] {
        vout_apply_settings();
        return vout_wanted(0, 0).local_camera;
    };
    const auto tour_to = [set_to](int camera) {
        in_task([=] {
            const program_turn tour;
            set_to(camera);
        });
    };
    shown("1");
    tour_to(3);
    EXPECT_EQ(applied(), 1) << "it hides no alarm";
    shown("");
    EXPECT_EQ(applied(), 3);
    shown("1");
    tour_to(2);
    EXPECT_EQ(applied(), 1);
    set_to(3);
    EXPECT_EQ(applied(), 3) << "a guard does, also with what was there before";
    shown("");
    shown("1");
    in_task([=] {
        const program_turn keypad;
        turn_act_for_person(true);
        set_to(4);
    });
    EXPECT_EQ(applied(), 4) << "and so he does by a script that reads his keys";
    shown("");
    shown("1");
    tour_to(2);
    EXPECT_EQ(applied(), 1);
    setup_segment(0, 0, of_viewer);
    // 0 is the viewer's camera: the tour's 2, still waiting, doesn't replace him.
    EXPECT_EQ(applied(), 0) << "nor does it drive away a viewer who takes the monitor next";
    shown("");
    set_to(4);
    applied();
}

TEST_F(Zones, ShowTheirNamesOnMonitorsUntilTheyEnd) {
    static std::string shown;
    status_line_set_output([](const char *text) { shown += text + std::string("|"); });
    status_line_init();
    zones_use_pictures();
    set("gen_alarm_mode[5]", std::to_string(ZONE_OVERLAY));
    // Different IDs make two zones of the same handler, which end after 4 and after 8 seconds.
    for (const std::uint32_t seconds : {4, 8}) {
        zone_request car;
        car.message_id = static_cast<int>(seconds);
        car.duration = seconds;
        car.title = "Car " + std::to_string(seconds);
        zone_gen_trigger_direct(car, "", "ANPR");
    }
    const auto shown_soon = [] { // each has its second
        shown.clear();
        pass(3000);
        std::string cars;
        for (const char *car : {"4", "8"})
            if (shown.find("Alarm: Car " + std::string(car)) != std::string::npos) cars += car;
        return cars;
    };
    EXPECT_EQ(shown_soon(), "48");
    // 5.2 seconds are over then, and this look lasts until 8.2; the one after it begins at 9.2,
    // when both have ended.
    pass(2200);
    EXPECT_EQ(shown_soon(), "8");
    pass(1000);
    EXPECT_EQ(shown_soon(), "");
    set("gen_alarm_mode[5]", "1");
}

void send(const std::string &text) {
    in_task([=] {
        const int pipe = posix::open("/tool/spipe/zone_gen", posix::WRONLY);
        posix::write(pipe, text.data(), text.size());
        posix::close(pipe);
    });
}

// A whole message. The handler's name is in small letters here and "Analytics" elsewhere: both
// have to find it. Another `end` makes an ETX that doesn't match.
std::string message(const std::string &lines, const std::string &end = "0000002A,1") {
    return "STX: 0000002A,1\r\nZone-Handler: analytics\r\n" + lines + "ETX: " + end + "\r\n\r\n";
}

TEST_F(Zones, HandlersRaiseThemByMessage) {
    set("gen_alarm_mode[1]", "4");
    // The first line stands before any STX and is ignored.
    send("Active: 1\r\n" + message("Active: 1\r\nPrimary-Camera: 3\r\n", "00000001,2"));
    EXPECT_EQ(cameras_in_event(), "") << "its end belongs to another message";
    send(message("Active: 1\r\nDuration: 5\r\nPrimary-Camera: 3\r\nPTZ-Cam1: 999,-1,7\r\n"));
    EXPECT_EQ(cameras_in_event(), "3");
    pass(4000);
    // The same ID again, after 4 of 5 seconds, prolongs the zone, so that it still records half a
    // minute later.
    send(message("Active: 1\r\nDuration: 60\r\nPrimary-Camera: 3\r\n")); // it goes on
    pass(30'000);
    EXPECT_EQ(cameras_in_event(), "3");
    send(message("Active: 0\r\n"));
    EXPECT_EQ(cameras_in_event(), "");

    static std::string played;
    alarm_calls.play_file = [](const std::string &name, int number, int, int) {
        played += name + " or " + std::to_string(number) + ",";
        return 1;
    };
    alarm_calls.play_message = [](int number, int, int) {
        played += std::to_string(number) + ",";
        return 1;
    };
    // A name with a folder isn't taken as a file name and leaves the number, so play_message()
    // gets 2; the others go to play_file() with name and number.
    for (const char *name : {"gate2.wav", "message3.wav", "4", "../messages/gate2.wav"}) {
        send(message("Active: 1\r\nAudio-Wavfile: " + std::string(name) + "\r\n"));
        send(message("Active: 0\r\n"));
    }
    EXPECT_EQ(played, "gate2.wav or 2,message3.wav or 3,4 or 4,2,") << "no drive is asked";

    const auto raise = [](int camera, int id, std::string_view handler = "Analytics") {
        zone_request request;
        request.primary_camera = camera;
        request.duration = 3;
        request.message_id = id;
        return zone_gen_trigger_direct(request, "", handler);
    };
    EXPECT_EQ(raise(2, 0, "nobody"), -1);
    // The bound of 1000 ends the loop should nothing be refused. The cameras begin at -1 and 0,
    // which are accepted too, so 64 requests succeed and the next one fails.
    int raised = 0;
    while (raised < 1000 && raise(raised - 1, raised) == 0) ++raised;
    EXPECT_EQ(raised, 64) << "who floods the unit is left out";
    EXPECT_EQ(cameras_in_event(), "1234");
    pass(4100);
    EXPECT_EQ(cameras_in_event(), "");
    set("gen_alarm_mode[1]", "1");
}

} // namespace

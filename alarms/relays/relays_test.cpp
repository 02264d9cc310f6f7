#include "alarms/relays/relays.h"

#include "alarms/services/services.h"
#include "alarms/testing/alarm_unit.h"
#include "cameras/camfail/camfail.h"
#include "drives/setup/setup.h"
#include "fs/api/api.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/text/text.h"
#include "store/services/services.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <random>
#include <string>
#include <utility>
#include <vector>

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
int count_drive(void *, int door, relay_order order) {
    if (is_away) return -1;
    ++outputs_driven;
    if (door < 64)
        order.on ? mask64_set_bit(open_doors, static_cast<unsigned>(door))
                 : mask64_clear_bit(open_doors, static_cast<unsigned>(door));
    return 0;
}

// However many doors are open, and whatever happens to their device.
TEST_F(Relays, EveryDoorIsLockedAgain) {
    const relay_device doors{"doors", "Doors", "10.0.0.1", 1000, count_drive, nullptr};
    EXPECT_EQ(relay_add_device(doors), 1000);
    EXPECT_EQ(relay_add_device(doors), -1);
    for (int door = 0; door < doors.outputs; ++door)
        EXPECT_EQ(drive_named_relay("doors", door, true, 60'000), 0);
    pass(61'000);
    EXPECT_EQ(outputs_driven, 2 * doors.outputs);
    EXPECT_EQ(open_doors, 0U);

    EXPECT_EQ(drive_named_relay("doors", 5, true, 1000), 0);
    is_away = true;
    pass(30'000);
    is_away = false;
    EXPECT_EQ(open_doors, 0b100000U);
    pass(60'000);
    EXPECT_EQ(open_doors, 0U) << "its device is back";

    const auto wait = [](void *, int, relay_order) { return OS_SLEEP(400), 0; };
    relay_add_device({"slow", "Slow ones", "10.0.0.9", 1, wait, nullptr});
    EXPECT_EQ(drive_named_relay("slow", 0, true, 0, 900), 0);
    EXPECT_EQ(relay_set(1, true, 1000), 0);
    pass(1100);
    EXPECT_EQ(relays_on(), "") << "others don't wait for them";
    pass(5000);

    static std::atomic<bool> has_power{false};
    const auto wait_and_fail = [](void *, int, relay_order) {
        if (!has_power) OS_SLEEP(400);
        return has_power ? 0 : -1;
    };
    relay_add_device({"dead", "No power", "10.0.0.8", 8, wait_and_fail, nullptr});
    for (int output = 0; output < 8; ++output)
        EXPECT_EQ(drive_named_relay("dead", output, true, 0, 10), 0);
    pass(40'000);
    EXPECT_EQ(drive_named_relay("doors", 5, true, 1000), 0);
    pass(5100);
    EXPECT_EQ(open_doors, 0U) << "a door waits for a unit without power";
    has_power = true;
    pass(60'000);

    relay_device moved = doors;
    moved.host = "10.0.0.2";
    EXPECT_EQ(relay_add_device(moved), -2);
}

// Else a power cut leaves them on.
TEST_F(Relays, ThatAreOnElsewhereStandOnEachCardThatComes) {
    constexpr char file[] = "/SAFE_UPD/appdrive/etc/relays.dat";
    const auto work = [](void *, int, relay_order) { return 0; };
    relay_add_device({"gate", "Gate", "10.0.0.7", 2, work, nullptr});
    memfs::mount("/SAFE_UPD");
    pass(10'000); // it is read first
    EXPECT_EQ(drive_named_relay("gate", 1, true, 60'000), 0);
    pass(100);
    EXPECT_EQ(fs_read_text(file), "1 gate\n");
    fs_store_text(file, ""); // of a card that was out meanwhile
    drv_application_drive_arrived();
    pass(100);
    EXPECT_EQ(fs_read_text(file), "1 gate\n");
    pass(60'000);
    EXPECT_EQ(fs_read_text(file), "");
    fs_umount("/SAFE_UPD");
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

    // A device that was away hears what it missed. Some sites name the same relay twice.
    set("alarm_relay_name[0]", "gates");
    set("alarm_relay2_name[0]", "gates");
    set("alarm_relay2[0]", "1");
    is_away = true;
    close_contacts("1");
    pass(5000);
    is_away = false;
    EXPECT_EQ(relay_add_device(gates), -1);
    for (const std::uint32_t ms : {100, 1000}) {
        pass(ms);
        EXPECT_EQ(open_doors, 1U);
    }
    close_contacts("");
    pass(1100);
    EXPECT_EQ(open_doors, 0U);
    for (const char *name : {"alarm_relay_name[0]", "alarm_relay2_name[0]"}) set(name, "");
    for (const char *name :
         {"alm_enable", "alarm_mode[0]", "alarm_relay[0]", "alarm_relay2[0]", "alarm_exit_relay"})
        set(name, "0");
}

TEST_F(Relays, ThoseThatRestClosedOpenForZonesOnly) {
    set("zone_relay_norm_closed", "1");
    relay_set(1, true);
    relay_work_for({"", 1}, 1000);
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

// Who has silenced a siren did so for what he knew of.
TEST_F(Relays, OfGlobalOutputsWorkAgainForWhateverIsNew) {
    set("alm_enable", "3");
    safe_config.live_cameras.set(0b110);
    for (const char *number : {"0", "2", "9"})
        set(str_printf("global_relay_number[%s]", number), "3");
    set("global_relay_mask", "517");
    const std::pair<const char *, void (*)()> news[] = {
        {"an alarm", [] { close_contacts("1"); }},
        {"another alarm", [] { close_contacts("1-2"); }},
        {"a failed camera", [] { camfail_set_state(1, true, "test"); }},
        {"another camera", [] { camfail_set_state(2, true, "test"); }},
        {"a failed drive", [] { store_calls.drive_failed("/mdd0"); }},
        {"another drive", [] { store_calls.drive_failed("/mdd1"); }},
    };
    for (const auto &[what, begin] : news) {
        begin();
        pass(1100);
        EXPECT_EQ(relays_on(), "4") << what;
        relay_set(4, false);
        pass(11'000);
        EXPECT_EQ(relays_on(), "") << what;
    }
    zone_request passer;
    for (const bool is_there : {true, false}) {
        passer.active = is_there;
        zone_gen_trigger_direct(passer, "", "Analytics");
    }
    pass(1100);
    EXPECT_EQ(relays_on(), "") << "what is over at once";
    for (const char *expected : {"", "4"}) {
        store_calls.drive_failed("/mdd0");
        pass(100);
        EXPECT_EQ(relays_on(), expected) << "a drive that comes and goes";
        pass(3'600'000);
    }
    relay_set(4, false);
    close_contacts("");
    safe_config.live_cameras.set(0);
    set("sticky_drive_fail", "0");
    pass(11'000);
    set("global_relay_mask", "0");
    set("alm_enable", "0");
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

TEST_F(Relays, AnAlarmOfAnalyticsTakesTheSecondOneWhereTheFirstFails) {
    // One without power says nothing for four seconds.
    const auto drive = [](void *device, int output, relay_order order) {
        if (is_away) OS_SLEEP(400);
        return count_drive(device, output, order);
    };
    relay_add_device({"yard", "Yard", "10.0.0.3", 4, drive, nullptr});
    set("gen_alarm_mode[1]", "256");
    set("gen_alarm_relay_name[1]", "yard");
    set("gen_alarm_relay_contact[1]", "1");
    set("gen_alarm_relay2_contact[1]", "2");
    is_away = true;
    EXPECT_EQ(zone_gen_trigger_direct({}, "", "Analytics"), 0);
    pass(6000);
    EXPECT_EQ(relays_on(), "2");
    is_away = false;
    pass(8000); // it ends by itself
    EXPECT_EQ(relays_on(), "");
    EXPECT_EQ(open_doors, 0U);
    set("gen_alarm_mode[1]", "1");
    set("gen_alarm_relay_name[1]", "");
}

// ---------------------------------------------------------------- a model

// What a relay does, whatever it is called and wherever it is.
struct model {
    std::vector<std::pair<int, relay_use>> holders; // who, and what for; the latest last
    bool on = false, rests_on = false, rests_closed = false;
    int pulse_ms[2] = {}; // that are left of one to off and one to on

    bool means(relay_use use) const {
        return use == relay_use::works ? !rests_closed : use == relay_use::is_on;
    }
    bool wanted() const { return means(holders.back().second); }
    bool has_pulse() const { return pulse_ms[0] > 0 || pulse_ms[1] > 0; }
    void leave(int who) {
        std::erase_if(holders, [who](const auto &each) { return each.first == who; });
    }
    void hold(int who, relay_use use) {
        leave(who);
        holders.emplace_back(who, use);
        on = means(use);
    }
    void release(int who, relay_use use) {
        const bool before = !holders.empty() && wanted();
        leave(who);
        rests_on = !means(use);
        if (has_pulse()) return;
        if (holders.empty())
            on = rests_on;
        else if (wanted() != before)
            on = wanted();
    }
    void order(bool now_on, int ms) {
        if (ms == 0) pulse_ms[0] = pulse_ms[1] = 0;
        if (!has_pulse()) rests_on = now_on == (ms == 0);
        pulse_ms[now_on] = std::max(ms, pulse_ms[now_on]);
        on = now_on;
    }
    void turn_round() {
        for (bool *each : {&rests_closed, &on, &rests_on}) *each = !*each;
        std::swap(pulse_ms[0], pulse_ms[1]);
    }
    void pass(int ms) {
        bool has_ended = false;
        for (int &each : pulse_ms) {
            has_ended |= each > 0 && each <= ms;
            each = std::max(each - ms, 0);
        }
        if (has_ended) on = !holders.empty() ? wanted() : has_pulse() ? pulse_ms[1] > 0 : rests_on;
    }
};

mask64 board_outputs = 0;
int times_off = 0;

TEST_F(Relays, DoWhatTheirHoldersAndPulsesWant) {
    alarm_calls.bus_device_answers = [](int device) { return device == 160; };
    alarm_calls.bus_drive_output = [](int, int output, bool on) {
        const mask64 bit = mask64{1} << output;
        board_outputs = on ? board_outputs | bit : board_outputs & ~bit;
        times_off += on ? 0 : 1;
        return 0;
    };
    relay_add_device({"gates", "Gates", "10.0.0.2", 4, count_drive, nullptr});
    set("zone_relay_norm_closed", "2");
    pass(10'100); // until the board is found
    open_doors = 0;
    const relay_id names[3][2] = {
        {{"485Bus-160", 3}, {"", 7}}, {{"gates", 1}, {"GATES", 1}}, {{"", 2}, {"local", 2}}};
    const auto is_on = [](int relay) {
        return relay == 0   ? board_outputs == 0b100
               : relay == 1 ? open_doors == 1
                            : relays_on() == "2";
    };
    model models[3];
    models[2].rests_closed = true;
    const char people[4] = {};
    std::mt19937 random(1);
    const auto choose = [&random](int count) { return static_cast<int>(random() % count); };
    std::string steps;
    for (int step = 0; step < 3000; ++step) {
        const int relay = choose(3), who = choose(4), name = choose(2), action = choose(8);
        const int ms = 100 * (1 + choose(30));
        model &own = models[relay];
        const relay_id &id = names[relay][name];
        const auto use = relay == 1 ? relay_use::works : static_cast<relay_use>(choose(3));
        const bool on = choose(2) == 1;
        if (action <= 1) {
            own.hold(who, use);
            EXPECT_EQ(relay_hold(id, &people[who], use), 0);
        } else if (action <= 4) {
            own.release(who, use);
            relay_release(id, &people[who], use);
        } else if (action == 5) {
            const int pulse = choose(3) == 0 ? 0 : ms + 50;
            own.order(on, pulse);
            EXPECT_EQ(id.is_by_number() ? relay_set(id.number, on, pulse)
                                        : drive_named_relay(id.device, id.number - 1, on, pulse),
                      0);
        } else if (choose(20) == 0) {
            models[2].turn_round();
            set("zone_relay_norm_closed", models[2].rests_closed ? "2" : "0");
            relay_turn_round(2);
        } else {
            for (model &each : models) each.pass(ms);
            pass(ms);
        }
        kernel::settle();
        steps += str_printf("\n%d by %d as %d: %d, use %d, on %d, %d ms", relay, who, name, action,
                            static_cast<int>(use), on, ms);
        for (int each = 0; each < 3; ++each)
            ASSERT_EQ(is_on(each), models[each].on)
                << "relay " << each << " after step " << step
                << steps.substr(steps.size() - std::min<std::size_t>(steps.size(), 700));
    }
    for (const char &each : people) relay_forget(&each);
    for (const auto &each : names) relay_release(each[0], nullptr, relay_use::is_on);
    set("zone_relay_norm_closed", "0");
    pass(4000);
}

// The relay locks it at rest, for a global output as well as for zones.
TEST_F(Relays, ADoorStaysOpenUntilFireAndOverrideAreOver) {
    set("zone_relay_norm_closed", "1");
    set("global_relay_norm_closed[0]", "1");
    set("global_relay_number[5]", "0");
    set("global_relay_mask", "32");
    set("alarm_relay[1]", "1");
    set("alarm_mode[1]", "256");
    set("alm_enable", "2");
    pass(10);
    relay_turn_round(1); // the settings come in any order
    pass(10);
    for (const bool fire_ends_first : {false, true}) {
        EXPECT_EQ(relays_on(), "1");
        close_contacts("2");
        grelay_set(GRELAY_OVERRIDE, true);
        for (const bool fire_ends : {fire_ends_first, !fire_ends_first}) {
            pass(1100);
            EXPECT_EQ(relays_on(), "") << fire_ends_first << fire_ends;
            fire_ends ? close_contacts("") : grelay_set(GRELAY_OVERRIDE, false);
        }
        pass(1100);
    }
    EXPECT_EQ(relays_on(), "1");
    for (const char *name : {"zone_relay_norm_closed", "global_relay_norm_closed[0]",
                             "global_relay_mask", "alarm_relay[1]", "alarm_mode[1]", "alm_enable"})
        set(name, "0");
    pass(10);
}

TEST_F(Relays, ALampForThoseWhoLeaveAndForTheSetSystemDoesNotFlicker) {
    set("global_relay_module[3]", "1");
    set("global_relay_number[3]", "2");
    set("global_relay_mask", "8");
    set("alarm_exit_relay", "7"); // the same one
    set("timer_enable", "3");
    set("timer_set[0]", "1,1,1,1,1,1,1");
    set("timer_unset[0]", "1,1,1,1,1,1,1");
    for (const char *seconds : {"4", "5"}) { // the lamp blinks meanwhile
        set("alarm_exit_time", seconds);
        update_system_state(SET_IN_PROGRESS);
        pass(10);
        times_off = 0;
        pass(7000);
        EXPECT_EQ(system_state(), SET_STATE);
        EXPECT_EQ(board_outputs, 0b100U);
        EXPECT_EQ(times_off, 0);
        update_system_state(UNSET_STATE);
    }
    set("alarm_exit_time", "30");
    for (const char *name : {"timer_enable", "alarm_exit_relay", "global_relay_module[3]"})
        set(name, "0");
    set("timer_set[0]", "0,0,0,0,0,0,0");
    set("timer_unset[0]", "0,0,0,0,0,0,0");
    set("global_relay_mask", "0");
    pass(1100);
}

} // namespace

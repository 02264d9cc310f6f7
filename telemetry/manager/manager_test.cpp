#include "telemetry/manager/manager.h"

#include "runtime/logger/logger.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"
#include "telemetry/lines/lines.h"
#include "tests/support/far_end.h"
#include "tests/support/home.h"
#include "tests/support/in_task.h"

#include <string>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

constexpr int guard = 0x103;
constexpr int other_guard = 0x203;
constexpr int remote = 0x101;
constexpr int alarm = 0x104;

std::string hex(const std::string &bytes) {
    std::string text;
    for (const char byte : bytes) {
        char two[3];
        std::snprintf(two, sizeof two, "%02x", static_cast<unsigned char>(byte));
        text += two;
    }
    return text;
}

std::string value(const std::string &name) {
    std::array<char, 64> text{};
    find_sysvar_value(name.c_str(), text.data(), text.size(), false);
    return text.data();
}

// A unit with Pelco-D domes as cameras 1 to 3 on COM3, which was set up by hand.
class Manager : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        static test_home home;
        log_init("/tool/nil");
        end = start_serial_ports()[2];
        ser_init();
        add_telem_sysvars();
        ASSERT_EQ(set_sysvar("telm_cam_protocol[0]", "17"), 0);
        ASSERT_EQ(tlm_system_init(), 0);
        kernel::advance(100);
        set_sysvar("port_type[2]", "3");
        set_sysvar("telm_port_protocol[2]", "17");
        set_sysvar("telm_cam_protocol[1]", "17");
        set_sysvar("telm_cam_protocol[2]", "17");
        hear(2000);
        tlm_set_vmd_handler([](int camera, bool inhibit) {
            if (camera == 0) away = inhibit;
        });
    }
    void SetUp() override {
        for (int camera = 0; camera < 3; ++camera) {
            in_task([=] { tlm_motion_control(camera, 0x106 + 256 * camera, TLM_STOP_ALL); });
        }
        hear(3000);
    }

    // The frames without sync and address.
    static std::string hear(int ms) {
        std::string heard;
        for (; ms > 0; ms -= 10) {
            kernel::advance(10);
            heard += end->take();
        }
        std::string frames;
        for (std::size_t at = 0; at + 7 <= heard.size(); at += 7)
            frames += (at != 0 ? " " : "") + std::to_string(heard[at + 1]) + ":" +
                      hex(heard.substr(at + 2, 4));
        return frames;
    }
    static int ask(const std::function<int()> &request) {
        static int result;
        result = 1;
        in_task([request] { result = request(); });
        return result;
    }
    static int move(int camera, int client, std::uint32_t motion) {
        return ask([=] {
            tlm_speed_control(camera, client, TLM_AXIS_PAN, 15);
            return tlm_motion_control(camera, client, motion);
        });
    }

    static inline far_end *end = nullptr;
    static inline bool away = false;
};

TEST_F(Manager, AProtocolSetByHandSetsItsLine) {
    EXPECT_EQ(value("baudrate[2]"), "4800");
    EXPECT_EQ(value("port_iface[2]"), "1");
    EXPECT_NE(set_sysvar("telm_cam_protocol[0]", "40"), 0);
    EXPECT_NE(set_sysvar("telm_cam_protocol[0]", "39"), 0) << "no board has one";
    EXPECT_EQ(value("telm_cam_protocol[0]"), "17");
    EXPECT_EQ(tlm_cam_protocol(1), 17);
}

TEST_F(Manager, OneSteersAndOthersWait) {
    EXPECT_EQ(move(0, guard, TLM_PAN_LEFT), TLM_SUCCESS);
    EXPECT_EQ(hear(100), "1:00043f00");
    EXPECT_EQ(move(0, other_guard, TLM_PAN_RIGHT), TLM_CAMERA_BUSY);
    EXPECT_EQ(move(0, remote, TLM_PAN_RIGHT), TLM_CAMERA_BUSY);
    EXPECT_EQ(hear(300), "");

    // Who matters more stops it first.
    EXPECT_EQ(ask([] { return tlm_preset_control(0, alarm, 5, TLM_PRESET_GOTO); }), TLM_SUCCESS);
    EXPECT_EQ(hear(1100), "1:00000000 1:00070005");
    EXPECT_EQ(move(0, other_guard, TLM_PAN_RIGHT), TLM_SUCCESS) << "after a quiet second";

    // Whoever turns to another camera leaves none turning.
    hear(100);
    EXPECT_EQ(move(1, other_guard, TLM_PAN_LEFT), TLM_SUCCESS);
    EXPECT_EQ(hear(300), "2:00043f00 1:00000000");
}

TEST_F(Manager, TheOppositeDirectionEndsFocusAndZoom) {
    move(0, guard, TLM_ZOOM_IN);
    hear(100);
    move(0, guard, TLM_ZOOM_OUT);
    EXPECT_EQ(hear(1000), "1:00000000");
    move(0, guard, TLM_PAN_LEFT);
    hear(100);
    move(0, guard, TLM_PAN_RIGHT);
    EXPECT_EQ(hear(100), "1:00023f00");
}

// The stick may still be held when a preset is chosen.
TEST_F(Manager, APresetTakesOverWhatMoves) {
    move(0, guard, TLM_PAN_LEFT);
    hear(100);
    ask([] { return tlm_preset_control(0, guard, 7, TLM_PRESET_GOTO); });
    EXPECT_EQ(hear(2000), "1:00070007");
    move(0, guard, TLM_PAN_LEFT);
    EXPECT_EQ(hear(100), "1:00043f00");

    EXPECT_EQ(ask([] { return tlm_preset_control(0, guard, 256, TLM_PRESET_STORE); }),
              TLM_BAD_PARAMETER);
    EXPECT_EQ(ask([] { return tlm_preset_control(5, guard, 1, TLM_PRESET_GOTO); }), TLM_OFF);
    EXPECT_EQ(ask([] { return tlm_motion_control(0, 0x107, TLM_STOP_ALL); }), TLM_BAD_PARAMETER);
}

TEST_F(Manager, ToursAndOutputsAreRemembered) {
    ask([] { return tlm_patrol(0, guard, TLM_TOUR_TOGGLE, 3); });
    EXPECT_EQ(value("tlm_flags[0]"), "16");
    ask([] { return tlm_patrol(0, guard, TLM_TOUR_TOGGLE, 3); });
    EXPECT_EQ(hear(200), "1:00230003 1:00210000");
    ask([] { return tlm_aux_pulse(0, guard, 1); });
    ask([] { return tlm_aux_toggle(0, guard, 3); });
    EXPECT_EQ(hear(200), "1:00090001 1:000b0001 1:00090002");
    EXPECT_EQ(value("tlm_flags[0]"), "4");
    ask([] { return tlm_aux_toggle(0, guard, 3); });
    EXPECT_EQ(value("tlm_flags[0]"), "0");
}

TEST_F(Manager, IdleCamerasGoHomeAndAreWatchedAgain) {
    set_sysvar("telm_park_preset[0]", "9");
    set_sysvar("telm_park_timeout[0]", "2");
    away = false;
    move(0, guard, TLM_PAN_LEFT);
    EXPECT_TRUE(away);
    move(0, guard, TLM_STOP_PAN);
    EXPECT_EQ(hear(119'000).find("000700"), std::string::npos);
    EXPECT_TRUE(away);
    EXPECT_EQ(hear(3000), "1:00070009");
    hear(9000);
    EXPECT_FALSE(away);
    EXPECT_EQ(hear(200'000), "") << "it is there";
    set_sysvar("telm_park_timeout[0]", "0");
}

// Whoever loads a form sets everything again, while guards steer.
TEST_F(Manager, OnlyWhatChangesStopsCameras) {
    const std::string moves = "1:00043f00";
    const std::string stops = "1:00000000";
    const auto set = [](const char *name, const char *text) {
        set_sysvar(name, text);
        return hear(400);
    };
    const auto steer = [&] {
        move(0, guard, TLM_PAN_LEFT);
        EXPECT_EQ(hear(100), moves);
    };
    steer();
    for (const char *name :
         {"telm_port_protocol[2]", "telm_cam_protocol[0]", "telm_cam_protocol[1]"})
        set_sysvar(name, "17");
    for (const char *name : {"port_type[2]", "port_type[3]"}) set_sysvar(name, "3");
    EXPECT_EQ(hear(1000), moves + " " + moves);

    EXPECT_EQ(set("telm_offset", "1"), stops) << "at the old address";
    EXPECT_EQ(set("telm_offset", "0"), "");
    steer();
    EXPECT_EQ(set("port_type[2]", "0"), stops);
    EXPECT_EQ(hear(1000), "");
    EXPECT_EQ(move(0, guard, TLM_PAN_RIGHT), TLM_NO_PORT);
    EXPECT_THAT(set("port_type[2]", "3"),
                testing::AllOf(testing::HasSubstr("3:00000000"), testing::HasSubstr("3:00070060")))
        << "they are set up, and scan no more";
    hear(1000);
}

// It moves by the newer model's line until it gets one of its own.
TEST_F(Manager, ACameraStopsWhereItTurnsWhenItGetsAnotherLine) {
    const auto heard = [] {
        std::string all;
        for (int ms = 0; ms < 1000; ms += 10) {
            kernel::advance(10);
            all += end->take();
        }
        return all;
    };
    set_sysvar("telm_port_protocol[2]", std::to_string(TLM_PANASONIC_CS850).c_str());
    set_sysvar("telm_cam_protocol[4]", std::to_string(TLM_PANASONIC_CS600).c_str());
    EXPECT_THAT(heard(), testing::HasSubstr("ADZZ:RON:7")) << "it is set up";
    EXPECT_EQ(move(4, guard, TLM_PAN_LEFT), TLM_SUCCESS);
    EXPECT_THAT(heard(), testing::HasSubstr("AD05;GCF:2021368"));
    set_sysvar("port_type[1]", "3");
    set_sysvar("telm_port_protocol[1]", std::to_string(TLM_PANASONIC_CS600).c_str());
    EXPECT_THAT(heard(), testing::HasSubstr("AD05;GCF:2021364")) << "it stops";
    set_sysvar("telm_cam_protocol[4]", "0");
    set_sysvar("telm_port_protocol[1]", "0");
    set_sysvar("telm_port_protocol[2]", "17");
    hear(2000);
}

TEST_F(Manager, ACameraWithoutDriverIsNobodys) {
    const auto change = [](int camera, int protocol) {
        ask([=] { return tlm_change_protocol(camera, guard, protocol); });
        hear(100);
    };
    change(4, TLM_PELCO_D);
    EXPECT_EQ(move(4, guard, TLM_PAN_LEFT), TLM_SUCCESS);
    change(4, 1);
    change(5, TLM_PELCO_D);
    EXPECT_EQ(move(5, guard, TLM_PAN_LEFT), TLM_SUCCESS);
    tlm_camera_state left;
    tlm_get_camera_state(4, &left);
    EXPECT_EQ(left.owner, 0);
    for (const int camera : {4, 5}) change(camera, 0);
}

// However a movement ends, motion is detected again.
TEST_F(Manager, OnlyCamerasThatMoveAreNotWatched) {
    set_sysvar("activity_mode", "1");
    hear(1000);
    const auto stop = [] { return tlm_motion_control(0, guard, TLM_STOP_ALL); };
    const struct {
        const char *what;
        std::function<int()> end;
        bool is_tour = false;
    } cases[] = {
        {"it is stopped", stop},
        {"a tour is stopped like a movement", stop, true},
        {"somebody else takes it over", [] { return tlm_aux_on(0, alarm, 1); }},
        {"its guard turns to another", [] { return tlm_aux_on(1, guard, 1); }},
        {"its line is set up anew", [] { return tlm_change_protocol(0, alarm, 17); }},
    };
    for (const auto &each : cases) {
        if (each.is_tour)
            ask([] { return tlm_patrol(0, guard, TLM_TOUR_START, 3); });
        else
            move(0, guard, TLM_PAN_LEFT);
        hear(5000);
        EXPECT_TRUE(away) << each.what;
        ask(each.end);
        hear(2500);
        EXPECT_FALSE(away) << each.what;
    }
    ask([] { return tlm_preset_control(0, guard, 256, TLM_PRESET_GOTO); });
    EXPECT_FALSE(away) << "there is no such preset";
    set_sysvar("activity_mode", "0");
    hear(1000);
    EXPECT_TRUE(away);
    set_sysvar("telm_cam_protocol[0]", "0");
    hear(1000);
    EXPECT_FALSE(away) << "it can't turn any more";
    set_sysvar("telm_cam_protocol[0]", "17");
    hear(1000);
}

} // namespace

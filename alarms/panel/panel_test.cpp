#include "alarms/panel/panel.h"

#include "alarms/services/services.h"
#include "board/hwconfig/hwconfig.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"
#include "tests/support/far_end.h"
#include "tests/support/home.h"

#include <array>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

// The panel board on COM3, which answers unless the test says otherwise.
class Panel : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        static const test_home home;
        log_init("/tool/nil");
        end = start_serial_ports()[2];
        ser_init();
        panel_settings_init();
        EXPECT_EQ(comms_drive_output(PANEL_RELAYS, 0, 1), -1) << "no board";
        EXPECT_EQ(comms_sense_input(PANEL_INPUTS, 0), 0);
        EXPECT_EQ(set_sysvar("port_type[2]", "4"), 0);
        panel_start();
        pass(2000);
    }
    void SetUp() override {
        answers = {{"M\\READ_RELAYS", "P\\READ_RELAYS\\0"}};
        is_cut = false;
        pass(1500);
        heard.clear();
    }

    static void say(const std::string &line) {
        end->give("\x1b" + line + "\r\n");
        kernel::settle();
    }
    static void listen() {
        std::string text = end->take();
        if (is_cut) return;
        for (const std::string &line : str_split(text, '\n')) {
            const std::string message = line.substr(1);
            heard.push_back(message);
            if (!message.starts_with("M")) continue;
            const auto answer = answers.find(message);
            say(answer != answers.end() ? answer->second : "P\\OK");
        }
    }
    static void pass(int ms) {
        for (; ms > 0; ms -= 50) {
            kernel::advance(50);
            listen();
        }
    }
    // What the unit answers to a command.
    static std::string ask(const std::string &line) {
        heard.clear();
        say(line);
        pass(200);
        return heard.empty() ? "" : heard.front();
    }

    static inline far_end *end;
    static inline std::map<std::string, std::string> answers;
    static inline std::vector<std::string> heard;
    static inline bool is_cut = false;
};

TEST_F(Panel, CommandsOfTheBoard) {
    const struct {
        const char *line, *answer;
        int device, input, state;
    } cases[] = {
        {"M\\ALARM\\1\\8005", "P\\OK", PANEL_INPUTS + 1, 2, 1},
        {"m\\alarm\\1\\0", "P\\OK", PANEL_INPUTS + 1, 2, 0},
        {"M\\MAINS\\OK", "P\\OK", PANEL_SUPERVISION, 0, 1},
        {"M\\MAINS\\LOW", "P\\OK", PANEL_SUPERVISION, 0, 0},
        {"M\\ISDN\\LINE\\OK", "P\\OK", PANEL_SUPERVISION, 3, 1},
        {"M\\SET\\1", "P\\OK", PANEL_INPUTS + 2, 5, 1},
        {"M\\TAMPER\\LID\\3", "P\\OK", PANEL_INPUTS + 2, 15, 1},
        {"M\\ALARM", "P\\NOK\\MISSING ARGUMENT\\1", 0, 0, 0},
        {"M\\ALARM\\1", "P\\NOK\\MISSING ARGUMENT\\2", 0, 0, 0},
        {"M\\ALARM\\3\\1", "P\\NOK\\INVALID ARGUMENT\\2", 0, 0, 0},
        {"M\\ALARM\\0\\XY", "P\\NOK\\INVALID ARGUMENT\\2", 0, 0, 0},
        {"M\\DANCE", "P\\NOK\\UNKNOWN COMMAND", 0, 0, 0},
        {"M", "P\\NOK\\UNKNOWN COMMAND", 0, 0, 0},
        {"X\\Y", "P\\NOK\\NOT LOCAL COMMAND OR RESPONSE", 0, 0, 0},
        {"", "P\\NOK\\INVALID INPUT", 0, 0, 0},
    };
    EXPECT_TRUE(comms_board_is_connected());
    EXPECT_FALSE(comms_input_is_known(PANEL_INPUTS + 1, 2)) << "it has only said that it is there";
    for (const auto &each : cases) {
        EXPECT_EQ(ask(each.line), each.answer) << each.line;
        if (each.device == 0) continue;
        EXPECT_TRUE(comms_input_is_known(each.device, each.input)) << each.line;
        EXPECT_EQ(comms_sense_input(each.device, each.input), each.state) << each.line;
        EXPECT_EQ(comms_input_changed(each.device, each.input), 1) << each.line;
        EXPECT_EQ(comms_input_changed(each.device, each.input), 0) << each.line;
    }
    EXPECT_EQ(comms_report_tamper(PANEL_INPUTS + 2, 7), 1);
    // Noise, a line without an end, and one that is too long.
    end->give(std::string(100, '\\') + "\n\x1bM\\MAINS");
    EXPECT_EQ(ask("M\\MAINS\\OK" + std::string(3000, 'x')), "");
    EXPECT_EQ(ask("M\\MAINS\\OK"), "P\\OK");
}

TEST_F(Panel, OnlyWhatWasAcknowledgedIsConfirmed) {
    comms_drive_output(PANEL_RELAYS, 0, 1);
    comms_drive_output(PANEL_RELAYS, 3, 1);
    EXPECT_EQ(comms_output_state(PANEL_RELAYS, 0), 0);
    kernel::advance(100);
    EXPECT_EQ(end->take(), "\x1bM\\RELAYS\\1\n");
    say("P\\OK");
    kernel::advance(100);
    EXPECT_EQ(comms_output_state(PANEL_RELAYS, 0), 1);
    EXPECT_EQ(comms_output_state(PANEL_RELAYS, 3), 0) << "its order is on the way";
    pass(500);
    EXPECT_THAT(heard, ElementsAre("M\\RELAYS\\9"));
    EXPECT_EQ(comms_output_state(PANEL_RELAYS, 0), 1);
    EXPECT_EQ(comms_output_state(PANEL_RELAYS, 3), 1);

    // Refused orders go out twice, and again later.
    answers["M\\RELAYS\\8"] = "P\\NOK";
    heard.clear();
    comms_drive_output(PANEL_RELAYS, 0, 0);
    pass(1000);
    EXPECT_THAT(heard, ElementsAre("M\\RELAYS\\8", "M\\RELAYS\\8"));
    EXPECT_EQ(comms_output_state(PANEL_RELAYS, 0), 1);
    answers.clear();
    pass(12'000);
    EXPECT_EQ(comms_output_state(PANEL_RELAYS, 0), 0);
    comms_drive_outputs(PANEL_RELAYS, 0);
}

TEST_F(Panel, ACutLineIsNoticedAndOutputsFollowLater) {
    EXPECT_TRUE(comms_board_is_connected());
    is_cut = true;
    for (int n = 0; n < 500; ++n) comms_drive_output(PANEL_AUX, 0, n & 1);
    comms_drive_output(PANEL_AUDIO, 4, 2);
    pass(5000);
    EXPECT_FALSE(comms_board_is_connected());
    EXPECT_EQ(ssi_var_text("communicator"), "Disconnected");
    comms_drive_output(PANEL_STU, 5, 1);

    is_cut = false;
    answers["M\\AUX_OUTPUTS"] = "P\\AUX_OUTPUTS\\0";
    heard.clear();
    pass(12'000);
    EXPECT_TRUE(comms_board_is_connected());
    for (const char *order :
         {"M\\AUX\\BELL\\1", "M\\AUDIO\\1\\4\\2", "M\\STU\\5\\1", "M\\ALARMS\\2"})
        EXPECT_THAT(heard, Contains(order).Times(1));
    EXPECT_EQ(comms_output_state(PANEL_AUX, 0), 1);
}

TEST_F(Panel, ARelayWaitsForNoMoreThanTheNewestTone) {
    for (int alarms = 0; alarms < 100; ++alarms) comms_drive_output(PANEL_AUDIO, 4, 2);
    comms_drive_output(PANEL_RELAYS, 2, 1);
    comms_drive_output(PANEL_AUDIO, 0, 0);
    pass(1000);
    EXPECT_THAT(heard, ElementsAre("M\\AUDIO\\1\\0\\0", "M\\RELAYS\\4"));
    comms_drive_outputs(PANEL_RELAYS, 0);
}

TEST_F(Panel, AMessagePlaysToItsEnd) {
    EXPECT_EQ(set_sysvar("message", "3"), 0);
    pass(300);
    EXPECT_THAT(heard, ElementsAre("M\\MESSAGE\\3\\1"));
    EXPECT_EQ(ssi_var_text("message"), "3");
    EXPECT_NE(set_sysvar("message", "4"), 0) << "another one plays";
    EXPECT_EQ(ssi_var_text("message"), "3");
    EXPECT_EQ(ask("M\\MESSAGE\\3\\COMPLETE"), "P\\OK");
    EXPECT_EQ(ssi_var_text("message"), "0");
    EXPECT_NE(set_sysvar("message", "9"), 0);
    is_cut = true;
    EXPECT_EQ(set_sysvar("message", "4"), 0);
    say("M\\STARTUP");
    pass(300);
    EXPECT_NE(set_sysvar("message", "1"), 0) << "the other one hasn't begun yet";
    is_cut = false;
    say("P\\OK");
    pass(1000);
    EXPECT_EQ(ask("M\\STARTUP"), "P\\OK"); // the board forgets that it speaks
    EXPECT_EQ(set_sysvar("message", "1"), 0);
    pass(1000);
    say("M\\MESSAGE\\1\\COMPLETE");
}

TEST_F(Panel, ItsPortMayBeTakenAway) {
    EXPECT_EQ(set_sysvar("port_type[2]", "5"), 0);
    pass(2000);
    EXPECT_FALSE(comms_board_is_connected());
    EXPECT_EQ(comms_drive_output(PANEL_STU, 1, 1), -1);
    EXPECT_EQ(comms_drive_output(PANEL_AUDIO, 1, 2), -1);
    heard.clear();
    pass(12'000);
    EXPECT_THAT(heard, IsEmpty());
    EXPECT_EQ(set_sysvar("port_type[2]", "4"), 0);
    pass(3000);
    EXPECT_TRUE(comms_board_is_connected());
}

// Whose own sound takes its place.
TEST_F(Panel, SomeUnitsHaveNone) {
    static std::string played;
    static bool is_playing = false;
    alarm_calls.play_tone = [](int tone, int) {
        return played += "tone " + std::to_string(tone), 0;
    };
    alarm_calls.play_message = [](int message, int, int) {
        played += " message " + std::to_string(message);
        is_playing = true;
        return 5;
    };
    alarm_calls.is_playing = [] { return is_playing; };
    const std::string usual = std::exchange(hw_config.front_end, "mt9d131");
    EXPECT_EQ(set_sysvar("port_type[2]", "5"), 0);
    pass(2000);
    EXPECT_EQ(comms_drive_output(PANEL_AUDIO, 1, 2), 0);
    EXPECT_EQ(set_sysvar("message", "3"), 0);
    EXPECT_EQ(played, "tone 1 message 3");
    pass(3000);
    EXPECT_EQ(ssi_var_text("message"), "3");
    is_playing = false;
    pass(2000);
    EXPECT_EQ(ssi_var_text("message"), "0");
    hw_config.front_end = usual;
    alarm_calls = {};
}

} // namespace

#include "vehicle/sms/internal.h"

#include "alarms/services/services.h"
#include "board/eeprom/eeprom.h"
#include "board/tooldev/tooldev.h"
#include "fs/testing/memfs.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"
#include "tests/support/far_end.h"
#include "tests/support/home.h"

#include <algorithm>
#include <map>
#include <regex>
#include <set>
#include <utility>

#include <gtest/gtest.h>

namespace {

using namespace sms;

TEST(MessageTexts, NumbersAndHosts) {
    for (const auto &[text, number] : std::initializer_list<std::pair<const char *, const char *>>{
             {"+44 7700 900123", "+447700900123"},
             {"\"+4477\"", "+4477"},
             {"1;D0900", ""},
             {"1\"\rATD0900", ""},
             {"+", ""},
             {"", ""}})
        EXPECT_EQ(phone_number(text), number) << text;
    EXPECT_TRUE(is_host("centre-2.example.com"));
    for (const char *text : {"", "..", "../..", "a/b", "a b"}) EXPECT_FALSE(is_host(text)) << text;
}

TEST(MessageTexts, LogsLearnNoPassword) {
    for (const auto &[text, shown] : std::initializer_list<std::pair<const char *, const char *>>{
             {"POSITION?Secret&+4477", "POSITION?********&+4477"},
             {"position secret!", "position ********!"},
             {"POSITION?sceret", "POSITION?********"},
             {"Your balance is 4.20", "Your balance is 4.20"}})
        EXPECT_EQ(without_password(text, "secret"), shown);
}

// A modem on COM1, with a SIM card.
class Messages : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        static const test_home home;
        tool_mount();
        log_init("/tool/nil");
        end = start_serial_ports()[0];
        ser_init();
        sms_settings_init();
        set_sysvar("port_type[0]", "5");
        set_sysvar("sms_port", "1");
        set_sysvar("sms_password", "secret");
        sms_driver_start(10);
        kernel::settle();
    }
    void SetUp() override {
        plug(false);
        pass(2000);
        commands.clear();
        sent.clear();
        refused.clear();
        plug(true);
    }
    void TearDown() override {
        for (const std::string &each : commands) EXPECT_TRUE(is_ours(each)) << each;
    }
    // Whatever others write or send, the modem is told nothing else.
    static bool is_ours(const std::string &order) {
        static const std::regex own(
            R"(AT(S0=1&C1&D2|\+CPIN(\?|=\d+)|\+CMGF(\?|=1)|\+CSCA\?|\+CMGL="ALL"|\+CMGD=\d+)"
            R"(|\+CMGS="\+?\d+",1(45|29)|\+CSQ)?)");
        return std::regex_match(order, own);
    }

    static void plug(bool in) {
        end->model.set_inputs(in ? chip::uart::cts | chip::uart::dsr : 0);
        is_plugged_in = in;
        command.clear();
        number.clear();
    }
    static void pass(int milliseconds) {
        for (; milliseconds > 0; milliseconds -= 10) {
            kernel::advance(10);
            for (const char each : end->take())
                if (is_plugged_in) take(each);
            waiting.erase(0, end->give(waiting));
        }
    }
    static std::size_t count(std::string_view command) {
        return static_cast<std::size_t>(std::ranges::count_if(
            commands, [&](const std::string &each) { return each.starts_with(command); }));
    }
    static void answer(const std::string &text) { waiting += "\r\n" + text + "\r\n"; }

    static void take(char each) {
        waiting += each;
        if (!number.empty() && (each == '\x1a' || each == '\x1b')) {
            if (each == '\x1a') {
                sent.push_back(number + " " + std::exchange(command, {}));
                answer("+CMGS: 7\r\n\r\nOK");
            }
            number.clear();
        } else if (each == '\r' && number.empty()) {
            commands.push_back(std::exchange(command, {}));
            obey(commands.back());
        } else if (each != '\x1b') {
            command += each;
        }
    }
    static void obey(const std::string &order) {
        const auto is = [&](std::string_view name) { return order.starts_with(name); };
        if (is("AT+CPIN?")) return answer((pin.empty() ? "+CPIN: READY" : "+CPIN: SIM PIN") + ok);
        if (is("AT+CPIN=")) {
            const bool is_right = order.substr(8) == pin;
            if (is_right) pin.clear();
            return answer(is_right ? "OK" : "+CME ERROR: 16");
        }
        if (is("AT+CSCA?")) return answer("+CSCA: \"+4411\",145" + ok);
        if (is("AT+CSQ")) return answer("+CSQ: 15,3" + ok);
        if (is("AT+CMGL") && lists_nothing) return answer("ERROR");
        if (is("AT+CMGL")) {
            std::string list;
            for (const auto &[place, text] : texts)
                list += str_printf("+CMGL: %d,\"REC READ\",\"+4422\",,\"27/01/01\"\r\n%s\r\n",
                                   place, text.c_str());
            answer(list + "\r\nOK");
            if (rings) answer("RING");
            return;
        }
        if (is("AT+CMGD=")) {
            if (keeps_texts) return answer("ERROR");
            texts.erase(std::atoi(order.c_str() + 8));
        }
        if (is("AT+CMGS=")) {
            const std::string to = order.substr(8);
            if (refused.contains(to)) return answer("+CMS ERROR: 38");
            number = to;
            if (std::exchange(is_pulled_at_text, false)) plug(false);
            waiting += "\r\n> ";
            return;
        }
        answer("OK");
    }

    static inline const std::string ok = "\r\n\r\nOK";
    static inline far_end *end = nullptr;
    static inline bool is_plugged_in = false;
    static inline std::string waiting; // to go to the unit
    static inline std::string command;
    static inline std::string number; // whose text comes
    static inline std::vector<std::string> commands;
    static inline std::vector<std::string> sent;
    static inline std::set<std::string> refused;
    static inline std::map<int, std::string> texts;
    static inline std::string pin;
    static inline bool keeps_texts = false;
    static inline bool lists_nothing = false;
    static inline bool rings = false;
    static inline bool is_pulled_at_text = false;
};

TEST_F(Messages, APinIsSentWholeAndOnlyOnce) {
    pin = "123456";
    set_sysvar("sms_pin_no", "1234");
    pass(60'000);
    EXPECT_EQ(count("AT+CPIN="), 1u);
    EXPECT_EQ(current().pin, "");
    set_sysvar("sms_pin_no", "123456");
    pass(20'000);
    EXPECT_EQ(count("AT+CPIN="), 2u);
    EXPECT_EQ(pin, "");
    EXPECT_EQ(ssi_var_text("sms_signal"), "-83 dBm");
    EXPECT_EQ(ssi_var_text("sms_berr"), "0.8% - 1.6%");
}

TEST_F(Messages, WaitForTheModemAndHoldUpNobody) {
    plug(false);
    refused = {"\"0900\",129"};
    ASSERT_EQ(send_line("0900", "nobody"), 0);
    ASSERT_EQ(send_line("+44 33", "one\x1a"
                                  "ATD1"),
              0);
    ASSERT_EQ(send_line("1;D0900", "no number"), 0);
    ASSERT_EQ(send_line("33", std::string(400, 'x')), 0);
    ASSERT_EQ(send_line("33", "last"), 0);
    pass(30'000);
    EXPECT_TRUE(sent.empty());
    plug(true);
    pass(30'000);
    const std::vector<std::string> expected = {
        "\"+4433\",145 one ATD1", "\"33\",129 " + std::string(160, 'x'), "\"33\",129 last"};
    EXPECT_EQ(sent, expected);
    refused.clear();
    pass(60'000);
    EXPECT_EQ(sent.size(), 4u) << "the refused one";

    is_pulled_at_text = true;
    ASSERT_EQ(send_line("33", "pulled"), 0);
    pass(5000);
    EXPECT_FALSE(is_plugged_in);
    plug(true);
    pass(80'000);
    EXPECT_EQ(sent.size(), 5u);
}

// A weekend in the garage.
TEST_F(Messages, RegularReportsLeaveRoomForAlarms) {
    plug(false);
    ASSERT_EQ(send_line("33", "ALARM?Door&2"), 0);
    for (int n = 0; n < 400; ++n) {
        ASSERT_EQ(send_line("33", str_printf("TIMED?%03d", n) + std::string(140, 'x')), 0) << n;
        kernel::advance(1000);
    }
    plug(true);
    pass(180'000);
    ASSERT_GT(sent.size(), 90u);
    EXPECT_EQ(sent.front(), "\"33\",129 ALARM?Door&2");
    EXPECT_NE(sent.back().find("TIMED?399"), std::string::npos);
}

TEST_F(Messages, LogsStaySmall) {
    const auto size = [](const char *name) {
        posix::stat_record record;
        const std::string path = "/" + std::string(eeprom_boot.datadrive) + "/logs/" + name;
        return posix::stat(path.c_str(), &record) == 0 ? record.size : 0;
    };
    eeprom_default_boot(&eeprom_boot);
    memfs::mount(("/" + std::string(eeprom_boot.datadrive)).c_str());
    for (int n = 0; n < 30; ++n) log_sent("SMS", "33", std::string(100'000, 'x'), "OK");
    EXPECT_LT(size("sms.txt") + size("sms_old.txt"), 2'300'000u);
    EXPECT_GT(size("sms_old.txt"), 1'000'000u);
}

TEST_F(Messages, AreRunOnceEach) {
    pass(10'000);
    texts = {{1, "POSITION?secret&"},
             {2, "POSITION?wrong&"},
             {3, "hello\r\n\r\nERROR\r\nbye"},
             {4, "position?SECRET&1;D0900"}};
    for (int place = 5; place < 40; ++place) texts[place] = "POSITION?secret&77";
    pass(120'000);
    EXPECT_TRUE(texts.empty());
    EXPECT_EQ(sent.size(), 36u);
    EXPECT_TRUE(sent.front().starts_with("\"+4422\",145 REPORT?")) << sent.front();
    EXPECT_TRUE(sent.front().ends_with("&&&&&")) << sent.front();

    sent.clear();
    keeps_texts = true;
    texts = {{1, "POSITION?secret&"}};
    pass(30'000);
    EXPECT_EQ(sent.size(), 1u);
    lists_nothing = true; // the card is busy for a moment
    pass(3000);
    lists_nothing = false;
    pass(30'000);
    EXPECT_EQ(sent.size(), 1u) << "run again";
    keeps_texts = false;
    pass(5000);
    texts = {{1, "POSITION?secret&"}};
    pass(5000);
    EXPECT_EQ(sent.size(), 2u) << "another one in its place";
}

TEST_F(Messages, LeaveWhileSomebodyPhones) {
    pass(10'000);
    rings = true;
    pass(2000);
    ASSERT_EQ(send_line("33", "ALARM?Door&2"), 0);
    pass(3000);
    EXPECT_EQ(sent.size(), 1u);
    rings = false;
    pass(10'000);
}

TEST_F(Messages, OfOtherUnitsGoToScripts) {
    set_sysvar("sms_enable", "1");
    texts = {{1, "TIMED?Bus \"7\"&1767225600&51.5&-0.1&12.0&90.0&Depot"},
             {2, "REPORT?Bus&1&nan&&&&"},
             {3, "ALARM?Door&4"}};
    pass(20'000);
    const posix::descriptor script("/tool/pipe/csv_sms", posix::RDONLY); // which starts late
    std::array<char, 500> lines{};
    posix::read(script.fd(), lines.data(), lines.size());
    EXPECT_STREQ(lines.data(), "\"TIMED\",\"Bus  7\",1767225600,51.500000,-0.100000,12.000000,"
                               "90.000000,\"Depot\",\"\"\n"
                               "\"REPORT\",\"Bus\",1,,,,,\"\",\"\"\n"
                               "\"ALARM\",\"Door\",4,\"+4422\"\n");
    set_sysvar("sms_enable", "0");
}

TEST_F(Messages, SurviveNoise) {
    std::uint32_t state = 1;
    std::string told;
    for (int n = 0; n < 6000; ++n) {
        std::string noise;
        for (int i = 0; i < 20; ++i) {
            state = state * 1664525 + 1013904223;
            noise += static_cast<char>(state >> 24);
        }
        end->give(noise);
        kernel::advance(10);
        told += end->take();
    }
    std::erase(told, '\x1b');
    for (const std::string &order : str_split(told, '\r')) EXPECT_TRUE(is_ours(order)) << order;
    pass(60'000);
    EXPECT_EQ(ssi_var_text("sms_signal"), "-83 dBm");
}

// A program tells its position each minute, all day, where there is no network.
TEST_F(Messages, AlarmsGoFirstWhenProgramsHaveTakenAllRoom) {
    plug(false);
    for (int n = 0; n < 1000; ++n) {
        send_line("33", str_printf("position %03d", n) + std::string(140, 'x'));
        kernel::advance(100);
    }
    ASSERT_EQ(send_line("33", std::string(140, 'x')), -1);
    set_sysvar("sms_destination", "33");
    ASSERT_EQ(alarm_calls.send_sms("ALARM?Gate&3"), 0);
    set_sysvar("sms_destination", "");
    pass(2000);
    plug(true);
    pass(60'000);
    ASSERT_FALSE(sent.empty());
    EXPECT_NE(sent.front().find("ALARM?Gate&3"), std::string::npos) << sent.front();
}

} // namespace

#include "cmd/mci/mci.h"

#include "board/eeprom/internal.h"
#include "board/hwconfig/hwconfig.h"
#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/core/core.h"
#include "sysvars/pending/pending.h"
#include "sysvars/serialset/serialset.h"
#include "tests/support/cgi.h"
#include "tests/support/clock.h"
#include "tests/support/converse.h"
#include "tests/support/far_end.h"
#include "tests/support/home.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class Mci : public testing::Test {
  protected:
    void SetUp() override {
        static const bool has_begun = [] {
            log_init("/tool/nil"); // the serial ports have nobody at their other end
            test_clock::install();
            start_serial_ports();
            eeprom_default_boot(&eeprom_boot);
            pending_init();
            core_variables_init();
            ser_init();
            pending_create_variables();
            mci_start();
            return true;
        }();
        ASSERT_TRUE(has_begun);
        eeprom_forget();
        eeprom_default_boot(&eeprom_boot);
        eeprom_default_cal(&eeprom_cal);
        eeprom_boot_pending = eeprom_boot;
        eeprom_cal_pending = eeprom_cal;
    }
    void TearDown() override { save(); }

    static void save() {
        pending_save();
        kernel::settle();
    }

    static std::string say(const std::string &message) {
        return converse("", [&] { process_mci_msg(message.c_str()); });
    }
    static std::string first_line(const std::string &message) {
        const std::string text = say(message);
        return text.substr(text[0] == '\x1b' ? 1 : 0, text.find('\r') - 1);
    }

    const test_home home{"[flash]\ncalibration = 16K\ncalibration2 = 16K\n"};
};

// What each command answers, and what an enquiry then tells.
TEST_F(Mci, CommandsAnswerAndChangeTheRecords) {
    const struct {
        const char *message;
        const char *reply;
        const char *enquiry = nullptr;
        const char *value = nullptr;
    } cases[] = {
        {"X\\STATUS", "P\\NOK\\NOT LOCAL COMMAND"},
        {"M\\SYSTEM\\my unit_1", "P\\OK", "SYSTEM", "P\\SYSTEM\\my-unit-1"},
        {"M\\account\\ABCD\\7", "P\\OK", "ACCOUNT", "P\\ACCOUNT\\ABC\\007"},
        {"M\\ACCOUNT\\ABC\\1000", "P\\NOK\\INVALID ARGUMENT\\2"},
        {"M\\ARC_PORT\\65535", "P\\OK", "ARC_PORT", "P\\ARC_PORT\\65535"},
        {"M\\ARC_PORT\\65536", "P\\NOK\\INVALID ARGUMENT\\1"},
        {"M\\SYS_CAMS\\300", "P\\NOK\\INVALID ARGUMENT\\1"},
        {"M\\TEST_STAGE\\x", "P\\NOK\\INVALID ARGUMENT\\1\\NOT A NUMBER"},
        {"M\\MAX_REBOOT\\0", "P\\NOK\\INVALID RANGE (0-254)"},
        {"M\\MAX_REBOOT\\255", "P\\OK"},
        {"M\\APPDRIVE\\1dd0", "P\\NOK\\INVALID ARGUMENT\\2\\NOT A LETTER"},
        {"M\\APPDRIVE", "P\\NOK\\MISSING ARGUMENT\\2"},
        {"M\\APPDRIVE\\hdd7", "P\\NOK\\INVALID ARGUMENT\\2\\NOT RECOGNISED DRIVE"},
        {"M\\WEBDRIVE\\a/../b", "P\\NOK\\INVALID ARGUMENT\\2\\NOT RECOGNISED DRIVE"},
        {"M\\APPLICATION\\1234567é", "P\\OK", "APPLICATION", "P\\APPLICATION\\1234567"},
        {"M\\ETH1_IP\\10.0.0.7", "P\\OK", "ETHER_IP\\ETH1", "P\\ETHER_IP\\eth1\\10.0.0.7"},
        {"M\\SUBNET\\255\\255\\0\\0", "P\\OK", "SUBNET\\0", "P\\SUBNET\\eth0\\255.255.0.0"},
        {"M\\DNS_PRI\\10.0.256.1", "P\\NOK\\INVALID ARGUMENT\\3"},
        {"M\\ARC_IP\\4\\10.0.0.1", "P\\NOK\\INVALID ARGUMENT\\1"},
        {"M\\ETH0_MAC\\02\\4b\\0\\0\\0\\1", "P\\OK", "MAC_ID",
         "P\\MAC_ID\\eth0\\02\\4B\\00\\00\\00\\01"},
        {"M\\PHONE\\1\\0161 4960", "P\\OK", "PHONE\\1", "P\\PHONE\\1\\0161 4960"},
        {"M\\PHONE\\2\\3002;+++", "P\\NOK\\INVALID ARGUMENT\\2"},
        {"M\\PHONE\\4\\123", "P\\NOK\\INVALID ARGUMENT\\1\\OUT OF RANGE"},
        {"M\\MODEM\\COM1\\33600bps", "P\\OK\\SELECTED KTX 33600", "MODEM\\1",
         "P\\MODEM\\COM1\\33600bps"},
        {"M\\MODEM\\2\\other", "P\\OK\\SELECTED Generic AT Modem", "MODEM\\COM2",
         "P\\MODEM\\COM2\\HAYES"},
        {"M\\SERIAL_MODE\\COM9\\DEBUG", "P\\NOK\\INVALID ARGUMENT\\1\\PORT NOT ENABLED"},
        {"M\\SERIAL_MODE\\COM1\\TELEM", "P\\OK\\SELECTED TELEM/3 OPERATION FOR PORT 1",
         "SERIAL_MODE\\1", "P\\SERIAL_MODE\\1\\TELEM"},
        {"M\\SET\\FSTORE%5cxyz", "P\\OK\\FSTORE\\NONE"},
        {"M\\SET\\BOARD_REV\\c", "P\\OK"},
        {"M\\SET\\BOARD_REV\\J", "P\\NOK\\INVALID ARGUMENT\\1"},
        {"M\\CARDTYPE\\2", "P\\NOK\\SLOT ERROR\\2"},
        {"M\\SET_TIME\\27\\4\\31\\12\\00", "P\\NOK\\INVALID ARGUMENT\\3"},
        {"M\\SHUTDOWN\\NOW", "P\\NOK\\INVALID ARGUMENT\\1"},
        {"M\\FORMFILE\\USB\\SAVE", "P\\NOK\\ERROR COPYING"}, // what was set last isn't stored
        {"M\\VIDSEL\\3\\2", "P\\FAIL\\3\\0\\1"},
        {"M\\CAL_ERROR\\1", "P\\CAL_ERROR\\"},
        {"M\\TACHO", "P\\OK\\0"},
        {"M\\ENQUIRE\\SERIAL_MODE\\10", "P\\NOK\\INVALID ARGUMENT\\2\\OUT OF RANGE"},
    };
    for (const auto &each : cases) {
        EXPECT_EQ(first_line(each.message), each.reply) << each.message;
        if (each.enquiry == nullptr) continue;
        EXPECT_EQ(first_line("M\\ENQUIRE\\" + std::string(each.enquiry)), each.value);
    }
}

TEST_F(Mci, StatusShowsWhatWillHoldInParentheses) {
    save();
    EXPECT_EQ(first_line("M\\SAVE"), "P\\NOK\\NOTHING TO SAVE, ALREADY SAVED");
    say("M\\SYSTEM\\Depot");
    EXPECT_THAT(say("M\\STATUS"), AllOf(HasSubstr("SYSTEM:  (Depot)\r\n"), HasSubstr("WARNING:")));
    EXPECT_EQ(first_line("M\\STORE"), "P\\OK\\QUEUED");
    EXPECT_THAT(say("M\\STATUS"),
                AllOf(HasSubstr("SYSTEM: Depot (Depot)\r\n"), Not(HasSubstr("WARNING:"))));
}

// Units that nobody told hold a 1, and use both ports.
TEST_F(Mci, AnEthernetPortIsOffWhenSomebodySaysSo) {
    const auto ports = [] { return first_line("M\\ENQUIRE\\ETHER_MASK"); };
    hw_config.ethernet_ports = 2;
    EXPECT_EQ(ports(), "P\\ETHER_MASK\\eth0\\eth1");
    EXPECT_EQ(first_line("M\\ETHER_MASK\\1"), "P\\OK");
    EXPECT_THAT(say("M\\STATUS"), HasSubstr("PORT: on (off)"));
    save();
    EXPECT_EQ(ports(), "P\\ETHER_MASK\\eth0");
    hw_config.ethernet_ports = 1;
    say("M\\ETHER_MASK\\2");
    save();
    EXPECT_EQ(ports(), "P\\ETHER_MASK\\eth0") << "the unit would be out of reach";
}

TEST_F(Mci, TheUnitsNameIsOne) {
    ASSERT_EQ(set_sysvar("site_id", "A name of forty characters, with a \\ in it"), 0);
    EXPECT_STREQ(sys_unit_name(), "A-name-of-forty-characters,-with-a-\\-in-");
    save();
    EXPECT_STREQ(eeprom_boot.site_name, sys_unit_name());
    say("M\\SYSTEM\\Till");
    save();
    EXPECT_STREQ(sys_unit_name(), "Till");
}

TEST_F(Mci, ANewPasswordMustFitAndStaysSecret) {
    EXPECT_EQ(first_line("M\\PASSWORD\\wrong\\a\\a"), "P\\NOK\\INCORRECT PASSWORD");
    EXPECT_EQ(first_line("M\\PASSWORD\\quintile\\a\\b"), "P\\NOK\\NEW PASSWORD MISTYPED\\2");
    for (const char *each : {"ninechars1", "1234567é"})
        EXPECT_EQ(first_line(str_printf("M\\PASSWORD\\quintile\\%s\\%s", each, each)),
                  "P\\NOK\\INVALID ARGUMENT\\2");
    ask_cgi("mci.cgi", {{"cmd", "m\\password\\quintile\\Secret1\\Secret1"}});
    EXPECT_STREQ(eeprom_boot_pending.password, "Secret1");
    for (const char *each : {"M\\PASSWORD\\a\\b\\b", "m\\set%5cpassword%5ca", "M\\PASSWORD a b b",
                             "M\\SET\\PASSWORD\\a"})
        EXPECT_THAT(mci_loggable(each), testing::EndsWith("\\********"));
    EXPECT_EQ(mci_loggable("M\\ENQUIRE\\SYS_VAR\\password"), "M\\ENQUIRE\\SYS_VAR\\password");
}

// Two requests at once, or a long reply, don't mix.
TEST_F(Mci, PagesGetTheAnswerOfTheLastMessage) {
    const auto response = [] {
        std::array<char, 1024> text{};
        sv_sysvar_value("mci_response", text.data(), text.size());
        return http_url_decode(text.data());
    };
    EXPECT_EQ(ask_cgi("mci.cgi", {{"cmd", "m\\status$m\\enquire\\std<'\">"}, {"result", "1"}}),
              "FF_RESULT:0");
    EXPECT_EQ(ask_cgi("mci.cgi", {{"cmd", "m\\sys_cams\\2"}, {"result", "1"}}), "FF_RESULT:0");
    EXPECT_EQ(response(), "\x1bP\\OK");
    EXPECT_EQ(ask_cgi("mci.cgi", {{"result", "1"}}), "FF_RESULT:3");
    EXPECT_EQ(ask_cgi("mci.cgi", {{"cmd", "m\\max_reboot\\300"}, {"result", "1"}}), "FF_RESULT:3");
    const struct {
        const char *page;
        const char *location;
    } cases[] = {{"default", "/mdd0/mci.shtml"},
                 {"cfg\\net", "/cfg/net.shtml"},
                 {"//other.example/x", "/other.example/x.shtml"},
                 {"x';alert(1)//", "/mdd0/mci.shtml"}};
    for (const auto &each : cases)
        EXPECT_THAT(ask_cgi("mci.cgi", {{"page", each.page}}),
                    HasSubstr("this.location='" + std::string(each.location) + "'\n"));
}

} // namespace

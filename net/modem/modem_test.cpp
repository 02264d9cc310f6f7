#include "net/modem/internal.h"

#include "board/eeprom/eeprom.h"
#include "board/tooldev/tooldev.h"
#include "fs/posix/descriptor.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "net/hosts/hosts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"
#include "tests/support/far_end.h"
#include "tests/support/home.h"
#include "tests/support/in_task.h"

#include <array>
#include <atomic>
#include <cstring>

#include <gtest/gtest.h>

namespace {

using namespace modems;
using chip::uart;

TEST(ModemTypes, ComeFromAFileAndAreKnownByTheirBeginning) {
    const std::string long_text(300, 'S');
    const auto found =
        parse_types("# mine\n[MyModem]\r\nname=A modem\ninit=ATS0=1&D2\ndtr=1\ntype=2\n"
                    "[" +
                    long_text + "]\nreset=" + long_text + "\n");
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[0].name, "A modem");
    EXPECT_EQ(found[0].init, "ATS0=1&D2\r");
    EXPECT_EQ(found[0].save, "");
    EXPECT_TRUE(found[0].negates_ready);
    EXPECT_EQ(found[0].kind, modem_kind::always_on);
    EXPECT_EQ(found[1].reset, long_text + "\r");
    for (const auto &[code, name] : std::initializer_list<std::pair<const char *, const char *>>{
             {"33600bps", "KTX 33600"},
             {"", "Auto detect"},
             {"336", ""},
             {"hayes", "Generic AT Modem"}})
        EXPECT_EQ(modem_type_name(code), name) << code;
}

// A modem on COM2 that does what the test says when it's told to dial.
class Modem : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        static const test_home home;
        tool_mount();
        log_init("/tool/nil");
        const auto ends = start_serial_ports();
        end = ends[port];
        other = ends[0];
        ser_init();
        memfs::mount("/mdd0");
        std::strcpy(eeprom_boot.appdrive, "mdd0");
        fs_store_text("/mdd0/ETC/PROFILES", "username secret COM2 3002 0.0.0.0 0.0.0.0\n"
                                            "nobody secret COM2 3003 0.0.0.0 0.0.0.0\n");
        net_profiles_load();
        set_inputs(0);
        ASSERT_EQ(set_sysvar("port_type[1]", "2"), 0);
        modem_start();
    }
    static constexpr int port = 1;
    // A link's end waits for threads whose time isn't the kernel's.
    static constexpr int patience_ms = 200'000;

    static void set_inputs(int more) {
        is_in_call = (more & uart::carrier) != 0;
        end->model.set_inputs(static_cast<std::uint8_t>(uart::cts | uart::dsr | more));
    }
    // Answers commands for so long, or until it's told to dial.
    static bool pass(int milliseconds) {
        for (; milliseconds > 0; milliseconds -= 10) {
            kernel::advance(10);
            bool ignored = false;
            hung_up_ms = end->model.is_unit_ready(&ignored) ? 0 : hung_up_ms + 10;
            longest_hung_up_ms = std::max(longest_hung_up_ms, hung_up_ms);
            for (const char each : end->take()) {
                if (each != '\r') {
                    command += each;
                    continue;
                }
                const std::string told = std::exchange(command, {});
                if (is_in_call || told.find("AT") == told.npos) continue;
                if (told.ends_with("ATD3002")) return true; // behind packets of the call before
                end->give(told == "ATI" ? "\r\n5601\r\n" : "\r\nOK\r\n");
                all_commands += told + " ";
            }
        }
        return false;
    }

    static inline far_end *end = nullptr;
    static inline far_end *other = nullptr; // of COM1
    static inline bool is_in_call = false;
    static inline int hung_up_ms = 0;
    static inline int longest_hung_up_ms = 0;
    static inline std::string command;
    static inline std::string all_commands;
};

// Nobody waits for ever, and each time the modem is ready again before the next attempt.
TEST_F(Modem, WhoeverDialsGetsAnAnswer) {
    static std::atomic<int> result{1};
    pass(15'000);
    EXPECT_EQ(str_trim(all_commands), "AT ATI ATZ4 AT&C1&H1E0&D2Y0S0=1L0 AT&W0");
    EXPECT_EQ(net_mdm_ready("PPP_Link1"), 1);
    in_task([] { result = net_ppp_dialout("username"); });

    ASSERT_TRUE(pass(2000));
    longest_hung_up_ms = 0;
    end->give("\r\nBUSY\r\n");

    ASSERT_TRUE(pass(patience_ms)) << "after BUSY";
    EXPECT_GE(longest_hung_up_ms, 450) << "modems don't hang up so quickly";
    set_inputs(uart::carrier);
    pass(5000);
    set_inputs(0); // hung up while both ends were to agree

    ASSERT_TRUE(pass(patience_ms)) << "after a call that was cut";
    set_inputs(uart::carrier); // and silence
    pass(55'000);
    EXPECT_EQ(result, 1);
    pass(7000);
    EXPECT_EQ(result, -1);
    set_inputs(0);
    pass(20'000);
    EXPECT_EQ(net_mdm_ready("COM2"), 1);
}

// An alarm's mail goes also while the centre's number doesn't answer.
TEST_F(Modem, WhoFindsTheLineTakenComesNext) {
    static std::atomic<int> result{1};
    in_task([] { net_ppp_dialout("nobody"); });
    pass(1000);
    in_task([] { result = net_ppp_dialout("username"); });
    EXPECT_TRUE(pass(110'000));
    EXPECT_EQ(result, 1);
    while (pass(300'000)) continue; // both give up
}

// Mails that follow each other share a call, but an alarm that waits for its own comes in between;
// alarms that follow each other wait for no mail.
TEST_F(Modem, ACallIsKeptUnlessSomebodyWaitsForTheLine) {
    static std::atomic<int> result{1};
    struct row {
        bool is_awaited, is_alarm, is_kept;
    };
    for (const auto &[is_awaited, is_alarm, is_kept] :
         {row{false, false, true}, row{true, false, false}, row{true, true, true}}) {
        static std::atomic<bool> alarms;
        alarms = is_alarm;
        {
            const auto all = ports().lock();
            (*all)[port].connected = "username";
        }
        if (is_awaited) in_task([] { net_ppp_dialout("nobody"); });
        kernel::settle();
        (*ports().lock())[port].is_to_hang_up = true; // the last one has just left
        result = 1;
        in_task([] { result = net_ppp_dialout("username", alarms); });
        kernel::settle();
        EXPECT_EQ(result, is_kept ? 0 : 1);
        if (is_kept) net_ppp_hangup_profile("username");
        while (pass(300'000)) continue; // all give up
    }
}

// Not while it's set up either.
TEST_F(Modem, ASilentCallerKeepsNobodyFromDialling) {
    end->model.set_inputs(0); // another modem
    pass(10'000);
    set_inputs(0);
    all_commands.clear();
    while (all_commands.find("AT ") == all_commands.npos) pass(10);
    set_inputs(uart::carrier);
    pass(13'000);
    in_task([] { net_ppp_dialout("username"); });
    pass(500);
    set_inputs(0); // the unit has hung up
    EXPECT_TRUE(pass(3000));
    end->give("\r\nBUSY\r\n");
    pass(300'000);
}

TEST_F(Modem, TellsItsTypeInALineOfAnyLength) {
    static const posix::descriptor line("/tool/com1", posix::RDWR);
    static std::string name;
    in_task([] { name = modem_type_name(ask_type(line.fd())); });
    other->give("ATI\r\r\n2-PORT-UNIT 1.4\r\n");
    kernel::advance(100);
    EXPECT_EQ(name, "PSL ISDN TA");
}

TEST_F(Modem, AnAnswerIsReadWithoutTheLineEndsAroundIt) {
    static const posix::descriptor line("/tool/com1", posix::RDWR);
    static std::array<char, 40> text{};
    static std::atomic<int> length{0};
    in_task([] { length = modem_wait_response(line.fd(), text.data(), text.size(), 1); });
    other->give("\r\n+CSQ: 12,0\r\n");
    kernel::advance(100);
    EXPECT_EQ(length, 10);
    EXPECT_STREQ(text.data(), "+CSQ: 12,0");
    in_task([] { length = modem_wait_response(line.fd(), text.data(), text.size(), 1); });
    kernel::advance(11'000);
    EXPECT_EQ(length, -1) << "silence";
}

} // namespace

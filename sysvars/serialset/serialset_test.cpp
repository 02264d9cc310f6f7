#include "sysvars/serialset/serialset.h"

#include "board/uart/uart.h"
#include "runtime/commands/commands.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/converse.h"
#include "tests/support/far_end.h"
#include "tests/support/home.h"

#include <cstring>
#include <string>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using testing::HasSubstr;

std::string value(const char *name) {
    std::array<char, 64> text{};
    find_sysvar_value(name, text.data(), text.size(), false);
    return text.data();
}

eeprom_boot_data stored_record() {
    eeprom_boot_data record;
    eeprom_load();
    eeprom_read_boot(&record);
    return record;
}

// One unit for all tests. Its boot record was written for another board.
class SerialSettings : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        static test_home home;
        log_init("/tool/nil"); // nobody takes what COM2 sends
        ends = start_serial_ports();
        eeprom_default_boot(&eeprom_boot);
        std::strcpy(eeprom_boot.serial_usage_name[0], "Text-in-");
        std::strcpy(eeprom_boot.serial_usage_name[2], "PPP");
        eeprom_boot.serial[2] = {4800, 7, 2, "odd", "sware"};
        eeprom_boot_pending = eeprom_boot;
        ser_init();
    }

    static inline std::array<far_end *, 3> ends;
};

TEST_F(SerialSettings, NamesOfUsages) {
    const struct {
        const char *name;
        int usage;
    } cases[] = {
        {"GENERAL ", SERIAL_GENERAL},
        {"telemetry", SERIAL_TELEMETRY},
        {"Telemati", SERIAL_TELEMATICS},
        {"Text-in-", SERIAL_TEXT},
        {"RADAR", SERIAL_RADAR},
        {"Rad", -1},
        {"fax", -1},
        {"", -1},
    };
    for (const auto &each : cases) EXPECT_EQ(ser_find_usage(each.name), each.usage) << each.name;
}

TEST_F(SerialSettings, ComeFromTheBootRecord) {
    EXPECT_EQ(ser_usage(0), +SERIAL_TEXT);
    EXPECT_EQ(ser_port_of_usage("Debug"), 2);
    // COM3 has no dial-up link.
    EXPECT_EQ(ser_usage(2), +SERIAL_SPARE_TELEMETRY);
    EXPECT_EQ(ser_port_of_usage("Telem"), 3);
    EXPECT_STREQ(eeprom_boot.serial_usage_name[2], "Disabled");

    serial_settings line;
    std::uint32_t usage = 0;
    ASSERT_EQ(ser_get_settings(2, &line, &usage), 0);
    EXPECT_EQ(line.baud, 4800u);
    EXPECT_STREQ(line.parity, "odd");
    EXPECT_STREQ(line.handshake, "sware");
    EXPECT_EQ(ser_get_settings(3, &line, &usage), -1);
    ser_set_all();
    EXPECT_EQ(ends[2]->model.bytes_per_second(), 480u);
}

TEST_F(SerialSettings, StayInStepWithTheBootRecord) {
    ASSERT_EQ(set_sysvar("baudrate[0]", "9600"), 0);
    ASSERT_EQ(set_sysvar("parity[0]", "7"), 0); // no such parity
    EXPECT_EQ(stored_record().serial[0].baud, 9600u);
    EXPECT_STREQ(stored_record().serial[0].parity, "none");
    EXPECT_EQ(eeprom_boot_pending.serial[0].baud, 9600u);

    const eeprom_boot_data before = stored_record();
    ASSERT_EQ(set_sysvar("parity[4]", "1"), 0); // COM5 isn't in it
    EXPECT_EQ(std::memcmp(stored_record().serial, before.serial, sizeof before.serial), 0);

    ASSERT_EQ(set_sysvar("port1_baud", "19200"), 0);
    ASSERT_EQ(set_sysvar("port1_parity", "even"), 0);
    ASSERT_EQ(set_sysvar("port1_type", "retail"), 0);
    EXPECT_EQ(value("baudrate[0]"), "19200");
    EXPECT_EQ(value("parity[0]"), "2");
    EXPECT_EQ(value("port_type[0]"), "11");
    EXPECT_EQ(stored_record().serial_usage[0], SERIAL_RETAIL);
    EXPECT_EQ(stored_record().serial[0].baud, 19200u);

    ASSERT_EQ(set_sysvar("port_set", "0"), 0);
    EXPECT_EQ(ends[0]->model.bytes_per_second(), 1923u);
}

TEST_F(SerialSettings, RefuseWhatThePortCantBe) {
    const struct {
        const char *variable, *usage, *accepted;
    } cases[] = {
        {"port_type[0]", "14", "14"}, {"port_type[0]", "6", "0"},  {"port_type[2]", "2", "0"},
        {"port_type[2]", "15", "15"}, {"port_type[0]", "16", "0"}, {"port_type[0]", "-1", "0"},
        {"port_type[7]", "8", "8"}, // this board hasn't got it, another one may
    };
    for (const auto &each : cases) {
        ASSERT_EQ(set_sysvar(each.variable, each.usage), 0);
        EXPECT_EQ(value(each.variable), each.accepted) << each.variable << " = " << each.usage;
    }
    EXPECT_STREQ(stored_record().serial_usage_name[0], "Disabled");
}

TEST_F(SerialSettings, ConsoleReachesAPort) {
    const std::string shown = converse("AT\r\x04", [] {
        const int port = uart_open("com1", 0);
        ends[0]->give("OK\n");
        ser_connect_console(0, SERIAL_INPUT | SERIAL_OUTPUT);
        std::array<char, 8> heard{};
        uart_read(port, heard.data(), heard.size());
        EXPECT_STREQ(heard.data(), "OK\n") << "the port's service lacks what the console showed";
        uart_close(port);
    });
    EXPECT_THAT(shown, HasSubstr("Ctrl-D to exit\r\n\nOK\r\nAT\r"));
    EXPECT_EQ(ends[0]->take(), "AT\r");

    ends[2]->model.set_inputs(0x90);
    const auto lights = [](const char *line) {
        return converse("\x04", [line] { tn_cmd_run_line(line); });
    };
    EXPECT_EQ(lights("mdm_lights com3"), "CTS+ DSR- DCD+ RI-\r\nExit mdm_lights test\r\n");
    EXPECT_EQ(lights("mdm_lights com4"), "Invalid port number - 1 - 3 available\r\n");
    EXPECT_EQ(lights("mdm_lights"), "Usage: mdm_lights COMn\r\n");
}

} // namespace

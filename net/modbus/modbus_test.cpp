/*
 * Tests both roles: asking over a simulated serial port, answering from tables, and both at once
 * over TCP. Code that waits for an answer runs in a task, while the test plays the far end and
 * moves the kernel's clock on. Results come back through captured variables, so the test must let
 * the task finish before it looks at them or leaves.
 */
#include "net/modbus/modbus.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "fs/posix/descriptor.h"
#include "net/modbus/internal.h"
#include "runtime/logger/logger.h"
#include "sysvars/serialset/serialset.h"
#include "tests/support/far_end.h"
#include "tests/support/in_task.h"
#include "tests/support/tcp_pair.h"

#include <atomic>
#include <cstring>

#include <gtest/gtest.h>

namespace {

using bytes_of_line = std::vector<std::uint8_t>;

// Turns chars into unsigned bytes, so that 0x87 compares as 0x87 even where char is signed.
bytes_of_line bytes(std::string_view text) {
    return {text.begin(), text.end()};
}

TEST(Modbus, AsksOverASerialPort) {
    const auto ends = start_serial_ports();
    std::array<std::uint16_t, 3> values{};
    std::atomic<int> count{0};
    in_task([&] {
        const auto session = modbus_init_rtu({.device = "/tool/com2"});
        if (modbus_connect(*session) == 0)
            count = modbus_read(*session, 17, MODBUS_HOLDING_REGISTERS, 0x6b, values);
    });
    // From the protocol's own examples, checksums included.
    EXPECT_EQ(bytes(ends[1]->take()), (bytes_of_line{0x11, 3, 0, 0x6b, 0, 3, 0x76, 0x87}));
    // Eleven bytes: three to begin with, the six that the third one announces, and two of
    // checksum.
    ends[1]->give(std::string_view("\x11\x03\x06\xae\x41\x56\x52\x43\x40\x49\xad", 11));
    kernel::advance(100);
    EXPECT_EQ(count, 3);
    EXPECT_EQ(values, (std::array<std::uint16_t, 3>{0xae41, 0x5652, 0x4340}));

    in_task([&] {
        const auto session = modbus_init_rtu({.device = "/tool/com2"});
        modbus_connect(*session);
        count = modbus_read(*session, 17, MODBUS_HOLDING_REGISTERS, 0x6b, values);
    });
    // Longer than the second that a session waits, so the read has given up by then.
    kernel::advance(1100);
    EXPECT_EQ(count, -1); // nobody answers
}

// Nor does a dome understand what is said to it as the equipment wants it.
TEST(Modbus, LeavesThePortToTelemetryAsItWas) {
    log_init("/tool/nil"); // nobody takes what COM2 sends
    static const auto ends = start_serial_ports();
    std::strcpy(eeprom_boot.serial_usage_name[0], "Telem");
    // 2400 baud with 8 data bits and 1 stop bit is ten bits a byte with the start bit, hence the
    // 240 bytes per second expected at the end. The session's 9600 baud make 960.
    eeprom_boot.serial[0] = {2400, 8, 1, "none", "none"};
    ser_init();
    ser_set_port(0);
    in_task([&] {
        const posix::descriptor telemetry("/tool/com1", posix::RDWR);
        // Destroyed before `telemetry`, at the end of the task. Nobody calls modbus_close(): the
        // line's destructor has to give the port back.
        const auto session = modbus_init_rtu({.device = "/tool/com1"});
        EXPECT_EQ(modbus_connect(*session), 0);
        EXPECT_NEAR(ends[0]->model.bytes_per_second(), 960, 10);
    });
    kernel::settle();
    EXPECT_NEAR(ends[0]->model.bytes_per_second(), 240, 3);
}

TEST(Modbus, AnswersForItsTables) {
    // In the order of modbus_table: coils, inputs, holding registers, and no input registers.
    modbus_tables tables{{{1, 0, 1}, {1}, {7, 0x1234}, {}}};
    // The order counts, since all cases share the tables: register 1 is read as 0x1234 before
    // function 16 overwrites it with 9. The first answer is 5 because coils 1, 0, 1 are packed
    // lowest bit first.
    const struct {
        bytes_of_line request, answer;
    } cases[] = {
        {{1, 1, 0, 0, 0, 3}, {1, 1, 1, 5}},
        {{1, 3, 0, 1, 0, 1}, {1, 3, 2, 0x12, 0x34}},
        {{1, 3, 0, 1, 0, 2}, {1, 0x83, 2}},             // beyond the last one
        {{1, 3, 0, 0, 0, 200}, {1, 0x83, 3}},           // too many
        {{1, 4, 0, 0, 0, 1}, {1, 0x84, 2}},             // there are none
        {{1, 5, 0, 1, 0xff, 0}, {1, 5, 0, 1, 0xff, 0}}, // on
        {{1, 5, 0, 1, 1, 0}, {1, 0x85, 3}},
        {{1, 16, 0, 0, 0, 2, 4, 0, 8, 0, 9}, {1, 16, 0, 0, 0, 2}},
        {{1, 16, 0, 0, 0, 2, 4, 0, 8}, {1, 0x90, 3}}, // cut
        {{1, 15, 0, 0, 0, 3, 1}, {1, 0x8f, 3}},
        {{1, 3}, {1, 0x83, 3}},
        {{1, 99}, {1, 0xe3, 1}},
        {{1}, {}},
    };
    for (const auto &each : cases)
        EXPECT_EQ(modbus::answer(each.request, tables), each.answer) << int{each.request.back()};
    // Kept as 1, though 0xff00 was sent.
    EXPECT_EQ(tables[MODBUS_COILS][1], 1);
    // From the whole write; the cut one after it changed nothing.
    EXPECT_EQ(tables[MODBUS_HOLDING_REGISTERS], (std::vector<std::uint16_t>{8, 9}));
}

TEST(Modbus, SpeaksTcpOnBothSides) {
    const int port = free_port();
    std::atomic<bool> is_over{false}, has_ended{false};
    // Takes `port` by value and the flags by reference, so the test can't return before has_ended
    // is set.
    in_task([&, port] {
        // listen() adds the offset again, so the port opened is `port` itself.
        const auto session = modbus_init_tcp("", port - hw_port_offset());
        modbus_tables tables{{{0, 0}, {}, {7}, {}}};
        std::vector<std::uint8_t> request;
        EXPECT_EQ(modbus_init_listen_tcp(*session), 0);
        // modbus_listen() comes back after a second at most, which lets the loop see is_over.
        while (!is_over)
            if (modbus_listen(*session, &request) > 0)
                modbus_manage_query(*session, request, tables);
        has_ended = true;
    });
    const auto session = modbus_init_tcp("127.0.0.1", port);
    // Not connected yet, and the session doesn't reconnect by itself.
    EXPECT_EQ(modbus_write(*session, 1, MODBUS_COILS, 0, std::array<std::uint16_t, 1>{1}), -1);
    ASSERT_EQ(modbus_connect(*session), 0);
    std::array<std::uint16_t, 2> values{1, 1};
    EXPECT_EQ(modbus_write(*session, 1, MODBUS_COILS, 0, values), 2);
    // Goes out as WRITE_COIL, the call before as WRITE_COILS; the read below must show both.
    EXPECT_EQ(modbus_write(*session, 1, MODBUS_COILS, 1, std::array<std::uint16_t, 1>{0}, true), 1);
    EXPECT_EQ(modbus_read(*session, 1, MODBUS_COILS, 0, values), 2);
    EXPECT_EQ(values, (std::array<std::uint16_t, 2>{1, 0}));
    EXPECT_EQ(modbus_read(*session, 1, MODBUS_HOLDING_REGISTERS, 0, values), -1); // it has one
    std::vector<std::uint8_t> id;
    EXPECT_GT(modbus_report_slave_id(*session, 1, &id), 0);
    modbus_close(*session);
    // Closed, so it fails; with reconnecting on, the same read opens the line itself and succeeds.
    EXPECT_EQ(modbus_read(*session, 1, MODBUS_COILS, 0, values), -1);
    modbus_set_error_handling(*session, true);
    EXPECT_EQ(modbus_read(*session, 1, MODBUS_COILS, 0, values), 2);
    is_over = true;
    while (!has_ended) kernel::settle();
}

} // namespace

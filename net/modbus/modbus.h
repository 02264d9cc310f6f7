// Modbus: the unit asks other equipment for its registers, or is asked for its own, over a serial
// port (RTU) or TCP.
//
//     const auto drive = modbus_init_tcp("192.168.0.20", 502);
//     std::array<std::uint16_t, 2> speeds{};
//     if (modbus_connect(*drive) == 0) modbus_read(*drive, 1, MODBUS_HOLDING_REGISTERS, 100,
//     speeds);
//
// For threads, which wait for the answer, a second at most. A session belongs to one thread at a
// time. What fails gives -1, and the log says why.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

struct modbus_session;

// ---------------------------------------------------------------- sessions

struct modbus_serial {
    std::string device; // "/tool/com2"
    int baud = 9600;
    std::string parity = "none"; // "even", "odd"
    int data_bits = 8;
    int stop_bits = 1;
    int own_address = 1; // where the unit is asked
};
std::shared_ptr<modbus_session> modbus_init_rtu(const modbus_serial &port);
// To be asked, no host is needed.
std::shared_ptr<modbus_session> modbus_init_tcp(const std::string &host, int port);

// Connects again by itself, once for each request, when the connection was lost.
void modbus_set_error_handling(modbus_session &session, bool reconnects);
void modbus_set_debug(modbus_session &session, bool tells_all); // every frame in the log

int modbus_connect(modbus_session &session);
void modbus_close(modbus_session &session); // it can connect again
bool modbus_is_open(const modbus_session &session);

// ---------------------------------------------------------------- asking

enum modbus_table : int {
    MODBUS_COILS,
    MODBUS_INPUTS,
    MODBUS_HOLDING_REGISTERS,
    MODBUS_INPUT_REGISTERS,
};

// As many as there is room for, up to 2000 bits or 125 registers: their number. A bit is 0 or 1.
int modbus_read(modbus_session &session, int slave, modbus_table table, int address,
                std::span<std::uint16_t> values);
// Into coils or holding registers, up to 1968 or 123. One value alone is written as `single` says:
// some equipment only knows one of the two ways.
int modbus_write(modbus_session &session, int slave, modbus_table table, int address,
                 std::span<const std::uint16_t> values, bool single = false);
// What the equipment says of itself.
int modbus_report_slave_id(modbus_session &session, int slave, std::vector<std::uint8_t> *id);

// ---------------------------------------------------------------- being asked

// By modbus_table.
using modbus_tables = std::array<std::vector<std::uint16_t>, 4>;

// Opens the TCP port to whom the firewall lets in; a serial port is only connected.
int modbus_init_listen_tcp(modbus_session &session);
// Waits for the next request, a second at most: its length, or 0 when nobody asked.
int modbus_listen(modbus_session &session, std::vector<std::uint8_t> *request);
// Does what it wants with the tables, and answers.
int modbus_manage_query(modbus_session &session, std::span<const std::uint8_t> request,
                        modbus_tables &tables);

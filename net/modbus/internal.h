// Inside net/modbus: messages, and how they travel.
//
// A message is the equipment's address and what it is told or tells: the function and its data. On
// a serial line a checksum follows, over TCP a header comes first.
#pragma once

#include "net/modbus/modbus.h"

#include <optional>

namespace modbus {

using message = std::vector<std::uint8_t>;

enum function : std::uint8_t {
    READ_COILS = 1,
    READ_INPUTS = 2,
    READ_HOLDING_REGISTERS = 3,
    READ_INPUT_REGISTERS = 4,
    WRITE_COIL = 5,
    WRITE_REGISTER = 6,
    WRITE_COILS = 15,
    WRITE_REGISTERS = 16,
    REPORT_ID = 17,
    IS_REFUSED = 0x80, // added by whoever refuses
};

inline constexpr std::size_t longest_message = 254;
inline constexpr std::size_t most_bits_read = 2000, most_registers_read = 125;
inline constexpr std::size_t most_bits_written = 1968, most_registers_written = 123;

std::uint16_t checksum(std::span<const std::uint8_t> bytes);
message pack_bits(std::span<const std::uint16_t> bits);

// What equipment with these tables answers.
message answer(std::span<const std::uint8_t> request, modbus_tables &tables);

// ---------------------------------------------------------------- lines

inline constexpr int patience_ms = 1000;

class line {
  public:
    virtual ~line() = default;
    virtual bool open() = 0;
    virtual void close() = 0;
    virtual bool is_open() const = 0;

    virtual bool send(const message &question) = 0;
    // The answer to what was sent last; nothing when none comes, or a broken one.
    virtual std::optional<message> receive() = 0;

    virtual bool listen() = 0;
    virtual std::optional<message> wait_for_request() = 0; // a second at most
    virtual bool reply(const message &answer) = 0;         // to who asked last
};
std::unique_ptr<line> make_serial_line(const modbus_serial &port);
std::unique_ptr<line> make_tcp_line(const std::string &host, int port);

} // namespace modbus

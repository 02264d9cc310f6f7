#include "board/uart/internal.h"

#include "platform/chip/map.h"

namespace serial {

namespace {

constexpr control_line bit(reg place, std::uint8_t mask) {
    return {control_line::kind::bit, place, mask, false};
}
constexpr control_line pin(std::uint32_t number) {
    return {control_line::kind::pin, number, 0, false};
}

constexpr std::uint32_t clock_hz = 48'000'000;

constexpr control_line request_to_send = bit(modem_control, 0x02);
constexpr control_line terminal_ready = bit(modem_control, 0x01);
constexpr std::array<control_line, 4> modem_inputs = {
    bit(modem_status, 0x20), bit(modem_status, 0x80), bit(modem_status, 0x40),
    bit(modem_status, 0x10)};

constexpr board_port rs232_port(std::size_t n) {
    return {.base = chip::uart_base[n],
            .vector = chip::uart_vector[n],
            .clock = clock_hz,
            .baud = 115200,
            .line = 0,
            .capabilities = automatic_flow | transmit_threshold,
            .interfaces = 1,
            .request_to_send = request_to_send,
            .terminal_ready = terminal_ready,
            .transmitter = {},
            .transmit_gate = {},
            .select = {},
            .inputs = modem_inputs};
}

// COM3 has a transceiver for all three interfaces, which its pins choose.
constexpr board_port selectable_port(std::size_t n) {
    board_port port = rs232_port(n);
    port.capabilities = 0;
    port.interfaces = 7;
    port.transmitter = pin(90);
    port.select = {pin(91), pin(92), pin(93)};
    port.transmit_gate = pin(94);
    return port;
}

} // namespace

const std::array<board_port, port_count> board_ports = {rs232_port(0), rs232_port(1),
                                                        selectable_port(2)};

} // namespace serial

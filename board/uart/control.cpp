#include "board/uart/internal.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"

#include <cstring>
#include <string_view>

namespace serial {

namespace {

constexpr std::uint8_t break_bit = 0x40;

std::uint32_t word(const void *argument) {
    std::uint32_t value = 0;
    std::memcpy(&value, argument, sizeof value);
    return value;
}

std::uint8_t byte(const void *argument) {
    return *static_cast<const std::uint8_t *>(argument);
}

template <std::size_t Size> std::string_view text(const char (&field)[Size]) {
    return {field, strnlen(field, Size)};
}

int set_line(port &port, const uart_line &line) {
    std::uint32_t flags = line.data_bits == 7 ? +seven_bits : 0U;
    if (text(line.parity) == "even") flags |= even_parity;
    if (text(line.parity) == "odd") flags |= odd_parity;
    if (line.stop_bits == 2) flags |= two_stop_bits;
    if (text(line.flow) == "hware") flags |= hardware_flow;
    if (text(line.flow) == "sware") flags |= software_flow;
    program_line(port, flags);
    program_baud(port, line.baud);
    return 0;
}

int set_direction(port &port, std::uint8_t mode) {
    kernel::interrupt_mask masked;
    port.rs485 = mode;
    if ((mode & 15) == UART_TRANSMITTER_ON) set_control(port, port.board->transmitter, true);
    if ((mode & 15) == UART_TRANSMITTER_OFF) set_control(port, port.board->transmitter, false);
    return 0;
}

int set_break(port &port, bool on) {
    kernel::interrupt_mask masked;
    const unsigned others = port.get(line_control) & ~break_bit;
    port.put(line_control, others | (on ? break_bit : 0U));
    return 0;
}

int use_interface(port &port, std::size_t chosen) {
    if ((port.board->interfaces >> chosen & 1) == 0) return -1;
    for (std::size_t n = 0; n < port.board->select.size(); ++n)
        set_control(port, port.board->select[n], n == chosen);
    return 0;
}

int flush_input(port &port) {
    kernel::interrupt_mask masked;
    const std::size_t dropped = port.received.clear();
    restart_receiver_if_empty(port);
    return static_cast<int>(dropped);
}

std::size_t bytes_to_send(port &port) {
    kernel::interrupt_mask masked;
    return port.to_send.count();
}

int drain(port &port) {
    for (std::size_t before = bytes_to_send(port); before > 0;) {
        OS_SLEEP(1);
        const std::size_t now = bytes_to_send(port);
        if (now > before) return -1;
        before = now;
    }
    return 0;
}

int wake_reader(port &port) {
    os_event_flag_set(&port.input_event, 1, OS_EVENT_OR);
    return 0;
}

int abort_read(port &port) {
    if (!port.read_waits) return 0;
    port.abort_read = true;
    return wake_reader(port);
}

int get_counts(port &port, uart_counts &counts) {
    kernel::interrupt_mask masked;
    counts = {byte_ring::size, static_cast<std::uint32_t>(port.received.count()), byte_ring::size,
              static_cast<std::uint32_t>(port.to_send.count())};
    return 0;
}

int get_sent(port &port, std::uint8_t *to) {
    if (port.open_count == 0) return 0; // there may be no ring yet
    kernel::interrupt_mask masked;
    port.to_send.copy_all(to);
    return byte_ring::size;
}

int arm_repeat(port &port, const uart_repeat &request) {
    port.armed = request;
    port.repeat_is_armed = true;
    return 0;
}

int get_input(port &port, std::size_t line, void *argument) {
    const std::uint32_t level = read_control(port, port.board->inputs[line]) ? 1 : 0;
    std::memcpy(argument, &level, sizeof level);
    return 0;
}

int set_output(const port &port, const control_line &line, void *argument) {
    set_control(port, line, word(argument) != 0);
    return 0;
}

} // namespace

int control(port &port, std::uint32_t command, void *argument) {
    switch (command) {
    case UART_SET_LINE: return set_line(port, *static_cast<const uart_line *>(argument));
    case UART_SET_RS485: return set_direction(port, byte(argument));
    case UART_SET_NONBLOCK: port.read_waits = word(argument) == 0; return wake_reader(port);
    case UART_SET_LINE_END: port.sends_line_ends = byte(argument) != 0; return 0;
    case UART_SET_DTR:
    case UART_SET_DTR_TOO: return set_output(port, port.board->terminal_ready, argument);
    case UART_SET_RTS: return set_output(port, port.board->request_to_send, argument);
    case UART_SET_BREAK: return set_break(port, word(argument) != 0);
    case UART_USE_RS232: return use_interface(port, 0);
    case UART_USE_RS485: return use_interface(port, word(argument) != 0 ? 1 : 0);
    case UART_USE_RS422: return use_interface(port, word(argument) != 0 ? 2 : 0);
    case UART_FLUSH_INPUT: return flush_input(port);
    case UART_DRAIN: return drain(port);
    case UART_ABORT_READ: return abort_read(port);
    case UART_OUTPUT_SIZE: return byte_ring::size;
    case UART_GET_COUNTS: return get_counts(port, *static_cast<uart_counts *>(argument));
    case UART_GET_SENT: return get_sent(port, static_cast<std::uint8_t *>(argument));
    case UART_REPEAT_NEXT: return arm_repeat(port, *static_cast<const uart_repeat *>(argument));
    case UART_GET_DSR:
    case UART_GET_DSR_TOO: return get_input(port, 0, argument);
    case UART_GET_CARRIER:
    case UART_GET_CARRIER_TOO: return get_input(port, 1, argument);
    case UART_GET_RING:
    case UART_GET_RING_TOO: return get_input(port, 2, argument);
    case UART_GET_CTS:
    case UART_GET_CTS_TOO: return get_input(port, 3, argument);
    default: break;
    }
    log_printf(LOG_DEBUG, "CW_UART_DRV: unknown IOCTL command %d\n", static_cast<int>(command));
    os_error() = OS_ENOTSUP;
    return -1;
}

} // namespace serial

int uart_ioctl(int number, std::uint32_t command, void *argument) {
    if (serial::port *const port = serial::find_port(number))
        return serial::control(*port, command, argument);
    os_error() = OS_EBADF;
    return -1;
}

std::uint32_t uart_interfaces(int number) {
    if (serial::find_port(number) == nullptr) return 0;
    return serial::board_ports[static_cast<std::size_t>(number)].interfaces;
}

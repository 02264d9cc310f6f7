#include "board/uart/internal.h"

#include "board/gpio/gpio.h"
#include "platform/kernel/kernel.h"

#include <algorithm>

namespace serial {

namespace {

constexpr std::uint8_t divisor_latch = 0x80;
constexpr std::uint8_t automatic_flow_bit = 0x20;

void wait_while_busy(const port &port) {
    while ((port.get(busy_status) & 1) != 0) {
    }
}

void change_flow_control(port &port, bool on) {
    if (port.has(automatic_flow)) {
        const std::uint8_t before = port.get(modem_control) & ~automatic_flow_bit;
        port.put(modem_control,
                 before | port.board->request_to_send.mask | (on ? automatic_flow_bit : 0U));
        port.capabilities = static_cast<std::uint8_t>(on ? port.capabilities | transmit_threshold
                                                         : port.capabilities & ~transmit_threshold);
        return;
    }
    port.receiver_stopped = on && port.received.count() >= byte_ring::high_mark;
    set_control(port, port.board->request_to_send, !port.receiver_stopped);
}

} // namespace

void program_baud(port &port, std::uint32_t baud) {
    if (baud == 0) baud = port.board->baud;
    const std::uint64_t divisor = (port.board->clock / 16 + std::uint64_t{baud} / 2) / baud;
    const auto value = static_cast<unsigned>(std::clamp<std::uint64_t>(divisor, 1, 0xffff));
    kernel::interrupt_mask masked; // the divisor lies where the interrupt routine has its registers
    wait_while_busy(port);
    const std::uint8_t control = port.get(line_control);
    port.put(line_control, control | divisor_latch);
    port.put(data, value & 0xff);
    port.put(interrupt_enable, value >> 8);
    port.put(line_control, control & ~divisor_latch);
    port.baud = baud;
}

void program_line(port &port, std::uint32_t flags) {
    kernel::interrupt_mask masked;
    wait_while_busy(port);
    unsigned control = (flags & seven_bits) != 0 ? 2 : 3;
    if ((flags & parity_mask) == odd_parity) control |= 0x08;
    if ((flags & parity_mask) == even_parity) control |= 0x18;
    if ((flags & two_stop_bits) != 0) control |= 0x04;
    port.put(line_control, control);
    const std::uint32_t changed = port.line ^ flags;
    port.line = flags;
    if ((changed & hardware_flow) != 0) change_flow_control(port, (flags & hardware_flow) != 0);
}

void set_control(const port &port, const control_line &line, bool active) {
    const bool level = active != line.inverted;
    switch (line.what) {
    case control_line::kind::none: return;
    case control_line::kind::bit: {
        kernel::interrupt_mask masked;
        const auto place = static_cast<reg>(line.place);
        const unsigned others = port.get(place) & ~line.mask;
        port.put(place, others | (level ? line.mask : 0U));
        return;
    }
    case control_line::kind::pin:
        gpio_write(static_cast<int>(line.place), level ? 1 : 0);
        gpio_set_output(static_cast<int>(line.place), 1);
    }
}

bool read_control(const port &port, const control_line &line) {
    switch (line.what) {
    case control_line::kind::none: return false;
    case control_line::kind::bit:
        return ((port.get(static_cast<reg>(line.place)) & line.mask) != 0) != line.inverted;
    case control_line::kind::pin: break;
    }
    return (gpio_read(static_cast<int>(line.place)) != 0) != line.inverted;
}

bool accepts_more(const port &port) {
    const bool bit = (port.get(line_status) & holding_empty) != 0;
    const bool means_full = (port.get(interrupt_enable) & by_threshold) != 0;
    return bit != means_full;
}

// With automatic flow control the chip holds the other end back as soon as its FIFO isn't emptied.
void stop_receiver_if_full(port &port) {
    if ((port.line & hardware_flow) == 0 || port.receiver_stopped ||
        port.received.count() < byte_ring::high_mark)
        return;
    port.receiver_stopped = true;
    if (port.has(automatic_flow))
        port.put(interrupt_enable, port.get(interrupt_enable) & ~on_data);
    else
        set_control(port, port.board->request_to_send, false);
}

void restart_receiver_if_empty(port &port) {
    if (!port.receiver_stopped || port.received.count() >= byte_ring::low_mark) return;
    port.receiver_stopped = false;
    if (port.has(automatic_flow))
        port.put(interrupt_enable, port.get(interrupt_enable) | on_data);
    else
        set_control(port, port.board->request_to_send, true);
}

} // namespace serial

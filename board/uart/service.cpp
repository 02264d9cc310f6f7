// The interrupt routine and the tick. Both run with interrupts masked.
#include "board/uart/internal.h"

#include "platform/kernel/kernel.h"

namespace serial {

namespace {

enum identity : std::uint8_t {
    modem_changed = 0,
    none = 1,
    room_to_send = 2,
    data_arrived = 4,
    line_error = 6,
    busy_detected = 7,
    data_waits = 12,
};

constexpr std::uint32_t repeat_for_ever = 0xffff;

void copy_clear_to_send(port &port) {
    if ((port.line & hardware_flow) != 0 && !port.has(automatic_flow))
        set_control(port, port.board->transmit_gate, read_control(port, port.board->inputs[3]));
}

// Room in the FIFO doesn't mean that the last bits have left the chip, so the pair is released
// only once the line status reports all_sent. Until then the flag stays set and the tick tries
// again.
void switch_off_when_sent(port &port) {
    if (!port.turn_off_pending || (port.get(line_status) & all_sent) == 0) return;
    port.turn_off_pending = false;
    if (port.drives_pair()) set_control(port, port.board->transmitter, false);
}

// A block is sent whole: it waits until the ring has room for all of it.
void queue_repeated(port &port) {
    repeat_block &block = *port.repeat;
    // A block that doesn't fit yet keeps its state and is tried again at the next call of send.
    if (block.state != repeat_block::state::to_queue ||
        port.to_send.count() + block.length > byte_ring::size - 2)
        return;
    for (std::size_t n = 0; n < block.length; ++n) port.to_send.push(block.bytes[n]);
    block.state = repeat_block::state::queued;
    if (port.drives_pair()) set_control(port, port.board->transmitter, true);
}

void finish_sending(port &port) {
    const unsigned others = port.get(interrupt_enable) & ~(on_room | by_threshold);
    port.turn_off_pending = port.drives_pair();
    switch_off_when_sent(port);
    // With the ring empty, the room interrupt has no more use, except while the transmitter is
    // still to be switched off.
    port.put(interrupt_enable, others | (port.turn_off_pending ? +on_room : 0));
    repeat_block &block = *port.repeat;
    if (block.state != repeat_block::state::queued) return;
    block.countdown = block.interval;
    block.state = block.times != 0 ? repeat_block::state::waiting : repeat_block::state::idle;
}

void send(port &port) {
    queue_repeated(port);
    while (port.to_send.count() > 0 && accepts_more(port)) port.put(data, port.to_send.pop());
    if (port.to_send.count() == 0) finish_sending(port);
}

void receive(port &port) {
    // The low four bits hold the direction, so only the upper ones are compared: 0x21 discards
    // input too.
    const bool discarded = port.rs485 >> 4 == UART_DISCARD_INPUT >> 4;
    const std::size_t before = port.received.count();
    // What the automatic flow control holds back stays in the FIFO.
    while (!(port.receiver_stopped && port.has(automatic_flow)) &&
           (port.get(line_status) & data_ready) != 0) {
        const std::uint8_t byte = port.get(data);
        // The byte has been read from the chip by now, so with a full ring the newest one is lost
        // and the FIFO still empties.
        if (discarded || port.received.count() == byte_ring::size) continue;
        port.received.push(byte);
        stop_receiver_if_full(port);
    }
    // Signals only the step from empty to filled; uart_read sets the flag again when it leaves
    // something behind.
    if (before == 0 && port.received.count() > 0)
        os_event_flag_set(&port.input_event, 1, OS_EVENT_OR);
}

// The broken character lies at the head of the FIFO.
void drop_broken(port &port) {
    const std::uint8_t status = port.get(line_status);
    if ((status & any_error) != 0 && (status & data_ready) != 0) port.get(data);
    switch_off_when_sent(port);
}

// Counts the pause between repeats. With times 3 and interval 5, the block goes out at once; the
// fifth tick finds countdown at 1, lowers times to 2 and queues it again. Five ticks later times
// becomes 1, and the third pause ends in idle: three blocks in all.
void tick_port(port &port) {
    switch_off_when_sent(port);
    repeat_block &block = *port.repeat;
    if (block.state != repeat_block::state::waiting) return;
    if (block.countdown > 1) {
        --block.countdown;
        return;
    }
    if (block.times <= 1) {
        block.state = repeat_block::state::idle;
        return;
    }
    if (block.times != repeat_for_ever) --block.times;
    block.state = repeat_block::state::to_queue;
    start_transmitter(port);
}

} // namespace

void service(os_interrupt *interrupt) {
    port &port = *static_cast<serial::port *>(interrupt->data);
    // Goes round until no cause is left, since several can be pending at once. The modem and busy
    // registers are read just to acknowledge their interrupts.
    for (;;) {
        switch (port.get(identification) & 15) {
        case modem_changed:
            port.get(modem_status);
            copy_clear_to_send(port);
            break;
        case room_to_send: send(port); break;
        case data_arrived:
        case data_waits: receive(port); break;
        case line_error: drop_broken(port); break;
        case busy_detected: port.get(busy_status); break;
        default: return;
        }
    }
}

// The interrupt is asked for afresh: it comes when its bit is set while there is room.
void start_transmitter(port &port) {
    kernel::interrupt_mask masked;
    if (port.drives_pair()) set_control(port, port.board->transmitter, true);
    // A switch-off still pending from the previous output would cut the pair off in the middle of
    // the new bytes.
    port.turn_off_pending = false;
    copy_clear_to_send(port);
    const unsigned others = port.get(interrupt_enable) & ~(on_room | by_threshold);
    port.put(interrupt_enable, others);
    port.put(interrupt_enable,
             others | on_room | (port.has(transmit_threshold) ? +by_threshold : 0));
}

// Ports that aren't open are passed over: their repeat block may not have been allocated yet, and
// tick_port uses it unchecked.
void tick() {
    kernel::interrupt_mask masked;
    for (port &each : ports)
        if (each.open_count > 0) tick_port(each);
}

} // namespace serial

#include "board/cbuscom/cbuscom.h"

#include "platform/chip/chip.h"
#include "platform/chip/map.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <atomic>
#include <utility>

namespace {

enum reg : std::uint32_t {
    data = 0x00,             // also the divisor's low byte
    interrupt_enable = 0x04, // also its high byte
    identification = 0x08,   // read
    fifo_control = 0x08,     // written
    line_control = 0x0c,
    modem_control = 0x10,
    line_status = 0x14,
    modem_status = 0x18,
};

enum interrupt_bit : std::uint8_t { on_data = 1, on_room = 2, on_error = 4 };

constexpr std::uint8_t data_ready = 0x01;
constexpr std::uint8_t divisor_latch = 0x80;
constexpr std::uint8_t eight_bits = 0x03;
constexpr std::size_t fifo_size = 64;

constexpr std::uint32_t clock_hz = 48'000'000;
constexpr std::uint32_t baud = 38400;

unsigned get(reg place) {
    return chip::read32(chip::bus_uart_base + place);
}
void put(reg place, unsigned value) {
    chip::write32(chip::bus_uart_base + place, value);
}

// All of it is used by the interrupt routine, and so with interrupts masked.
struct {
    os_interrupt interrupt;
    cbus_com_receiver receiver = nullptr;
    busline::decoder decoder;
    std::array<cbus_com_buffer, 32> buffers;
    cbus_com_buffer *free = nullptr;

    std::array<std::uint8_t, 4096> to_send; // a ring
    std::size_t next = 0;
    std::size_t count = 0;
} line;

std::atomic<std::uint32_t> errors{0};

// Without a free buffer the frame is lost, as if the line had been disturbed.
void hand_over(std::span<const std::uint8_t> frame) {
    cbus_com_buffer *const buffer = line.free;
    if (buffer == nullptr || line.receiver == nullptr) {
        ++errors;
        return;
    }
    line.free = buffer->next;
    buffer->length = static_cast<std::uint16_t>(frame.size());
    std::ranges::copy(frame, buffer->frame.begin());
    if (line.receiver(buffer)) return;
    buffer->next = std::exchange(line.free, buffer);
}

void receive() {
    while ((get(line_status) & data_ready) != 0) {
        const auto byte = static_cast<std::uint8_t>(get(data));
        switch (line.decoder.take(byte)) {
        case busline::decoder::result::frame: hand_over(line.decoder.frame()); break;
        case busline::decoder::result::error: ++errors; break;
        case busline::decoder::result::incomplete: break;
        }
    }
}

// The FIFO is empty.
void send() {
    for (std::size_t n = 0; n < fifo_size && line.count > 0; ++n, --line.count) {
        put(data, line.to_send[line.next]);
        line.next = (line.next + 1) % line.to_send.size();
    }
    if (line.count == 0) put(interrupt_enable, on_data | on_error);
}

void service(os_interrupt *) {
    enum identity : unsigned { modem = 0, room = 2, arrived = 4, broken = 6, waits = 12 };
    for (;;) {
        switch (get(identification) & 15) {
        case modem: get(modem_status); break;
        case room: send(); break;
        case arrived:
        case waits:
        case broken: receive(); break;
        default: return;
        }
    }
}

} // namespace

void cbus_com_connect_receive(cbus_com_receiver receiver) {
    kernel::interrupt_mask masked;
    line.receiver = receiver;
}

void cbus_com_free_buffer(cbus_com_buffer *buffer) {
    kernel::interrupt_mask masked;
    buffer->next = std::exchange(line.free, buffer);
}

int plat_cbus_receive_enable() {
    if (OS_INTERRUPT_CREATE(&line.interrupt, "CBUS_COM", chip::bus_uart_vector, 1, service, nullptr,
                            nullptr) != 0 ||
        os_interrupt_attach(&line.interrupt) != 0) {
        log_printf(LOG_ERROR, "CBUS_COM: Error attaching the interrupt\n");
        return -1;
    }
    for (cbus_com_buffer &each : line.buffers) cbus_com_free_buffer(&each);
    constexpr unsigned divisor = (clock_hz / 16 + baud / 2) / baud;
    constexpr unsigned reset_fifos = 0x07;
    constexpr unsigned ready = 0x03; // and request to send
    put(fifo_control, reset_fifos);
    put(line_control, divisor_latch | eight_bits);
    put(data, divisor & 0xff);
    put(interrupt_enable, divisor >> 8);
    put(line_control, eight_bits);
    put(modem_control, ready);
    put(interrupt_enable, on_data | on_error);
    os_interrupt_unmask(chip::bus_uart_vector);
    return 0;
}

int plat_cbus_send(const std::uint8_t *frame, std::size_t length) {
    const busline::encoded bytes = busline::encode({frame, length});
    kernel::interrupt_mask masked;
    if (line.count + bytes.size > line.to_send.size()) return -1;
    for (std::size_t n = 0; n < bytes.size; ++n)
        line.to_send[(line.next + line.count++) % line.to_send.size()] = bytes.bytes[n];
    put(interrupt_enable, on_data | on_error);
    put(interrupt_enable, on_data | on_error | on_room); // asked for afresh, it comes at once
    return 0;
}

std::uint32_t cbus_com_errors() {
    return errors;
}

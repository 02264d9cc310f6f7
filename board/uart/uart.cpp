/*
 * Opens, closes, reads and writes the serial ports for threads, and programs the chips at the
 * start. A port's number serves as its handle, and an opening count decides when interrupts are
 * attached and detached. Writers put bytes into the transmit ring and start the transmitter; the
 * interrupt routine empties that ring and fills the receive ring, from which readers take. Both
 * sides touch the rings and the repeat block with interrupts masked. uart_init has to run before
 * the first opening, as it gives each port its board entry.
 */
#include "board/uart/uart.h"

#include "board/hwconfig/hwconfig.h"
#include "board/uart/internal.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <new>
#include <span>
#include <string_view>

namespace serial {

std::array<port, port_count> ports;

namespace {

constexpr std::uint8_t enable_fifos = 0x01;
constexpr std::uint8_t reset_fifos = 0x07;
constexpr std::uint8_t send_at_a_quarter = 0x20;
constexpr std::uint8_t receive_at_a_quarter = 0x40;

os_mutex opening; // the first opening and the last closing of a port

int fail(int error) {
    os_error() = error;
    return -1;
}

// "com2", "TTY" or a number behind the last slash; -1 for none of them.
int port_of_path(std::string_view path) {
    constexpr std::array<std::pair<std::string_view, int>, 5> names = {
        {{"COM1", 0}, {"COM2", 1}, {"COM3", 2}, {"TTY", 0}, {"DBG", 0}}};
    if (path.starts_with('/')) path.remove_prefix(1);
    for (const auto &[name, number] : names)
        if (strnicmp(path, name, name.size()) == 0) return number;
    path.remove_prefix(path.find_last_of('/') + 1); // npos + 1 is 0
    // from_chars leaves the number alone when there are no digits or too many, so -1 remains.
    int number = -1;
    std::from_chars(path.data(), path.data() + path.size(), number);
    return number;
}

port *open_port(int number) {
    port *const found = find_port(number);
    return found != nullptr && found->open_count > 0 ? found : nullptr;
}

// What was allocated stays with the port after closing and after a partial failure, so a later
// opening asks only for what is lacking.
bool allocate(port &port) {
    if (port.repeat == nullptr) port.repeat.reset(new (std::nothrow) repeat_block);
    return port.repeat != nullptr && port.received.allocate() && port.to_send.allocate();
}

void attach_interrupt(port &port, int number) {
    const std::array<char, 6> name = {'U', 'A', 'R', 'T', static_cast<char>('0' + number), 0};
    if (OS_INTERRUPT_CREATE(&port.interrupt, name.data(), port.board->vector, 1, service, nullptr,
                            &port) != 0)
        log_printf(LOG_ERROR, "CW_UART_DRV: Error creating %s interrupt\n", name.data());
    if (os_interrupt_attach(&port.interrupt) != 0)
        log_printf(LOG_ERROR, "CW_UART_DRV: Error attaching %s interrupt\n", name.data());
}

// The chip is silenced and the vector masked before the interrupt object goes, so that service
// isn't entered for a port being taken down.
void detach_interrupt(port &port, int number) {
    port.put(interrupt_enable, 0);
    os_interrupt_mask(port.board->vector);
    if (os_interrupt_detach(&port.interrupt) != 0)
        log_printf(LOG_ERROR, "CW_UART_DRV: Error detaching UART%d interrupt\n", number);
    if (os_interrupt_delete(&port.interrupt) != 0)
        log_printf(LOG_ERROR, "CW_UART_DRV: Error deleting UART%d interrupt\n", number);
}

// What was written goes out before the port is closed, unless the line stands still.
void let_out(port &port) {
    constexpr int patience_ticks = 25;
    const auto bytes_left = [&port] {
        kernel::interrupt_mask masked;
        // A repeating block would refill the ring for ever, so it is stopped before counting.
        port.repeat->state = repeat_block::state::idle;
        return port.to_send.count();
    };
    std::size_t left = bytes_left();
    for (int idle = 0; left > 0 && idle < patience_ticks; ++idle) {
        OS_SLEEP(1);
        const std::size_t now = bytes_left();
        // Any progress starts the patience anew; a slow line may therefore take far longer than 25
        // ticks in all.
        if (now < left) idle = 0;
        left = now;
    }
}

std::uint8_t threshold_bit(const port &port) {
    return port.has(transmit_threshold) ? send_at_a_quarter : 0;
}

// Baud rate and line settings come from the port and survive closing; everything else starts
// afresh, including non-blocking reads and the automatic transmitter. The room interrupt isn't
// enabled here, because start_transmitter asks for it when there is something to send.
int open_first(port &port, int number) {
    if (!allocate(port)) return fail(OS_ENOMEM);
    attach_interrupt(port, number);
    port.received.clear();
    port.to_send.clear();
    port.repeat->state = repeat_block::state::idle;
    port.receiver_stopped = port.sends_line_ends = false;
    port.read_waits = port.abort_read = false;
    port.rs485 = UART_TRANSMITTER_AUTO;
    port.turn_off_pending = port.repeat_is_armed = false;

    port.put(fifo_control, reset_fifos);
    program_baud(port, port.baud);
    set_control(port, port.board->request_to_send, true);
    set_control(port, port.board->terminal_ready, true);
    program_line(port, port.line);
    port.put(fifo_control, enable_fifos | receive_at_a_quarter | threshold_bit(port));
    port.open_count = 1;
    port.put(interrupt_enable, on_data | on_error | on_modem);
    os_interrupt_unmask(port.board->vector);
    return number;
}

// Characters that fit are taken, a line end only whole. Interrupts are masked for a piece at a
// time.
std::size_t queue(port &port, std::span<const std::uint8_t> bytes) {
    constexpr std::size_t most = byte_ring::size - 2;
    kernel::interrupt_mask masked;
    std::size_t taken = 0;
    for (; taken < bytes.size(); ++taken) {
        const std::uint8_t byte = bytes[taken];
        const bool is_pair = port.sends_line_ends && byte == '\n';
        // A pair needs two places but counts as one byte taken. With 31741 bytes waiting and a
        // limit of 31742, a converted line end stops the loop while a single character still fits.
        if (port.to_send.count() + (is_pair ? 2 : 1) > most) break;
        if (is_pair) port.to_send.push('\r');
        port.to_send.push(byte);
    }
    return taken;
}

int write_repeated(port &port, std::span<const std::uint8_t> bytes) {
    // Disarmed before the length is checked: a write of the wrong length uses up the request, and
    // the next write is an ordinary one.
    port.repeat_is_armed = false;
    if (bytes.size() != port.armed.length) {
        log_printf(LOG_DEBUG, "CW_UART_DRV: Received unexpected repeat data length (%d vs %d)\n",
                   static_cast<int>(bytes.size()), static_cast<int>(port.armed.length));
        return -1;
    }
    {
        // The interrupt routine may be reading the old block, so bytes, length and state change
        // together.
        kernel::interrupt_mask masked;
        repeat_block &block = *port.repeat;
        block.length = std::min(bytes.size(), block.bytes.size());
        std::copy_n(bytes.begin(), block.length, block.bytes.begin());
        block.times = port.armed.times;
        block.interval = port.armed.interval;
        block.state = repeat_block::state::to_queue;
    }
    start_transmitter(port);
    return static_cast<int>(port.repeat->length);
}

} // namespace

port *find_port(int number) {
    // The range is checked before the shift. A mask of 3 has ports 0 and 1, so number 2 yields
    // null.
    const bool is_there = number >= 0 && number < static_cast<int>(port_count) &&
                          (hw_config.serial_ports_mask >> number & 1) != 0;
    return is_there ? &ports[static_cast<std::size_t>(number)] : nullptr;
}

} // namespace serial

using namespace serial;

// Programs every port, whether the mask has it or not, and leaves its interrupts off until it is
// opened. The direct log output is set last, when the lines are ready for it.
void uart_init() {
    for (std::size_t n = 0; n < port_count; ++n) {
        port &port = ports[n];
        port.board = &board_ports[n];
        port.capabilities = port.board->capabilities;
        OS_EVENT_FLAG_CREATE(&port.input_event, "UART_INPUT");
        port.put(interrupt_enable, 0);
        port.put(fifo_control, reset_fifos);
        port.put(fifo_control, 0);
        program_baud(port, port.board->baud);
        program_line(port, port.board->line);
        port.put(fifo_control, enable_fifos | threshold_bit(port));
    }
    timer_init();
    timer_add_tick_callback(tick);
    log_set_direct_output(uart_diagnostic_write);
}

int uart_open(const char *path, int) {
    const int number = port_of_path(path);
    port *const port = find_port(number);
    if (port == nullptr) return fail(OS_ENODEV);
    const os_mutex_guard hold(opening);
    if (port->open_count == 0) return open_first(*port, number);
    ++port->open_count;
    return number;
}

int uart_close(int number) {
    port *const port = open_port(number);
    // Waits before taking the mutex, so that a slow line doesn't hold up the opening of other
    // ports. The count can change meanwhile, hence the second look below.
    if (port != nullptr && port->open_count == 1) let_out(*port);
    const os_mutex_guard hold(opening);
    if (port == nullptr || port->open_count == 0) return fail(OS_EBADF);
    if (--port->open_count > 0) return 0;
    detach_interrupt(*port, number);
    os_event_flag_set(&port->input_event, 1, OS_EVENT_OR); // whoever still reads finds it closed
    return 0;
}

int uart_read(int number, void *buffer, std::size_t length) {
    for (;;) {
        // Looked up again in each round, because the port may have been closed during the wait.
        port *const port = open_port(number);
        if (port == nullptr) return fail(OS_EBADF);
        std::size_t count = 0;
        {
            kernel::interrupt_mask masked;
            count = port->received.take(static_cast<std::uint8_t *>(buffer), length);
            restart_receiver_if_empty(*port);
            // The interrupt routine signals only when the ring was empty, so the rest left here
            // has to be announced to other readers.
            if (port->received.count() > 0) os_event_flag_set(&port->input_event, 1, OS_EVENT_OR);
        }
        if (count > 0 || length == 0 || !port->read_waits) return static_cast<int>(count);
        // Comes after the check for data, so bytes go before an abort. The exchange uses the
        // request up: one waiting read returns 0.
        if (port->abort_read.exchange(false)) return 0;
        std::uint32_t ignored = 0;
        // The flag keeps a signal that came after the ring was found empty, so none is missed. One
        // left over from earlier costs just another round.
        OS_EVENT_FLAG_WAIT(&port->input_event, 1, OS_EVENT_ANY | OS_EVENT_CONSUME, &ignored);
    }
}

int uart_write(int number, const void *data, std::size_t length) {
    port *const port = open_port(number);
    if (port == nullptr) return fail(OS_EBADF);
    const std::span bytes(static_cast<const std::uint8_t *>(data), length);
    if (port->repeat_is_armed) return write_repeated(*port, bytes);
    // Interrupts are masked for at most this many bytes at a time.
    constexpr std::size_t piece = 256;
    std::size_t taken = 0;
    while (taken < length) {
        const auto next = bytes.subspan(taken, std::min(piece, length - taken));
        const std::size_t more = queue(*port, next);
        taken += more;
        if (more < next.size()) break;
    }
    if (taken > 0) start_transmitter(*port);
    return static_cast<int>(taken);
}

// ---------------------------------------------------------------- onlookers

uart_onlooker::uart_onlooker(int port) : port_(port) {
    serial::port &own = ports[static_cast<std::size_t>(port)];
    kernel::interrupt_mask masked;
    // Each onlooker stands for one opening of his own; when onlookers equals open_count, nobody
    // else has the port open.
    ++own.onlookers;
    position_ = own.received.begin();
}

uart_onlooker::~uart_onlooker() {
    // Must come before his opening is closed, or a remaining service would be taken for an
    // onlooker and lose its unread bytes.
    --ports[static_cast<std::size_t>(port_)].onlookers;
}

std::size_t uart_onlooker::read(void *buffer, std::size_t length) {
    constexpr std::size_t room = 2048;
    serial::port &own = ports[static_cast<std::size_t>(port_)];
    byte_ring &ring = own.received;
    kernel::interrupt_mask masked;
    const std::size_t count = ring.copy(position_, static_cast<std::uint8_t *>(buffer), length);
    const bool is_for_others = own.open_count > own.onlookers;
    // While others have the port open, only what exceeds size - 2048 unread bytes is dropped, and
    // of that only what this onlooker has seen. Without others he drops all he has seen.
    const std::uint64_t kept = is_for_others ? byte_ring::size - room : 0;
    if (ring.count() > kept) ring.drop_before(std::min(position_, ring.end() - kept));
    restart_receiver_if_empty(own);
    return count;
}

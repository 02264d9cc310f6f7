// What the parts of the serial driver share. Everything in a port that its interrupt routine uses
// is guarded by masked interrupts.
#pragma once

#include "board/uart/uart.h"
#include "platform/chip/chip.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/sync/sync.h"

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>

namespace serial {

inline constexpr std::size_t port_count = 3;

enum reg : std::uint32_t {
    data = 0x00,             // also the divisor's low byte
    interrupt_enable = 0x04, // also its high byte
    identification = 0x08,   // read
    fifo_control = 0x08,     // written
    line_control = 0x0c,
    modem_control = 0x10,
    line_status = 0x14,
    modem_status = 0x18,
    busy_status = 0x7c,
};

enum interrupt_bit : std::uint8_t {
    on_data = 1,
    on_room = 2,
    on_error = 4,
    on_modem = 8,
    by_threshold = 0x80,
};

enum line_status_bit : std::uint8_t {
    data_ready = 0x01,
    any_error = 0x1e,
    holding_empty = 0x20, // with the threshold in use: FIFO full
    all_sent = 0x40,
};

// ---------------------------------------------------------------- the board

// A line beside the data: a bit of one of the port's registers, or a pin.
struct control_line {
    enum class kind { none, bit, pin } what = kind::none;
    std::uint32_t place = 0; // register or pin number
    std::uint8_t mask = 0;
    bool inverted = false;
};

enum line_flag : std::uint32_t {
    seven_bits = 1,
    odd_parity = 1 << 4,
    even_parity = 3 << 4,
    parity_mask = 3 << 4,
    two_stop_bits = 1 << 8,
    hardware_flow = 0x1000,
    software_flow = 0x2000, // kept, not acted on
};

enum capability : std::uint8_t { automatic_flow = 1, transmit_threshold = 2 };

struct board_port {
    std::uint32_t base;
    unsigned vector;
    std::uint32_t clock;
    std::uint32_t baud;
    std::uint32_t line;
    std::uint8_t capabilities;
    std::uint8_t interfaces; // bit n: line interface n

    control_line request_to_send;
    control_line terminal_ready;
    control_line transmitter; // RS-485: drives the pair
    control_line transmit_gate;
    std::array<control_line, 3> select; // of the line interface
    std::array<control_line, 4> inputs; // DSR, carrier, ring, CTS
};
extern const std::array<board_port, port_count> board_ports;

// ---------------------------------------------------------------- a port

class byte_ring {
  public:
    static constexpr std::size_t size = 31744;
    static constexpr std::size_t high_mark = 23808;
    static constexpr std::size_t low_mark = 7936;

    bool allocate();
    std::size_t count() const { return count_; }
    void push(std::uint8_t byte);
    std::uint8_t pop();
    std::size_t take(std::uint8_t *to, std::size_t length);
    std::size_t clear();
    // How many bytes ever came, and how many when the oldest that waits did.
    std::uint64_t end() const { return pushed_; }
    std::uint64_t begin() const { return pushed_ - count_; }
    // From a position between them or before, as far as it is still there; the position moves on.
    std::size_t copy(std::uint64_t &position, std::uint8_t *to, std::size_t length) const;
    void drop_before(std::uint64_t position);
    // Everything it holds or held, oldest first.
    void copy_all(std::uint8_t *to) const;

  private:
    std::unique_ptr<std::uint8_t[]> bytes_;
    std::size_t count_ = 0;
    std::size_t read_ = 0;
    std::size_t write_ = 0;
    std::uint64_t pushed_ = 0;
};

struct repeat_block {
    enum class state { idle, to_queue, queued, waiting } state = state::idle;
    std::array<std::uint8_t, 2048> bytes{};
    std::size_t length = 0;
    std::uint32_t times = 0;
    std::uint32_t interval = 0;
    std::uint32_t countdown = 0;
};

struct port {
    const board_port *board = nullptr;
    std::atomic<int> open_count{0};
    std::atomic<int> onlookers{0}; // among them
    std::uint32_t baud = 0;
    std::uint32_t line = 0;
    std::uint8_t capabilities = 0;

    byte_ring received;
    byte_ring to_send;
    std::unique_ptr<repeat_block> repeat;
    os_interrupt interrupt;
    os_event_flags input_event;

    bool receiver_stopped = false;
    bool sends_line_ends = false;
    std::atomic<bool> read_waits{false};
    std::atomic<bool> abort_read{false};
    std::uint8_t rs485 = UART_TRANSMITTER_AUTO;
    bool turn_off_pending = false; // the transmitter, once its last bit is out
    bool repeat_is_armed = false;
    uart_repeat armed{};

    std::uint8_t get(reg offset) const {
        return static_cast<std::uint8_t>(chip::read32(board->base + offset));
    }
    void put(reg offset, unsigned value) const { chip::write32(board->base + offset, value); }
    bool has(capability what) const { return (capabilities & what) != 0; }
    bool drives_pair() const {
        return board->transmitter.what != control_line::kind::none && (rs485 & 15) == 0;
    }
};
extern std::array<port, port_count> ports;

// Null when the board hasn't got it.
port *find_port(int number);

// ---------------------------------------------------------------- the line (line.cpp)

void program_baud(port &port, std::uint32_t baud);
void program_line(port &port, std::uint32_t flags);
void set_control(const port &port, const control_line &line, bool active);
bool read_control(const port &port, const control_line &line);
bool accepts_more(const port &port);

// The receiver is stopped while its ring is nearly full, so that the other end waits.
void stop_receiver_if_full(port &port);
void restart_receiver_if_empty(port &port);

int control(port &port, std::uint32_t command, void *argument);

// ---------------------------------------------------------------- the interrupt (service.cpp)

void service(os_interrupt *interrupt);
void start_transmitter(port &port);
// Every millisecond: repeated blocks, and the end of RS-485 transmissions.
void tick();

} // namespace serial

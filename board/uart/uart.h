// The serial ports COM1 to COM3 (ports 0 to 2).
//
// Received and sent characters wait in a ring each. Writing never waits; reading does when that was
// asked for. A port keeps its line settings from one opening to the next. Reading, writing and
// opening are for threads.
#pragma once

#include <cstddef>
#include <cstdint>

// What uart_ioctl is told. The numbers are known to scripts.
enum uart_command : std::uint32_t {
    UART_SET_LINE = 0x401C4004,     // uart_line
    UART_SET_RS485 = 0x4004400E,    // byte: uart_direction
    UART_SET_NONBLOCK = 0x4004400F, // word: nonzero, and reads return at once, as after opening
    UART_SET_LINE_END = 0x40014066, // byte: nonzero sends "\n" as "\r\n"
    UART_SET_DTR = 0x40044009,      // word
    UART_SET_DTR_TOO = 0x40044069,  // word
    UART_SET_RTS = 0x4004400A,      // word
    UART_SET_BREAK = 0x4004400B,    // word: nonzero starts a break, 0 ends it
    UART_USE_RS232 = 0x20004012,    // the line interfaces: -1 when the port hasn't got it
    UART_USE_RS485 = 0x4004400C,    // word: 0 goes back to RS-232
    UART_USE_RS422 = 0x40044011,    // word: 0 goes back to RS-232
    UART_FLUSH_INPUT = 0x20004010,  // gives the number of bytes dropped
    UART_DRAIN = 0x20004067,        // waits until all is sent; -1 when others send meanwhile
    UART_ABORT_READ = 0x2000406A,   // lets a waiting read return
    UART_OUTPUT_SIZE = 0x20004002,  // gives the transmit ring's size
    UART_GET_COUNTS = 0x80104065,   // uart_counts
    UART_GET_SENT = 0x80014001,    // a buffer of the ring's size: the last bytes sent, oldest first
    UART_REPEAT_NEXT = 0x8004406D, // uart_repeat
    UART_GET_DSR = 0x80044064,     // word: 1 active
    UART_GET_DSR_TOO = 0x20004005,
    UART_GET_CARRIER = 0x8004406C,
    UART_GET_CARRIER_TOO = 0x20004006,
    UART_GET_RING = 0x80044068,
    UART_GET_RING_TOO = 0x20004007,
    UART_GET_CTS = 0x8004406B,
    UART_GET_CTS_TOO = 0x20004008,
};

struct uart_line {
    std::uint32_t baud;      // 0: the board's
    std::uint32_t data_bits; // 7, else 8
    std::uint32_t stop_bits; // 2, else 1
    char parity[8];          // "even", "odd", else none
    char flow[8];            // "hware", "sware", else none
};

enum uart_direction : std::uint8_t {
    UART_TRANSMITTER_AUTO = 0,
    UART_TRANSMITTER_ON = 1,
    UART_TRANSMITTER_OFF = 2,
    UART_DISCARD_INPUT = 0x20, // to be added: one's own echo
};

struct uart_counts {
    std::uint32_t receive_size;
    std::uint32_t received;
    std::uint32_t transmit_size;
    std::uint32_t to_send;
};

// The next write is sent `times` times, every `interval` milliseconds, until another one replaces
// it or the port is closed. It must have the announced length, 2048 bytes at most.
struct uart_repeat {
    std::uint32_t length;
    std::uint32_t times; // 0xffff: for ever
    std::uint32_t interval;
};

// Programs all ports. Once, early in the start.
void uart_init();

// The operations of the devices "COM1" to "COM3". -1 with the reason in os_error(): OS_ENODEV no
// such port, OS_ENOMEM, OS_EBADF not open.
int uart_open(const char *path, int flags);
int uart_close(int port); // the last one waits until all is sent, or nothing moves any more
int uart_read(int port, void *buffer, std::size_t length);
int uart_write(int port, const void *data, std::size_t length); // less than `length` when it's full
// Also for a port that isn't open.
int uart_ioctl(int port, std::uint32_t command, void *argument);

// Somebody who looks on, as at a console. He sees what still waits and what arrives, and leaves it
// to those who have the port open too. Where nobody has, or nobody reads, he makes room for more.
class uart_onlooker {
  public:
    explicit uart_onlooker(int port); // which he has opened once, until after he has gone
    ~uart_onlooker();
    uart_onlooker(const uart_onlooker &) = delete;
    uart_onlooker &operator=(const uart_onlooker &) = delete;
    std::size_t read(void *buffer, std::size_t length); // never waits

  private:
    int port_;
    std::uint64_t position_;
};

// The line interfaces that the port has: bit 0 RS-232, bit 1 RS-485, bit 2 RS-422.
std::uint32_t uart_interfaces(int port);

// The first and last words of the unit, on COM2, without interrupts. Any context; returns when the
// text is out.
void uart_diagnostic_write(const char *text, std::size_t length);
int uart_diagnostic_read();

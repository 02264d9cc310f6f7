// A serial port's registers: a 16550 with FIFOs of 64 bytes, a programmable transmit threshold and
// automatic flow control, one register every 4 bytes.
//
// What is at the other end of the line takes and gives bytes in its own time; an interrupt that
// this raises is served on its thread.
#pragma once

#include "platform/chip/chip.h"

#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <span>

namespace chip {

class uart : public device {
  public:
    static constexpr std::size_t fifo_size = 64;

    explicit uart(unsigned vector) : vector_(vector) {}

    std::uint32_t read(std::uint32_t offset, unsigned width) override;
    void write(std::uint32_t offset, std::uint32_t value, unsigned width) override;

    // ---- the other end

    // Called when bytes wait to be taken, when room is there again after `give` refused some, and
    // when the unit gets ready or no longer is. It must not wait and not call back.
    void connect(std::function<void()> wake);

    // Takes what was sent, up to the span's size; 0 ends the matter until the next wake-up. The
    // last byte has left when `sent` is called.
    std::size_t take(std::span<std::uint8_t> bytes);
    void sent();

    // The bytes that arrived, fewer when the unit holds the line by its request to send or doesn't
    // get round to them. What nobody listens for is lost.
    std::size_t give(std::span<const std::uint8_t> bytes);

    enum error : std::uint8_t { overrun = 2, parity = 4, framing = 8, break_signal = 16 };
    void give_broken(std::uint8_t byte, error what);

    enum input : std::uint8_t { cts = 0x10, dsr = 0x20, ring = 0x40, carrier = 0x80 };
    void set_inputs(std::uint8_t levels);

    // Its data terminal ready. `was_dropped` tells whether that was off since it was asked for
    // last.
    bool is_unit_ready(bool *was_dropped);

    unsigned bytes_per_second();

  private:
    unsigned identify() const;
    bool has_room_to_send() const;
    std::size_t send_threshold() const;
    void enable_interrupts(std::uint8_t wanted);
    void tell_interrupt();
    bool is_held() const;

    const unsigned vector_;
    std::mutex lock_;
    std::function<void()> wake_;
    std::deque<std::uint8_t> sending_;
    std::deque<std::uint8_t> received_;
    std::uint16_t divisor_ = 1;
    std::uint8_t enabled_ = 0;
    std::uint8_t fifo_control_ = 0;
    std::uint8_t line_control_ = 0;
    std::uint8_t modem_control_ = 0;
    std::uint8_t modem_status_ = 0; // levels above, changes below
    std::uint8_t errors_ = 0;
    bool send_wanted_ = false; // the transmitter's interrupt is due
    bool shifting_ = false;
    bool awake_ = false; // the other end takes until nothing is left
    bool refused_ = false;
    bool told_ = false;
    bool ready_was_dropped_ = false;
};

} // namespace chip

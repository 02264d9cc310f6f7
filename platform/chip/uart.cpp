/*
 * Keeps the state of a serial port between a driver, which reads and writes registers, and a line,
 * which moves bytes on its own thread. Written bytes wait in `sending_` until the line fetches
 * them with `take` and reports `sent`; arriving ones enter `received_` through `give`. Both sides
 * work under `lock_`, and a change that can alter the interrupt's cause ends in `tell_interrupt`,
 * which works the cause out afresh. `wake_` is called with the lock held, so it may only signal
 * the line's thread and never call back.
 */
#include "platform/chip/uart.h"

#include "platform/kernel/kernel.h"

#include <algorithm>
#include <array>
#include <utility>

namespace chip {

namespace {

enum offset : std::uint32_t {
    data = 0x00,             // or the divisor's low byte
    interrupt_enable = 0x04, // or its high byte
    identification = 0x08,   // written: FIFO control
    line_control = 0x0c,
    modem_control = 0x10,
    line_status = 0x14,
    modem_status = 0x18,
};

// While this bit of the line control is set, the first two registers reach the divisor instead of
// the data and the enables.
constexpr std::uint8_t divisor_latch = 0x80;

enum enable : std::uint8_t {
    on_data = 1,
    on_room = 2,
    on_error = 4,
    on_modem = 8,
    by_threshold = 0x80,
};

enum identity : unsigned {
    modem_changed = 0,
    none = 1,
    room_to_send = 2,
    data_ready = 4,
    line_error = 6,
    data_waits = 12,
};

constexpr std::uint8_t terminal_ready = 1;
constexpr std::uint8_t request_to_send = 2;
constexpr std::uint8_t automatic_flow = 0x20;

constexpr unsigned clock_hz = 48'000'000;

} // namespace

// Without the threshold, room means an empty FIFO, so that a driver can send 64 bytes without
// asking again. With it, one free place is enough.
bool uart::has_room_to_send() const {
    const bool threshold = (enabled_ & by_threshold) != 0;
    return threshold ? sending_.size() < fifo_size : sending_.empty();
}

// Bits 4 and 5 of the FIFO control choose the level: 0x20 gives index 2, which is 16 bytes, and
// 0x30 gives 32. The transmit interrupt becomes due when no more than that is left to send.
std::size_t uart::send_threshold() const {
    constexpr std::array<std::size_t, 4> levels = {0, 2, fifo_size / 4, fifo_size / 2};
    return (enabled_ & by_threshold) != 0 ? levels[fifo_control_ >> 4 & 3] : 0;
}

// The order of the tests is the priority: a cause further down shows only when those above it are
// gone or not enabled. From 16 received bytes on the answer is `data_ready`, below that
// `data_waits`.
unsigned uart::identify() const {
    if (errors_ != 0 && (enabled_ & on_error) != 0) return line_error;
    if (!received_.empty() && (enabled_ & on_data) != 0)
        return received_.size() >= fifo_size / 4 ? data_ready : data_waits;
    if (send_wanted_ && (enabled_ & on_room) != 0) return room_to_send;
    if ((modem_status_ & 15) != 0 && (enabled_ & on_modem) != 0) return modem_changed;
    return none;
}

// The driver serves until nothing is left, so that only the first cause has to be told.
void uart::tell_interrupt() {
    const bool due = identify() != none;
    if (due && !told_) kernel::interrupt_raise(vector_);
    if (!due && told_) kernel::interrupt_withdraw(vector_);
    told_ = due;
}

// Switching the transmit interrupt on makes it due at once if little enough is queued; otherwise a
// driver that waits for it before its first byte would wait for ever. `enabled_` has to be set
// first, because `send_threshold` looks at it.
void uart::enable_interrupts(std::uint8_t wanted) {
    const bool was_on = (enabled_ & on_room) != 0;
    enabled_ = wanted;
    if (!was_on && (wanted & on_room) != 0) send_wanted_ = sending_.size() <= send_threshold();
}

std::uint32_t uart::read(std::uint32_t offset, unsigned) {
    std::lock_guard hold(lock_);
    const bool latch = (line_control_ & divisor_latch) != 0;
    std::uint32_t value = 0;
    switch (offset) {
    case data:
        if (latch) return divisor_ & 0xff;
        if (received_.empty()) break;
        value = received_.front();
        received_.pop_front();
        // A place is free again, so the line is told to offer what `give` refused. Clearing the
        // flag makes it one wake-up for each refusal, not one for each byte read.
        if (std::exchange(refused_, false) && wake_) wake_();
        break;
    case interrupt_enable: return latch ? divisor_ >> 8 : enabled_;
    case identification:
        value = identify();
        // Being told counts as the acknowledgement, but only when this is the cause that was
        // reported. Behind an error or received data it stays due for a later read.
        if (value == room_to_send) send_wanted_ = false;
        break;
    case line_control: return line_control_;
    case modem_control: return modem_control_;
    case line_status:
        // Reading clears the errors. The values of `error` are this register's bits, so they go
        // out as they are.
        value = std::exchange(errors_, 0);
        if (!received_.empty()) value |= 1;
        // With the threshold in use the bit tells that the FIFO is full.
        if (has_room_to_send() != ((enabled_ & by_threshold) != 0)) value |= 0x20;
        // Set only when the last byte has left the line too: `take` empties the FIFO before the
        // bytes are out, and `sent` reports the end.
        if (sending_.empty() && !shifting_) value |= 0x40;
        break;
    case modem_status:
        value = modem_status_;
        // Reading clears the four change bits and with them the modem's cause; the levels above
        // stay.
        modem_status_ &= 0xf0;
        break;
    default: return 0; // never busy
    }
    tell_interrupt();
    return value;
}

void uart::write(std::uint32_t offset, std::uint32_t value, unsigned) {
    std::lock_guard hold(lock_);
    const bool latch = (line_control_ & divisor_latch) != 0;
    const auto byte = static_cast<std::uint8_t>(value);
    switch (offset) {
    case data:
        if (latch) {
            divisor_ = static_cast<std::uint16_t>((divisor_ & 0xff00) | byte);
            return;
        }
        send_wanted_ = !wake_; // a line that ends nowhere takes everything at once
        if (!wake_) break;
        if (sending_.size() < fifo_size) sending_.push_back(byte);
        // Only the first byte wakes the line, which then takes until it gets 0. `take` clears
        // `awake_` under the same lock, so a byte written after that wakes it again and isn't left
        // lying.
        if (!std::exchange(awake_, true)) wake_();
        break;
    case interrupt_enable:
        if (latch) {
            divisor_ = static_cast<std::uint16_t>((divisor_ & 0xff) | byte << 8);
            return;
        }
        enable_interrupts(byte);
        break;
    case identification:
        fifo_control_ = byte;
        if ((byte & 2) != 0) received_.clear();
        if ((byte & 4) != 0) sending_.clear();
        break;
    case line_control: line_control_ = byte; break;
    case modem_control: {
        const bool ready_changed = ((modem_control_ ^ byte) & terminal_ready) != 0;
        modem_control_ = byte;
        // Remembered apart from the level, so that a drop between two calls of `is_unit_ready` is
        // noticed even if the signal is back by then.
        if ((byte & terminal_ready) == 0) ready_was_dropped_ = true;
        // `is_held` must see the new value, hence the assignment before. While the line is still
        // held, `refused_` isn't touched, and the wake-up comes with the write that lets go.
        const bool has_room = !is_held() && std::exchange(refused_, false);
        if ((ready_changed || has_room) && wake_) wake_();
        break;
    }
    default: return;
    }
    tell_interrupt();
}

void uart::connect(std::function<void()> wake) {
    std::lock_guard hold(lock_);
    wake_ = std::move(wake);
}

std::size_t uart::take(std::span<std::uint8_t> bytes) {
    // Declared before the lock and so destroyed after it: an interrupt raised below is served on
    // this thread once the lock is free. Its handler reads registers and would otherwise wait for
    // a lock that its own thread holds.
    kernel::interrupt_hold until_unlocked;
    std::lock_guard hold(lock_);
    const std::size_t count = std::min(bytes.size(), sending_.size());
    awake_ = count > 0;
    if (count == 0) return 0;
    const auto end = sending_.begin() + static_cast<std::ptrdiff_t>(count);
    std::copy(sending_.begin(), end, bytes.begin());
    sending_.erase(sending_.begin(), end);
    shifting_ = true;
    // With a level of 16 and 64 bytes queued, taking 40 leaves 24 and nothing is due; taking 10
    // more leaves 14 and the interrupt is.
    if (sending_.size() <= send_threshold()) send_wanted_ = true;
    tell_interrupt();
    return count;
}

void uart::sent() {
    std::lock_guard hold(lock_);
    shifting_ = false;
}

bool uart::is_held() const {
    return (modem_control_ & request_to_send) == 0;
}

std::size_t uart::give(std::span<const std::uint8_t> bytes) {
    kernel::interrupt_hold until_unlocked;
    std::lock_guard hold(lock_);
    const bool somebody_listens =
        (enabled_ & on_data) != 0 || (modem_control_ & automatic_flow) != 0;
    // Claims to have taken everything, so that the caller drops the bytes instead of offering them
    // again.
    if (!somebody_listens) return bytes.size();
    const std::size_t room = is_held() ? 0 : fifo_size - received_.size();
    const std::size_t count = std::min(bytes.size(), room);
    received_.insert(received_.end(), bytes.begin(),
                     bytes.begin() + static_cast<std::ptrdiff_t>(count));
    // With 60 bytes in the FIFO and 10 arriving, 4 are taken and 4 is returned. The flag makes the
    // next read of data, or the release of the line, wake the caller for the other 6.
    refused_ = count < bytes.size();
    tell_interrupt();
    return count;
}

void uart::give_broken(std::uint8_t byte, error what) {
    kernel::interrupt_hold until_unlocked;
    std::lock_guard hold(lock_);
    // At the front, so that the next read of data gives the byte that the error bits belong to.
    received_.push_front(byte);
    errors_ |= what;
    tell_interrupt();
}

void uart::set_inputs(std::uint8_t levels) {
    kernel::interrupt_hold until_unlocked;
    std::lock_guard hold(lock_);
    const std::uint8_t changed = (modem_status_ ^ levels) & 0xf0;
    // From 0x10 to levels 0x30, 0x20 has changed and the result is 0x32. Earlier change bits are
    // kept until the driver reads them, even if a level has gone back.
    modem_status_ = static_cast<std::uint8_t>(levels | (modem_status_ & 15) | changed >> 4);
    tell_interrupt();
}

bool uart::is_unit_ready(bool *was_dropped) {
    std::lock_guard hold(lock_);
    *was_dropped = std::exchange(ready_was_dropped_, false);
    return (modem_control_ & terminal_ready) != 0;
}

unsigned uart::bytes_per_second() {
    std::lock_guard hold(lock_);
    // A divisor of 26 makes 115384 bits a second, and at ten bits a byte 11538 bytes. A divisor of
    // 0 counts as 1, which avoids dividing by zero.
    return clock_hz / 16 / std::max<unsigned>(divisor_, 1) / 10;
}

} // namespace chip

/*
 * Plays the controller's queues and interrupt bits against the chips on a bus. Writes to the data
 * register queue commands, and a nonzero interrupt mask makes `move_bytes` pass them to the bus
 * through `execute`. Bytes that chips give wait in `received_` until the driver reads them. Each
 * register access runs under the lock and ends in `tell_interrupt`, which brings the vector in
 * line with what is due.
 */
#include "platform/chip/i2c.h"

#include "platform/kernel/kernel.h"

namespace chip {

namespace {

enum offset : std::uint32_t {
    target = 0x04,
    data_command = 0x10,
    interrupt_status = 0x2c,
    interrupt_enable = 0x30,
    receive_threshold = 0x38,
    transmit_threshold = 0x3c,
    clear_all = 0x40,
    clear_abort = 0x54,
    clear_stop = 0x60,
    enable = 0x6c,
    status = 0x70,
    parameters = 0xf4,
};

enum interrupt : std::uint32_t {
    receive_full = 1 << 2,
    transmit_empty = 1 << 4,
    aborted = 1 << 6,
    stopped = 1 << 9,
};

constexpr std::uint32_t read_command = 0x100;

} // namespace

bool i2c_bus::start(std::uint8_t address_and_direction) {
    i2c_chip *const found = chips_[address_and_direction >> 1];
    // Another chip is stopped before the new one starts. The same chip just gets a second `start`,
    // which is how a transfer changes direction.
    if (addressed_ != nullptr && addressed_ != found) addressed_->stop();
    addressed_ = found;
    if (found != nullptr) found->start((address_and_direction & 1) != 0);
    return found != nullptr;
}

void i2c_bus::stop() {
    if (addressed_ != nullptr) addressed_->stop();
    addressed_ = nullptr;
}

// Fill levels are compared afresh at each call, while abort and stop stay in `events_`. With both
// thresholds 0, one received byte is enough for the first, and the second needs an empty queue.
std::uint32_t i2c_controller::interrupts() const {
    std::uint32_t due = events_;
    if (received_.size() > registers_[receive_threshold / 4]) due |= receive_full;
    if (commands_.size() <= registers_[transmit_threshold / 4]) due |= transmit_empty;
    return due & registers_[interrupt_enable / 4];
}

void i2c_controller::tell_interrupt(bool even_if_told) {
    const bool due = interrupts() != 0;
    // Raised once when something becomes due, and again if the driver writes a nonzero mask while
    // it still is.
    if (due && (!told_ || even_if_told)) kernel::interrupt_raise(vector_);
    if (!due) kernel::interrupt_withdraw(vector_);
    told_ = due;
}

void i2c_controller::abort() {
    commands_.clear();
    events_ |= aborted;
}

bool i2c_controller::execute(std::uint32_t command) {
    const bool read = (command & read_command) != 0;
    if (!started_ || read != reading_) {
        started_ = true;
        reading_ = read;
        // Target 0x68 becomes 0xd0 for writing and 0xd1 for reading.
        const std::uint32_t address = registers_[target / 4] << 1 | (read ? 1 : 0);
        if (!bus_.start(static_cast<std::uint8_t>(address))) return false;
    }
    if (!read) return bus_.write(static_cast<std::uint8_t>(command));
    const std::uint8_t byte = bus_.read();
    // A byte beyond the queue's depth is lost, though the chip has given it.
    if (received_.size() < fifo_depth_) received_.push_back(byte);
    return true;
}

// At least one byte passes, so that a driver that refills early still gets on.
void i2c_controller::move_bytes() {
    if (jammed) return;
    while (!commands_.empty()) {
        const std::uint32_t command = commands_.front();
        commands_.pop_front();
        if (!execute(command)) abort();
        // With three reads queued, receive threshold 0 and just that interrupt enabled, one byte
        // moves; the other two commands wait for the next nonzero mask.
        if (interrupts() != 0) break;
    }
    // An empty queue ends the transfer, there being no stop command. An abort empties it too, so
    // that sets both events.
    if (commands_.empty() && started_) {
        bus_.stop();
        started_ = false;
        events_ |= stopped;
    }
}

std::uint32_t i2c_controller::read(std::uint32_t offset, unsigned) {
    std::lock_guard hold(lock_);
    std::uint32_t value = registers_[offset / 4];
    switch (offset) {
    case data_command:
        value = 0;
        if (!received_.empty()) {
            value = received_.front();
            received_.pop_front();
        }
        break;
    case interrupt_status: value = interrupts(); break;
    // The clearing registers act by being read.
    case clear_all: events_ = 0; break;
    case clear_abort: events_ &= ~aborted; break;
    case clear_stop: events_ &= ~stopped; break;
    case status:
        value = (commands_.size() < fifo_depth_ ? 2U : 0U) | (received_.empty() ? 0U : 8U);
        break;
    // A depth of 32 reads as 0x1f1f00, 31 in each of the two fields.
    case parameters: value = (fifo_depth_ - 1) << 8 | (fifo_depth_ - 1) << 16; break;
    default: break;
    }
    tell_interrupt(false);
    return value;
}

void i2c_controller::write(std::uint32_t offset, std::uint32_t value, unsigned) {
    std::lock_guard hold(lock_);
    registers_[offset / 4] = value;
    const bool starts_to_wait = offset == interrupt_enable && value != 0;
    if (offset == data_command) {
        // After an abort the queue takes nothing until the driver has cleared it.
        if ((events_ & aborted) == 0 && commands_.size() < fifo_depth_) commands_.push_back(value);
    } else if (offset == enable && value == 0) {
        commands_.clear();
        received_.clear();
        events_ = 0;
        // The chip still gets its `stop`, or it would take the next transfer for a continuation.
        if (started_) bus_.stop();
        started_ = false;
    } else if (starts_to_wait) {
        move_bytes();
    }
    tell_interrupt(starts_to_wait);
}

} // namespace chip

/*
 * Turns register writes and the board's `drive` calls into pin levels, and changes of level into
 * interrupts and calls to listeners. Both ways end in `settle`, which works out a bank's levels
 * from its latch, its directions and the driven lines, and tells about the pins that differ. One
 * recursive lock is held throughout, also while listeners and watchers run, so these may come back
 * into the block on the same thread.
 */
#include "platform/chip/gpio.h"

#include "platform/kernel/kernel.h"

#include <bit>

namespace chip {

namespace {

constexpr std::uint32_t bank_size = 0x20;
constexpr std::uint32_t sources_begin = 0x80;
constexpr std::uint32_t low_levels_begin = 0xe0;

enum bank_register : std::uint32_t { level_word = 0, set_bits = 4, clear_bits = 8, direction = 12 };

} // namespace

// A level pin interrupts while low, whatever its edge bits say. Otherwise a source byte of 0x05
// means source 5 on rising edges, 0x45 on both, 0xc5 on falling ones and 0x85 on neither.
bool gpio_block::interrupts(unsigned pin, bool high) const {
    const std::uint8_t source = sources_[pin];
    if (is_level(pin)) return (source & source_bits) != 0 && !high;
    return (source & source_bits) != 0 &&
           (high ? (source & without_rising) == 0 : (source & with_falling) != 0);
}

// A listener may change the levels again; that change is told before this one goes on.
void gpio_block::settle(unsigned bank_number) {
    bank &pins_here = banks_[bank_number];
    const std::uint32_t now =
        (pins_here.latch & pins_here.outputs) | (pins_here.driven & ~pins_here.outputs);
    std::uint32_t changed = now ^ pins_here.levels;
    // Stored before anybody is told: a listener that drives a pin gets here again, and must
    // compare with the new levels or the same change would be told twice.
    pins_here.levels = now;
    // Each round clears the lowest bit that is set, so pins are told in rising order.
    for (; changed != 0; changed &= changed - 1) {
        const unsigned bit = static_cast<unsigned>(std::countr_zero(changed));
        const unsigned pin = bank_number * 32 + bit;
        const bool high = (now >> bit & 1) != 0;
        if (interrupts(pin, high)) kernel::interrupt_raise(sources_[pin] & source_bits);
        // A level pin that goes high has lost its cause, so its request is taken back; one raised
        // by an edge stays.
        if (high && is_level(pin)) kernel::interrupt_withdraw(sources_[pin] & source_bits);
        if (listeners_[pin]) listeners_[pin](high);
    }
}

std::uint32_t gpio_block::read(std::uint32_t offset, unsigned) {
    std::lock_guard hold(lock_);
    // The ranges are tested from the top down, so each needs just its lower bound.
    if (offset >= low_levels_begin) {
        const std::uint32_t number = (offset - low_levels_begin) / 4;
        return number < low_levels_.size() ? low_levels_[number] : 0;
    }
    if (offset >= sources_begin) {
        const std::uint32_t pin = offset - sources_begin;
        return pin < pins ? sources_[pin] : 0;
    }
    const std::uint32_t number = offset / bank_size;
    if (number >= banks_.size()) return 0;
    // Offset 0x2c is the direction of bank 1; the set and clear words read as the levels, like +0.
    return offset % bank_size == direction ? banks_[number].outputs : banks_[number].levels;
}

void gpio_block::write(std::uint32_t offset, std::uint32_t value, unsigned) {
    // Built before the lock and so destroyed after it: the hold on interrupts outlasts the lock.
    kernel::interrupt_hold until_written;
    std::lock_guard hold(lock_);
    if (offset >= low_levels_begin) {
        const std::uint32_t number = (offset - low_levels_begin) / 4;
        if (number >= low_levels_.size()) return;
        low_levels_[number] = value;
        // Picks the marked pins that are low at this moment. No level changes here, so `settle`
        // would not raise anything for them.
        for (std::uint32_t low = value & ~banks_[number].levels; low != 0; low &= low - 1) {
            const auto pin = number * 32 + static_cast<unsigned>(std::countr_zero(low));
            if (interrupts(pin, false)) kernel::interrupt_raise(sources_[pin] & source_bits);
        }
        return;
    }
    if (offset >= sources_begin) {
        const std::uint32_t pin = offset - sources_begin;
        if (pin >= pins) return;
        sources_[pin] = static_cast<std::uint8_t>(value);
        if (watchers_[pin]) watchers_[pin](interrupts(pin, true) || interrupts(pin, false));
        return;
    }
    const std::uint32_t number = offset / bank_size;
    if (number >= banks_.size()) return;
    bank &changed = banks_[number];
    switch (offset % bank_size) {
    case level_word: changed.latch = value; break;
    case set_bits: changed.latch |= value; break;
    case clear_bits: changed.latch &= ~value; break;
    case direction: changed.outputs = value; break;
    default: return;
    }
    settle(number);
}

void gpio_block::drive(unsigned pin, bool level) {
    kernel::interrupt_hold until_told;
    std::lock_guard hold(lock_);
    const std::uint32_t bit = 1U << pin % 32;
    std::uint32_t &driven = banks_[pin / 32].driven;
    // Kept even while the pin is an output; it shows once the direction turns to input.
    driven = level ? driven | bit : driven & ~bit;
    settle(pin / 32);
}

bool gpio_block::level(unsigned pin) {
    std::lock_guard hold(lock_);
    return (banks_[pin / 32].levels >> pin % 32 & 1) != 0;
}

// Replaces an earlier listener and doesn't tell the present level; a caller that needs it asks
// `level`.
void gpio_block::listen(unsigned pin, std::function<void(bool)> listener) {
    std::lock_guard hold(lock_);
    listeners_[pin] = std::move(listener);
}

void gpio_block::watch(unsigned pin, std::function<void(bool)> watcher) {
    std::lock_guard hold(lock_);
    watchers_[pin] = std::move(watcher);
}

} // namespace chip

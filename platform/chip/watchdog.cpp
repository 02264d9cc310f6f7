/*
 * Resets the unit from a thread of its own when no register write has refilled the time left.
 * Writes and the thread share their state under `lock_`; the first switching on creates the
 * thread, and each one posts `turned_on_` to end its wait.
 */
#include "platform/chip/watchdog.h"

#include <algorithm>
#include <utility>

namespace chip {

namespace {

enum offset : std::uint32_t { key = 0, control = 4, reload = 8, bitten = 12 };

constexpr std::uint32_t right_key = 0xaacc;
constexpr std::uint32_t on = 2;
constexpr std::uint32_t counts_per_ms = 48;
constexpr std::int64_t longest_step_ms = 1000;

} // namespace

std::uint32_t watchdog::read(std::uint32_t offset, unsigned) {
    std::lock_guard hold(lock_);
    switch (offset) {
    case control: return control_;
    case reload: return reload_;
    case bitten: return wires_.has_bitten() ? 1 : 0;
    default: return 0;
    }
}

void watchdog::write(std::uint32_t offset, std::uint32_t value, unsigned) {
    std::unique_lock hold(lock_);
    if (offset == key) {
        is_open_ = value == right_key;
        return;
    }
    // The exchange shuts the registers again, whichever one this write goes to.
    if (!std::exchange(is_open_, false)) return;
    if (offset == bitten) wires_.note_bite(value != 0);
    if (offset == reload) reload_ = value;
    // Any write that the key let through refills the time, not only one to the reload: 192000
    // counts make 4000 ms.
    left_ms_ = reload_ / counts_per_ms;
    if (offset != control) return;
    const bool was_on = (control_ & on) != 0;
    control_ = value;
    if (was_on || (value & on) == 0) return;
    const bool needs_thread = !std::exchange(is_counting_, true);
    hold.unlock();
    if (needs_thread)
        kernel::thread_create(
            "watchdog", [](void *self) { static_cast<watchdog *>(self)->count_down(); }, this, 0,
            31);
    turned_on_.post();
}

// It takes none of the unit's locks: it must bite also when all of them are stuck.
void watchdog::count_down() {
    for (;;) {
        std::int64_t step = 0;
        {
            std::lock_guard hold(lock_);
            // A reload of 0 still waits 1 ms. While the watchdog is off, the step stays 0 and the
            // thread sleeps until it is turned on.
            if ((control_ & on) != 0) step = std::clamp<std::int64_t>(left_ms_, 1, longest_step_ms);
        }
        if (turned_on_.wait(step > 0 ? step : kernel::forever) || step == 0) continue;
        std::unique_lock hold(lock_);
        left_ms_ -= step;
        // Looked at again after the wait, since the driver may have fed it or switched it off
        // meanwhile.
        if ((control_ & on) == 0 || left_ms_ > 0) continue;
        control_ = 0;
        if (reload_ != 0) wires_.note_bite(true);
        hold.unlock();
        wires_.reset();
    }
}

} // namespace chip

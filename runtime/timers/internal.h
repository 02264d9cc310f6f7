// What the parts of the timer module share. All of it changes with interrupts masked.
#pragma once

#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <vector>

namespace timers {

extern std::atomic<bool> initialised;

// What the clock interrupt does every millisecond, in this order.
void call_tick_hooks();
void watch_wall_clock();
void run_due_timers();

void start_second_thread();

// Functions to be called regularly. One caller walks the table, while anybody, the functions
// themselves included, adds and removes entries.
template <typename Entry> class callback_table {
  public:
    int add(const Entry &entry) {
        if (!initialised) return 2;
        kernel::interrupt_mask masked;
        if (entries_.size() == most) return 1;
        entries_.push_back(entry);
        return 0;
    }

    template <typename Matches> int remove(Matches matches) {
        kernel::interrupt_mask masked;
        const auto found = std::find_if(entries_.begin(), entries_.end(), matches);
        if (found == entries_.end()) return 1;
        if (found - entries_.begin() < next_) --next_;
        entries_.erase(found);
        return 0;
    }

    template <typename Call> void walk(Call call) {
        while (const std::optional<Entry> entry = take_next()) call(*entry);
    }

    bool empty() const { return entries_.empty(); }

  private:
    static constexpr std::size_t most = 30;

    std::optional<Entry> take_next() {
        kernel::interrupt_mask masked;
        if (next_ == std::ssize(entries_)) {
            next_ = 0;
            return std::nullopt;
        }
        return entries_[static_cast<std::size_t>(next_++)];
    }

    std::vector<Entry> entries_ = [] {
        std::vector<Entry> room;
        room.reserve(most);
        return room;
    }();
    std::ptrdiff_t next_ = 0;
};

} // namespace timers

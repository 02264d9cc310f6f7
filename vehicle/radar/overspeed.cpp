// Who drives too fast, from the first message that says so until he has been slow for a while.
#include "vehicle/radar/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <algorithm>

namespace radar {

// A limit of 0 counts as slow, so taking the limit away also lets a running overspeed end.
std::optional<overspeed> speed_watch::take(int speed, int limit, std::uint64_t now_ms) {
    constexpr std::uint64_t slow_ms = 9000;
    if (limit > 0 && speed > limit) {
        if (!is_active_) {
            is_active_ = true;
            // The limit is kept as it was at the beginning, whatever is set later.
            now_ = {timer_wall_seconds(), 0, 0, limit};
            began_ms_ = now_ms;
            log_printf(LOG_DEBUG, "RADAR: speed alarm active @ %d\n", speed);
        }
        if (speed > now_.top && now_.top != 0)
            log_printf(LOG_DEBUG, "RADAR: top speed increased to %d\n", speed);
        now_.top = std::max(now_.top, speed);
        cleared_ms_ = 0;
        return std::nullopt;
    }
    if (!is_active_) return std::nullopt;
    if (cleared_ms_ == 0) {
        cleared_ms_ = now_ms;
        log_printf(LOG_DEBUG, "RADAR: speed alarm clear @ %d\n", speed);
    }
    // Exactly 9000 ms isn't enough: slow since 13 s, it goes on at 22 s and ends at 22.1 s.
    return now_ms - cleared_ms_ > slow_ms ? end(now_ms) : std::nullopt;
}

// The slow seconds at the end count too: from 1 s to 22.1 s makes 21.
std::optional<overspeed> speed_watch::end(std::uint64_t now_ms) {
    if (!is_active_) return std::nullopt;
    is_active_ = false;
    cleared_ms_ = 0;
    now_.seconds = static_cast<std::uint32_t>((now_ms - began_ms_) / 1000);
    return now_;
}

} // namespace radar

// The unit's clock follows GPS time. What counts is how far that is ahead of the kernel's clock,
// which nobody sets: a difference can't be used twice.
#include "vehicle/gps/internal.h"

#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "sysvars/clock/clock.h"

#include <cmath>
#include <cstdlib>
#include <mutex>

namespace gps {

namespace {

// A checksum misses some damaged sentences: a time counts once two of them agree.
struct {
    std::mutex lock;
    std::optional<std::int64_t> said, agreed; // ms that GPS time is ahead of the kernel's clock
} gps_clock;

constexpr std::int64_t same_ms = 1500;

std::optional<std::int64_t> gps_now() {
    const std::lock_guard hold(gps_clock.lock);
    if (!gps_clock.agreed) return std::nullopt;
    return *gps_clock.agreed + kernel::now_ms();
}

// Seconds that the unit's clock is behind. Both clocks count whole ones, so that one more or less
// means nothing.
std::int32_t difference() {
    const std::optional<std::int64_t> now = gps_now();
    std::uint32_t seconds = 0;
    std::uint32_t ms = 0;
    time_ms(&seconds, &ms);
    if (!now || seconds == 0) return 0;
    const std::int64_t behind = *now - std::int64_t{seconds} * 1000 - ms % 1000;
    if (std::abs(behind) <= 1000) return 0;
    return static_cast<std::int32_t>(std::lround(static_cast<double>(behind) / 1000));
}

bool set_clock(const char *reason) {
    const std::int32_t behind = difference();
    const std::optional<std::int64_t> now = gps_now();
    if (behind == 0 || !now) return false;
    log_printf(LOG_DEBUG, "POWERMAN: sync time to GPS (diff=%d), reason=%s\n", behind, reason);
    clock_set(static_cast<std::uint32_t>((*now + 500) / 1000), true);
    tell(CLOCK_DIFF, 0);
    return true;
}

bool is_over_at_start() {
    return timer_get_ticks64() / 1000 >= settings.sync_on_startup_tout;
}

} // namespace

void hear_time(std::optional<std::int64_t> utc_ms) {
    bool agree = false;
    {
        const std::lock_guard hold(gps_clock.lock);
        const auto before = gps_clock.said;
        gps_clock.said.reset();
        if (utc_ms) gps_clock.said = *utc_ms - kernel::now_ms();
        agree = utc_ms && before && std::abs(*gps_clock.said - *before) <= same_ms;
        gps_clock.agreed = agree ? gps_clock.said : std::nullopt;
    }
    const std::int32_t behind = difference();
    if (agree && behind == 0) clock_note_source(); // else nobody has set the clock by it
    tell(CLOCK_DIFF, behind);
}

bool gps_time_sync(sync_reason reason) {
    if (present_warning() != NAV_OK || difference() == 0) return false;
    switch (reason) {
    case sync_reason::start_up:
        if (!is_over_at_start()) return set_clock("GPS (Startup)");
        log_printf(LOG_DEBUG, "GPS_DRV: GPS sync on startup timed out, nothing to do\n");
        return true;
    case sync_reason::periodic:
        return (difference() > 0 || settings.syncback != 0) && set_clock("GPS (Frequency)");
    case sync_reason::shutdown:
        return settings.sync_on_shutdown != 0 && set_clock("GPS (Shutdown)");
    }
    return false;
}

void keep_clock() {
    static bool is_started = false;
    static std::uint32_t seconds_left = 0;
    if (!is_started && settings.sync_on_startup != 0) {
        is_started = gps_time_sync(sync_reason::start_up);
        return;
    }
    const std::uint32_t frequency = settings.update_frequency;
    if (frequency == 0) return;
    if (seconds_left > 1 && seconds_left <= frequency) {
        --seconds_left;
        return;
    }
    const bool is_due = seconds_left == 1;
    if (is_due && (present_warning() != NAV_OK || !gps_now())) return; // until there is a fix
    seconds_left = frequency;
    if (is_due) gps_time_sync(sync_reason::periodic);
}

} // namespace gps

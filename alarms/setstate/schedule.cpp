// The week's timers.
#include "alarms/setstate/internal.h"

namespace set_state {

namespace {

constexpr std::int64_t day = 86400;
constexpr std::int64_t week = 7 * day;
// 1 January 1970 was a Thursday, so the first Sunday began three days later.
constexpr std::int64_t first_sunday = 3 * day; // of 1970

// From `begin` on, and no more at `end`, which may lie beyond midnight.
bool is_within(std::int64_t now, std::int64_t begin, std::int64_t end) {
    return begin <= end ? now >= begin && now < end : now >= begin || now < end;
}

} // namespace

system_set_state scheduled_state(std::int64_t local) {
    const std::int64_t of_week = (local - first_sunday % week + week) % week;
    if ((settings.schedule_mode & schedule_with_holidays) != 0) {
        // A holiday decides alone: without an override it leaves the system unset, even within the
        // override window or the day's hours.
        if (const auto profile = todays_holiday(local))
            return holiday_has_override(*profile) ? OVERRIDE_STATE : UNSET_STATE;
        const std::uint32_t begin = settings.override_set;
        const std::uint32_t end = settings.override_unset;
        if (begin != end && is_within(of_week, begin, end)) return OVERRIDE_STATE;
    }
    const auto weekday = static_cast<std::size_t>(of_week / day);
    const std::uint32_t begin = settings.set.at(weekday);
    const std::uint32_t end = settings.unset.at(weekday);
    // Equal times switch nothing that day: both 0 leave it unset, 3600 and 3600 keep it set all
    // day.
    if (begin == end) return begin == 0 ? UNSET_STATE : SET_STATE;
    // Both times are this weekday's: with 64800 and 28800, 07:00 counts as set by today's pair,
    // not by yesterday's.
    return is_within(of_week % day, begin, end) ? SET_STATE : UNSET_STATE;
}

} // namespace set_state

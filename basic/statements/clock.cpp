// The unit's clock. Times are seconds since 1970, UTC; "local" adds the zone's offset.
#include "basic/statements/statements.h"

#include "basic/errors/errors.h"
#include "basic/processes/interpreter.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/clock/clock.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <chrono>

namespace {

constexpr std::int64_t day = 86'400;

std::int64_t now() {
    return timer_wall_seconds();
}
std::int64_t local_now() {
    return now() + sys_utc_offset_secs();
}

std::chrono::year_month_day date_of(std::int64_t seconds) {
    return std::chrono::floor<std::chrono::days>(
        std::chrono::sys_seconds(std::chrono::seconds(seconds)));
}
std::int64_t time_of_day(std::int64_t seconds) {
    return ((seconds % day) + day) % day;
}

std::string date_text(std::int64_t seconds) {
    const auto date = date_of(seconds);
    return str_printf("%02u-%02u-%04d", static_cast<unsigned>(date.day()),
                      static_cast<unsigned>(date.month()), static_cast<int>(date.year()));
}
std::string time_text(std::int64_t seconds) {
    const auto left = static_cast<int>(time_of_day(seconds));
    return str_printf("%02d:%02d:%02d", left / 3600, left / 60 % 60, left % 60);
}

// The argument, or the present time without one.
std::int64_t given_time(bas_arguments arguments, const char *name) {
    fnc_check_count(arguments, 0, 1, name);
    return arguments.empty() ? now() : bas_integer(arguments[0]);
}

// The clock counts 32 bits of seconds.
void set_clock(std::int64_t seconds) {
    if (seconds < 0 || seconds > UINT32_MAX) bas_error(BAS_OUT_OF_RANGE);
    const bas_pause pause;
    clock_set(static_cast<std::uint32_t>(seconds));
}

} // namespace

bas_flow bas_setzone(bas_statement_run &run) {
    const int offset = bas_integer_argument(run);
    std::string name;
    if (bas_comma(run))
        name = bas_text_argument(run, "in bas_alarmpic(): expected string for filename");
    // An offset of a day and more leaves the present one.
    const bool is_offset = offset > -day && offset < day;
    const bas_pause pause;
    sys_set_zone(is_offset ? offset : sys_utc_offset_secs(), name.substr(0, 30).c_str());
    return bas_flow::next;
}

bas_flow bas_dset(bas_statement_run &run) {
    const int day_of_month = bas_integer_argument(run);
    bas_comma_or_fail(run);
    const int month = bas_integer_argument(run);
    bas_comma_or_fail(run);
    const int year = bas_integer_argument(run) % 100;
    const std::chrono::year_month_day date{std::chrono::year(2000 + year),
                                           std::chrono::month(static_cast<unsigned>(month)),
                                           std::chrono::day(static_cast<unsigned>(day_of_month))};
    if (month < 1 || day_of_month < 1 || year < 0 || !date.ok()) bas_error(BAS_OUT_OF_RANGE);
    const auto days = std::chrono::sys_days(date).time_since_epoch().count();
    set_clock(std::int64_t{days} * day + time_of_day(now()));
    return bas_flow::next;
}

// Seconds since 1970, or hours and minutes of today.
bas_flow bas_tset(bas_statement_run &run) {
    const int first = bas_integer_argument(run);
    if (!bas_comma(run)) {
        set_clock(first);
        return bas_flow::next;
    }
    const int minutes = bas_integer_argument(run);
    if (first < 0 || first > 23 || minutes < 0 || minutes > 59) bas_error(BAS_OUT_OF_RANGE);
    set_clock(now() / day * day + first * 3600 + minutes * 60);
    return bas_flow::next;
}

bas_value fnc_tdiff(bas_arguments) {
    return bas_value::of_integer(sys_utc_offset_secs());
}

bas_value fnc_julian(bas_arguments arguments) {
    fnc_check_count(arguments, 0, 1, "JULIAN");
    const auto whole = [](std::int64_t seconds) {
        return bas_value::of_integer(static_cast<std::int32_t>(seconds));
    };
    switch (arguments.empty() ? 0 : bas_integer(arguments[0])) {
    case 1: return whole(now() / 60);
    case 2: return whole(now() / 3600);
    case 3: return whole(now() / day);
    case 4: return whole(local_now());
    case 5: return whole(local_now() / 60);
    case 6: return whole(local_now() / 3600);
    case 7: return whole(local_now() / day);
    default: return whole(now());
    }
}

// Saturday is 1.
bas_value fnc_day(bas_arguments) {
    const std::chrono::weekday today{std::chrono::sys_days(date_of(local_now()))};
    return bas_value::of_integer(static_cast<int>((today.c_encoding() + 1) % 7 + 1));
}

bas_value fnc_date(bas_arguments) {
    return bas_value::of_text(date_text(local_now()));
}
bas_value fnc_time(bas_arguments) {
    return bas_value::of_text(time_text(local_now()));
}
bas_value fnc_gmtstr(bas_arguments arguments) {
    const std::int64_t time = given_time(arguments, "GMTSTR$") + sys_utc_offset_secs();
    return bas_value::of_text(time_text(time) + " on " + date_text(time));
}
bas_value fnc_timestr(bas_arguments arguments) {
    const std::int64_t time = given_time(arguments, "TIMESTR$");
    return bas_value::of_text(time_text(time) + " on " + date_text(time));
}

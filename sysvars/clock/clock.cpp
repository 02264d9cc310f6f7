#include "sysvars/clock/clock.h"

#include "board/rtc/rtc.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

#include <cstdlib>
#include <ctime>

namespace {

constexpr std::uint32_t compare_every = 60; // seconds

void follow_rtc() {
    timer_set_wall_seconds(rtc_read_secs_ms(nullptr));
}

void count_running_time(std::uint32_t seconds) {
    if (safe_config.start_julian == 0) safe_config.start_julian = seconds;
    safe_config.last_julian = seconds;
    const auto running = static_cast<std::uint32_t>(timer_get_ticks64() / 1000);
    safe_config.total_secs += running - safe_config.run_secs;
    safe_config.run_secs = running;
}

void each_second(std::uint32_t seconds, void *) {
    count_running_time(seconds);
    if (seconds % compare_every == 0) clock_compare();
}

} // namespace

void clock_start() {
    follow_rtc();
    timer_add_second_callback(each_second, nullptr, 0, "clock");
}

void clock_set(std::uint32_t seconds) {
    const std::time_t time = seconds;
    std::tm parts{};
    gmtime_r(&time, &parts);
    rtc_set_date_time(parts.tm_year + 1900, parts.tm_mon + 1, parts.tm_mday, parts.tm_hour,
                      parts.tm_min, parts.tm_sec);
    follow_rtc();
}

void clock_compare() {
    const auto ahead = static_cast<std::int32_t>(timer_wall_seconds() - rtc_read_secs_ms(nullptr));
    if (std::abs(ahead) <= 1) return;
    log_printf(LOG_DEBUG, "CLOCK: %d seconds ahead of the RTC, set to its time\n", ahead);
    follow_rtc();
}

#include "sysvars/clock/clock.h"

#include "board/bootwords/bootwords.h"
#include "board/rtc/rtc.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"
#include "sysvars/errlog/errlog.h"

#include <atomic>
#include <cmath>
#include <cstdlib>
#include <ctime>

namespace {

constexpr std::uint32_t compare_every = 60; // seconds
constexpr std::uint32_t store_every = 60;
constexpr std::uint32_t year_2020 = 1'577'836'800;

// Without a real-time clock the seconds run all the same.
void follow_rtc() {
    const std::uint32_t seconds = rtc_read_secs_ms(nullptr);
    timer_set_wall_seconds(seconds != 0 ? seconds : rtc_earliest);
}

std::uint32_t running_seconds() {
    return static_cast<std::uint32_t>(timer_get_ticks64() / 1000);
}

// The seconds before this run; where the count was cleared meanwhile, as many less.
std::atomic<std::uint32_t> earlier_seconds{0};

std::atomic<std::uint32_t> started_at{0}; // running_seconds

// A clock that began earlier has lost its time, and one that nothing is known of may have. It
// doesn't count until somebody has set it, or at least nobody has for hours; for a whole day if
// something better is known, since who sets it each morning may forget it once.
void note_last_on(std::uint32_t seconds, bool is_set) {
    const bool is_known = boot_flag_is_set(BOOT_FLAG_LAST_ON_IS_KNOWN);
    const std::uint32_t believed = is_known ? 24 * 3600 : 2 * 3600;
    const bool may_be_lost = !is_known || seconds < boot_word_read(BOOT_WORD_LAST_HALT_TIME);
    if (!is_set && may_be_lost && running_seconds() - started_at < believed) return;
    boot_word_write(BOOT_WORD_LAST_HALT_TIME, seconds);
    if (!is_known) boot_flag_set(BOOT_FLAG_LAST_ON_IS_KNOWN, true);
}

void count_running_time(std::uint32_t seconds) {
    if (safe_config.start_julian == 0) safe_config.start_julian = seconds;
    safe_config.last_julian = seconds;
    static std::uint32_t stored = earlier_seconds;
    const std::uint32_t running = running_seconds();
    safe_config.total_secs = earlier_seconds + running;
    safe_config.run_secs = running;
    if (safe_config.total_secs - stored < store_every) return;
    stored = safe_config.total_secs;
    boot_word_write(BOOT_WORD_TOTAL_SECS, stored);
    note_last_on(seconds, false);
}

void each_second(std::uint32_t seconds, void *) {
    count_running_time(seconds);
    clock_update_zone();
    if (seconds % compare_every == 0) clock_compare();
}

std::atomic<bool> has_source{false};
std::atomic<bool> is_told{false};
std::atomic<std::uint32_t> last_on{0};

void set_both(std::uint32_t seconds) {
    const std::time_t time = seconds;
    std::tm parts{};
    gmtime_r(&time, &parts);
    rtc_set_date_time(parts.tm_year + 1900, parts.tm_mon + 1, parts.tm_mday, parts.tm_hour,
                      parts.tm_min, parts.tm_sec);
    timer_set_wall_seconds(seconds);
}

// The clock would keep its lead over the host's, which has got its time since the last guess.
void end_guess() {
    const auto host = static_cast<std::uint32_t>((kernel::wall_ms() + 500) / 1000);
    if (!boot_flag_is_set(BOOT_FLAG_CLOCK_IS_GUESSED) || host < year_2020) return;
    set_both(host);
    boot_flag_set(BOOT_FLAG_CLOCK_IS_GUESSED, false);
}

} // namespace

void clock_start() {
    started_at = running_seconds();
    const bool is_known = boot_flag_is_set(BOOT_FLAG_LAST_ON_IS_KNOWN);
    last_on = is_known ? boot_word_read(BOOT_WORD_LAST_HALT_TIME) : 0;
    end_guess();
    follow_rtc();
    earlier_seconds = boot_word_read(BOOT_WORD_TOTAL_SECS);
    timer_add_second_callback(each_second, nullptr, 0, "clock");
}

std::uint32_t clock_last_on() {
    return last_on;
}

void clock_clear_running_time() {
    earlier_seconds = -running_seconds();
    safe_config.total_secs = 0;
    boot_word_write(BOOT_WORD_TOTAL_SECS, 0);
}

void clock_set(std::uint32_t seconds, bool by_source) {
    has_source = is_told = by_source;
    set_both(seconds);
    note_last_on(seconds, true);
    boot_flag_set(BOOT_FLAG_CLOCK_IS_GUESSED, false);
}

void clock_guess(std::uint32_t seconds) {
    set_both(seconds);
    boot_flag_set(BOOT_FLAG_CLOCK_IS_GUESSED, true);
}

bool clock_is_set() {
    return timer_wall_seconds() >= year_2020 && !boot_flag_is_set(BOOT_FLAG_CLOCK_IS_GUESSED);
}

void clock_note_source() {
    has_source = true;
}

bool clock_has_source() {
    return has_source;
}

bool clock_is_told() {
    return is_told;
}

static void move(double seconds, bool by_source) {
    std::uint32_t ms = 0;
    std::uint32_t now = rtc_read_secs_ms(&ms);
    if (now == 0) now = timer_wall_seconds();
    clock_set(static_cast<std::uint32_t>(std::llround(now + ms / 1000.0 + seconds)), by_source);
}

void clock_follow_unit(double seconds_ahead) {
    constexpr double largest = 60;
    static std::atomic<bool> is_told{false};
    const long seconds = std::lround(seconds_ahead);
    if (has_source || seconds == 0) return;
    if (clock_is_set() && std::abs(seconds_ahead) > largest) {
        if (!is_told.exchange(true))
            errlog_printf("Clock: it stays as it is, %ld seconds %s that of the unit that shows "
                          "these cameras",
                          std::labs(seconds), seconds > 0 ? "behind" : "ahead of");
        return;
    }
    log_printf(LOG_DEBUG, "CLOCK: moved by %ld seconds, as another unit's\n", seconds);
    move(seconds_ahead, false);
}

void clock_move(double seconds) {
    move(seconds, true);
}

void clock_compare() {
    // A look at the clock itself: the host may have slept, or have got its time only now.
    int second = 0;
    rtc_get_date_time(nullptr, nullptr, nullptr, nullptr, nullptr, &second);
    const std::uint32_t seconds = rtc_read_secs_ms(nullptr);
    const auto ahead = static_cast<std::int32_t>(timer_wall_seconds() - seconds);
    if (seconds == 0 || std::abs(ahead) <= 1) return;
    log_printf(LOG_DEBUG, "CLOCK: %d seconds ahead of the RTC, set to its time\n", ahead);
    is_told = true;
    follow_rtc();
    note_last_on(seconds, true);
    boot_flag_set(BOOT_FLAG_CLOCK_IS_GUESSED, false);
}

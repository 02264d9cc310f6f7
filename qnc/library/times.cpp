// The time, by the unit's clock and in its time zone.
#include "qnc/library/families.h"

#include "board/rtc/rtc.h"
#include "runtime/timers/timers.h"
#include "sysvars/clock/clock.h"
#include "sysvars/core/core.h"

#include <array>
#include <cstdint>
#include <cstring>
#include <ctime>

namespace qnc {

namespace {

// Nine words, as "struct tm" in "time.h" has them.
using time_words = std::array<std::int32_t, 9>;

time_words words_of(const std::tm &time) {
    return {time.tm_sec,  time.tm_min,  time.tm_hour, time.tm_mday, time.tm_mon,
            time.tm_year, time.tm_wday, time.tm_yday, time.tm_isdst};
}

std::tm read_time(const qnc_call &call, std::size_t index) {
    time_words words;
    std::memcpy(words.data(), call.memory.read(call.address(index), sizeof words).data(),
                sizeof words);
    std::tm time{};
    time.tm_sec = words[0];
    time.tm_min = words[1];
    time.tm_hour = words[2];
    time.tm_mday = words[3];
    time.tm_mon = words[4];
    time.tm_year = words[5];
    return time;
}

void write_time(const qnc_call &call, qnc_address target, const std::tm &time) {
    const time_words words = words_of(time);
    std::memcpy(call.memory.write(target, sizeof words).data(), words.data(), sizeof words);
}

// Where a run finds results that C keeps in memory of its own.
struct results_of_run {
    qnc_address time = 0;
    qnc_address text = 0;
};

qnc_address place_of(const qnc_call &call, qnc_address results_of_run::*result) {
    constexpr std::size_t room = 64; // for either
    qnc_address &place = call.belongings.get<results_of_run>().*result;
    if (place == 0) place = call.memory.allocate(room);
    return place;
}

// Seconds have 32 bits, and count up to the year 2106.
std::int64_t seconds_at(const qnc_call &call, std::size_t index) {
    return call.memory.word(call.address(index));
}

// The zone's present offset, whatever it was or will be then.
std::int32_t offset_of(bool is_local) {
    return is_local ? sys_utc_offset() : 0;
}

template <bool is_local> qnc_result break_down(const qnc_call &call, qnc_address target) {
    const std::time_t seconds = seconds_at(call, 0) + offset_of(is_local);
    std::tm time{};
    if (target == 0 || gmtime_r(&seconds, &time) == nullptr) return qnc_result::of_pointer(0);
    write_time(call, target, time);
    return qnc_result::of_struct(target, "tm");
}

template <bool is_local> qnc_result break_down_own(const qnc_call &call) {
    return break_down<is_local>(call, place_of(call, &results_of_run::time));
}

template <bool is_local> qnc_result break_down_there(const qnc_call &call) {
    return break_down<is_local>(call, call.address(1));
}

qnc_result now(const qnc_call &call) {
    const std::uint32_t seconds = timer_wall_seconds();
    if (call.address(0) != 0) call.memory.set_word(call.address(0), seconds);
    return qnc_result::of_long(static_cast<std::int32_t>(seconds));
}

// Also corrects what is out of range, and fills in the day of the week.
qnc_result make_time(const qnc_call &call) {
    std::tm time = read_time(call, 0);
    const std::time_t seconds = timegm(&time);
    write_time(call, call.address(0), time);
    return qnc_result::of_long(static_cast<std::int32_t>(seconds - sys_utc_offset()));
}

qnc_result show_time(const qnc_call &call) {
    std::tm time = read_time(call, 0);
    timegm(&time);
    std::array<char, 64> text{};
    if (std::strftime(text.data(), text.size(), "%a %b %e %H:%M:%S %Y\n", &time) == 0)
        text.front() = '\0';
    const qnc_address place = place_of(call, &results_of_run::text);
    if (place != 0) call.memory.set_text(place, text.data());
    return qnc_result::of_pointer(place, QNC_CHAR);
}

// A local time; 0, or -1 for one that the clock can't have.
qnc_result set_clock(const qnc_call &call) {
    std::tm time = read_time(call, 0);
    const std::int64_t seconds = timegm(&time) - sys_utc_offset();
    if (seconds < rtc_earliest || seconds > UINT32_MAX) return -1;
    clock_set(static_cast<std::uint32_t>(seconds));
    return 0;
}

constexpr qnc_builtin rows[] = {
    {"time", 142, "p", now},
    {"gmtime", 137, "p", break_down_own<false>},
    {"gmtime_r", 138, "pp", break_down_there<false>},
    {"localtime", 139, "p", break_down_own<true>},
    {"localtime_r", 140, "pp", break_down_there<true>},
    {"mktime", 141, "p", make_time},
    {"asctime", 136, "p", show_time},
    {"set_clock", 143, "p", set_clock, true},
};

} // namespace

constinit const functions time_functions = rows;

} // namespace qnc

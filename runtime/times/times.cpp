/*
 * Converts between moments, offsets from UTC, and the texts and compact records that show them.
 * The functions keep no state of their own; the wall clock and the millisecond count come from the
 * timers.
 */
#include "runtime/times/times.h"

#include "runtime/text/text.h"
#include "runtime/timers/timers.h"

#include <array>
#include <cstdlib>

namespace {

constexpr std::uint16_t hours_mask = 0x3F;
constexpr std::uint16_t half_hour = 0x40;
constexpr std::uint16_t flags = 0x180;

// The whole seconds that 32 bits of milliseconds hold.
constexpr std::uint64_t round_ms = 4'294'967'000;

} // namespace

void time_record_set(time_record *record, std::uint32_t utc_seconds, std::int32_t utc_offset) {
    record->seconds = utc_seconds;
    const std::int32_t hours = utc_offset / 3600;
    std::uint32_t zone = record->zone & ~(hours_mask | half_hour | flags) & 0xFFFF;
    // The division rounds towards zero, so -12600 gives -3, stored as 61, with the half hour in
    // its own bit. Smaller parts are dropped: 20700 is kept as five and a half hours.
    zone |= static_cast<std::uint32_t>(hours) & hours_mask;
    if ((utc_offset % 3600) / 1800 != 0) zone |= half_hour;
    record->zone = static_cast<std::uint16_t>(zone);
}

void time_record_to_tm(std::tm *local, const time_record *record) {
    int hours = record->zone & hours_mask;
    // Undoes the two's complement: 61 becomes -3, and the half hour then goes the same way, to
    // -12600.
    if (hours > 31) hours -= 64;
    int offset = hours * 3600;
    if ((record->zone & half_hour) != 0) offset += hours < 0 ? -1800 : 1800;
    const std::time_t seconds = std::time_t{record->seconds} + offset;
    gmtime_r(&seconds, local);
}

std::string time_text(std::int64_t seconds, const char *format) {
    const std::time_t time = seconds;
    std::tm parts{};
    gmtime_r(&time, &parts);
    std::array<char, 64> text{};
    std::strftime(text.data(), text.size(), format, &parts);
    return text.data();
}

std::int64_t local_time_now(std::int32_t utc_offset) {
    return std::int64_t{timer_wall_seconds()} + utc_offset;
}

std::string utc_offset_text(std::int32_t utc_offset) {
    const int minutes = std::abs(utc_offset) / 60;
    return str_printf("%c%02d%02d", utc_offset < 0 ? '-' : '+', minutes / 60, minutes % 60);
}

void time_ms(std::uint32_t *seconds, std::uint32_t *milliseconds) {
    // Read once for both results; two readings could fall on either side of a second's change and
    // make the time jump.
    const std::uint64_t count = timer_get_ticks64();
    *seconds = timer_wall_seconds_at(count);
    *milliseconds = static_cast<std::uint32_t>(count % round_ms);
}

/*
 * Packs the wall clock, moved to local time, into the two words that a directory entry holds, and
 * unpacks such words into seconds without taking the offset off again.
 */
#include "fs/fat/dos_time.h"

#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

namespace fat {

dos_stamp rtfs_dos_now() {
    const std::time_t now = std::time_t{timer_wall_seconds()} + sys_utc_offset();
    std::tm local{};
    gmtime_r(&now, &local);
    // An earlier year would make `tm_year - 80` negative, which the seven bits for the year can't
    // hold.
    if (local.tm_year < 80) return {0x21, 0}; // the first day there is, 1 January 1980
    return {static_cast<std::uint16_t>((local.tm_year - 80) << 9 | (local.tm_mon + 1) << 5 |
                                       local.tm_mday),
            static_cast<std::uint16_t>(local.tm_hour << 11 | local.tm_min << 5 | local.tm_sec / 2)};
}

std::int64_t rtfs_dos_to_time(dos_stamp stamp) {
    std::tm fields{};
    fields.tm_year = 80 + (stamp.date >> 9);
    // Month 0 in a damaged entry becomes -1, which `timegm` carries into December of the year
    // before.
    fields.tm_mon = (stamp.date >> 5 & 15) - 1;
    fields.tm_mday = stamp.date & 31;
    fields.tm_hour = stamp.time >> 11;
    fields.tm_min = stamp.time >> 5 & 63;
    fields.tm_sec = (stamp.time & 31) * 2;
    constexpr int last_year = 2105 - 1900; // the last that 32 bits hold whole
    return fields.tm_year > last_year ? -1 : timegm(&fields);
}

} // namespace fat

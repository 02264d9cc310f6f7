// Time records: a moment together with the unit's distance from UTC when it was noted, so that it
// can be shown later in the local time of then. For every context.
//
// The present offset is the caller's to give: it belongs to the core system variables.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>

struct time_record {
    std::uint32_t seconds = 0; // UTC, since 1970
    std::uint32_t user = 0;    // the holder's own
    // Bits 0-5 the whole hours of the offset in two's complement, bit 6 half an hour more in the
    // same direction, bits 7 and 8 flags of the holder's, which a new time clears.
    std::uint16_t zone = 0;
};

void time_record_set(time_record *record, std::uint32_t utc_seconds, std::int32_t utc_offset);
void time_record_to_tm(std::tm *local, const time_record *record);

// As strftime writes the seconds since 1970, which are shown as they are: local ones come with the
// offset added. At most 63 characters.
std::string time_text(std::int64_t seconds, const char *format);

// Seconds since 1970 on the clocks on the wall.
std::int64_t local_time_now(std::int32_t utc_offset);
// "+0530": an offset as people write it, in hours and minutes.
std::string utc_offset_text(std::int32_t utc_offset);

// The UTC seconds since 1970, and the free-running milliseconds, which modulo 1000 are those within
// the second. So they begin anew after a whole second, 296 ms before timer_get_ticks does: compare
// them only with each other.
void time_ms(std::uint32_t *seconds, std::uint32_t *milliseconds);

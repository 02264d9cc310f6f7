// When the sun rises and sets at a place. Any thread.
#pragma once

#include <cstdint>

struct sun_place {
    double longitude = -2.2; // degrees, east positive
    double latitude = 53.5;
    int sunrise_offset = 0; // minutes that users add
    int sunset_offset = 0;
};

// Minutes since local midnight, 0 to 1439.
struct sun_times {
    int rise = 0;
    int set = 0;
    bool never_sets = false; // within the polar circles
    bool never_rises = false;

    bool is_day(int minute) const;
};

// Of the day on which the UTC time falls at the given offset from UTC.
sun_times sunrise_compute(const sun_place &place, std::int64_t utc_seconds, int utc_offset_seconds);

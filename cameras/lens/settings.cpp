/*
 * Holds the module's settings, gives them their names, and works out from place and clock whether
 * the sun is up. The table ties each name to a number that the control reads directly or to a text
 * kept here. A changed place only raises a flag; the next question about the sun takes the flag,
 * computes the day's times again and writes them back as texts. Those texts are shared with
 * whoever sets or reads settings, so they are used here only under the guard.
 */
#include "cameras/lens/internal.h"

#include "cameras/sunrise/sunrise.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"

#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <utility>

namespace lens {

settings set;
std::atomic<int> exposure_limit{-1};

namespace {

using short_text = char[26];
short_text longitude, latitude, sunrise_offset, sunset_offset;
short_text sunrise, sunset;
std::atomic<bool> place_changed{true};

// Only marks the change; the computing is left to the next sun_is_up, so setting four values in a
// row may cost a single computation.
void note_place(const sv_change &) {
    place_changed = true;
}

// Which exposures the sensor may use, by their time as a part of a second.
void note_exposure_limit(const sv_change &) {
    // The position in the list is the speed, and either number of a pair selects it: 25 and 30
    // both give 4. A number found in no pair leaves the former limit in force.
    constexpr int limits[][2] = {{1, 1}, {2, 2}, {6, 7}, {12, 15}, {25, 30}, {50, 60}, {100, 120}};
    for (int speed = 0; speed < static_cast<int>(std::size(limits)); ++speed)
        if (set.exp_limit == limits[speed][0] || set.exp_limit == limits[speed][1])
            exposure_limit = speed;
}

constexpr int number = SV_UNSIGNED;
// These are results, not choices: they can't be set from outside and aren't stored.
constexpr int shown = SV_UNSIGNED | SV_READ_ONLY | SV_NO_STORE;

const sv_definition table[] = {
    {"cam_lens_type", number, &set.lens_type, 4, 1, nullptr, "0: fixed lens, 1: DC iris lens"},
    {"cam_debug", number, &set.debug, 4, 1, nullptr,
     "1: the lens control tells in the log what it does, 2: all of it"},
    {"cam_brightness", number, &set.brightness, 4, 1, nullptr, "The picture's target brightness"},
    {"cam_lens_response", number, &set.lens_response, 4, 1, nullptr,
     "How gently the iris is driven, 10 to 50"},
    {"cam_lens_close", number, &set.lens_close, 4, 1, nullptr, "Upper limit of the iris offset"},
    {"cam_lens_open", number, &set.lens_open, 4, 1, nullptr, "Lower limit of the iris offset"},
    {"cam_lens_tcal", number, &set.lens_tcal, 4, 1, nullptr,
     "Seconds of steady brightness before the iris offset is corrected"},
    {"cam_lens_offset", number, &set.lens_offset, 4, 1, nullptr,
     "The drive at which the iris neither opens nor closes, 0 to 255"},
    {"cam_lens_autocal", number, &set.lens_autocal, 4, 1, nullptr,
     "1: cam_lens_offset is learned while the lens works"},
    {"cam_sensor_gain", shown, &set.sensor_gain, 4, 1, nullptr, "The sensor's gain"},
    {"cam_exp_limit", number, &set.exp_limit, 4, 1, note_exposure_limit,
     "The longest exposure as a part of a second: 1, 2, 6, 12, 25, 50 or 100"},
    {"cam_mean_range", number, &set.mean_range, 4, 1, nullptr, "Kept for the sensor"},
    {"cam_mean_area", number, &set.mean_area, 4, 1, nullptr,
     "Where the picture's brightness is measured: 0 centre, 1 top left, 2 top right, 3 bottom "
     "left, "
     "4 bottom right"},
    {"cam_act_scale", number, &set.act_scale, 4, 1, nullptr, "Kept for the sensor"},
    {"cam_daynight_mode", number, &set.daynight_mode, 4, 1, nullptr,
     "0: day, 1: by the sensor's gain, 2: night, 3: by sunrise and sunset, 5: ambient light "
     "sensor"},
    {"cam_daynight_tsec", number, &set.daynight_tsec, 4, 1, nullptr,
     "Seconds that darkness or light must last"},
    {"cam_day_in", number, &set.day_in, 4, 1, nullptr, "Kept for scripts"},
    {"cam_day_out", number, &set.day_out, 4, 1, nullptr, "Kept for scripts"},
    {"cam_night_in", number, &set.night_in, 4, 1, nullptr, "The gain above which it is night"},
    {"cam_night_out", number, &set.night_out, 4, 1, nullptr, "The gain below which it is day"},
    {"cam_daynight_state", shown, &set.daynight_state, 4, 1, nullptr,
     "1: the infrared-cut filter is in, as by day; 0: night"},
    {"cam_light_amb", shown, &set.light_amb, 4, 1, nullptr, "The ambient light sensor's count"},
    {"cam_light_ir", shown, &set.light_ir, 4, 1, nullptr, "Its count of infrared light"},
    {"cam_lng", SV_STRING, longitude, sizeof longitude, 1, note_place,
     "The camera's longitude in degrees, east positive"},
    {"cam_lat", SV_STRING, latitude, sizeof latitude, 1, note_place, "Its latitude"},
    {"cam_sunrise_offset", SV_STRING, sunrise_offset, sizeof sunrise_offset, 1, note_place,
     "Minutes added to the sunrise"},
    {"cam_sunset_offset", SV_STRING, sunset_offset, sizeof sunset_offset, 1, note_place,
     "Minutes added to the sunset"},
    {"cam_sunrise", SV_STRING | SV_READ_ONLY | SV_NO_STORE, sunrise, sizeof sunrise, 1, nullptr,
     "Today's sunrise"},
    {"cam_sunset", SV_STRING | SV_READ_ONLY | SV_NO_STORE, sunset, sizeof sunset, 1, nullptr,
     "Today's sunset"},
};

double number_in(const char *text, double otherwise) {
    char *end = nullptr;
    const double value = std::strtod(text, &end);
    // If strtod used no characters there was no number, and the default applies. A plain "0" is a
    // number and stays 0.
    return end != text ? value : otherwise;
}

} // namespace

void register_settings() {
    sv_register(SV_SYSTEM, table);
}

namespace {

sun_place configured_place() {
    // Held until all four texts are converted, so none is read while half written.
    const sv_guard others_set_the_texts;
    const sun_place usual;
    return {number_in(longitude, usual.longitude), number_in(latitude, usual.latitude),
            static_cast<int>(number_in(sunrise_offset, 0)),
            static_cast<int>(number_in(sunset_offset, 0))};
}

void show(const sun_times &times) {
    // On a day when the sun never sets or never rises there are no times to show, and both texts
    // are left empty.
    const bool has_times = !times.never_sets && !times.never_rises;
    const sv_guard others_read_them;
    // The pairs hold pointers to the two texts, not the arrays, so the size below must come from
    // short_text. Minute 395 is shown as 06:35.
    for (const auto &[shown_time, minute] :
         {std::pair{sunrise, times.rise}, std::pair{sunset, times.set}}) {
        shown_time[0] = 0;
        if (has_times)
            std::snprintf(shown_time, sizeof(short_text), "%02d:%02d", minute / 60, minute % 60);
    }
}

} // namespace

bool sun_is_up() {
    constexpr std::int64_t seconds_of_day = 86400;
    // Day -1 matches no real day, so the first call computes. The offset is part of the key
    // because another time zone shifts the times within the same day.
    static std::pair<std::int64_t, std::int32_t> computed{-1, 0}; // the day, in which time zone
    static sun_times times;
    std::uint32_t utc = 0;
    std::uint32_t milliseconds = 0;
    time_ms(&utc, &milliseconds);
    const std::int32_t offset = sys_utc_offset();
    // Widened to 64 bits first; in 32 unsigned bits a negative offset could wrap around.
    const std::int64_t local = std::int64_t{utc} + offset;
    const std::pair today{local / seconds_of_day, offset};
    const bool is_new_day = std::exchange(computed, today) != today;
    // The flag is taken first, so it is cleared even on a new day, and before the texts are read,
    // so that a change made meanwhile raises it again for the next call.
    if (place_changed.exchange(false) || is_new_day) {
        times = sunrise_compute(configured_place(), utc, offset);
        show(times);
    }
    // Compared in minutes since local midnight: 22:13 is minute 1333.
    return times.is_day(static_cast<int>(local % seconds_of_day / 60));
}

} // namespace lens

#include "cameras/sunrise/sunrise.h"

#include "runtime/logger/logger.h"

#include <cmath>
#include <numbers>

namespace {

constexpr double pi = std::numbers::pi;
constexpr double rad = pi / 180;
constexpr int minutes_of_day = 24 * 60;

double in_circle(double angle) {
    return angle - 2 * pi * std::floor(angle / (2 * pi));
}

int in_day(double hours) {
    const int minutes = static_cast<int>(std::floor(hours * 60)) % minutes_of_day;
    return minutes < 0 ? minutes + minutes_of_day : minutes;
}

} // namespace

bool sun_times::is_day(int minute) const {
    if (never_sets || never_rises) return never_sets;
    // Far from the zone's own longitude, the sun may set after midnight.
    return rise <= set ? minute >= rise && minute < set : minute >= rise || minute < set;
}

// The sun's place by the low-precision formulas of the almanac, good to a minute.
sun_times sunrise_compute(const sun_place &place, std::int64_t utc_seconds,
                          int utc_offset_seconds) {
    constexpr std::int64_t seconds_of_day = 86400;
    constexpr std::int64_t y2k_day = 10957;
    const std::int64_t day = (utc_seconds + utc_offset_seconds) / seconds_of_day;
    const double days = static_cast<double>(day - y2k_day); // since 2000-01-01, 12:00

    const double mean_longitude = in_circle((280.461 + 0.9856474 * days) * rad);
    const double anomaly = in_circle((357.528 + 0.9856003 * days) * rad);
    const double longitude = in_circle(
        mean_longitude + (1.915 * std::sin(anomaly) + 0.02 * std::sin(2 * anomaly)) * rad);
    const double tilt = (23.439 - 0.0000004 * days) * rad;
    const double right_ascension =
        std::atan2(std::cos(tilt) * std::sin(longitude), std::cos(longitude));
    const double declination = std::asin(std::sin(tilt) * std::sin(longitude));

    // The sun is up while its upper edge is, seen through the air that bends its light.
    const double edge = (0.53 / 2 + 0.5666667) * rad * (place.latitude < 0 ? -1 : 1);
    const double height = std::tan(edge + declination) * std::tan(place.latitude * rad);
    sun_times times;
    times.never_sets = height >= 1;
    times.never_rises = height <= -1;
    if (times.never_sets || times.never_rises) return times;
    const double half_day = std::asin(height) + pi / 2;

    double lead = mean_longitude - right_ascension;
    if (mean_longitude < pi) lead += 2 * pi;
    const double noon =
        12 + utc_offset_seconds / 3600.0 - place.longitude / 15 + (1 - lead / pi / 2) * 24;
    times.rise = in_day(noon - half_day * 12 / pi + place.sunrise_offset / 60.0);
    times.set = in_day(noon + half_day * 12 / pi + place.sunset_offset / 60.0);
    log_printf(LOG_DEBUG, "SUNRISE: sunrise rise(%02d:%02d)\n", times.rise / 60, times.rise % 60);
    log_printf(LOG_DEBUG, "SUNRISE: sunrise: set(%02d:%02d)\n", times.set / 60, times.set % 60);
    return times;
}

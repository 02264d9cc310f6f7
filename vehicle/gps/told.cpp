// What variables tell of the receiver. They are written by this module only, and not stored: after
// a start there is no position.
#include "vehicle/gps/internal.h"

#include "runtime/text/text.h"
#include "runtime/timers/timers.h"

#include <array>
#include <atomic>

namespace gps {

namespace {

constexpr int told = SV_NO_STORE | SV_READ_ONLY;
constexpr std::size_t text_size = 32;

struct pair_variable {
    const char *name;
    const char *with_fix;
    const char *without;
    const char *help;
    char texts[2][text_size] = {};
    char *places[2] = {texts[0], texts[1]};
};
pair_variable pairs[TOLD_PAIRS] = {
    {"gps_latitude", "0", "Unknown",
     "Latitude in degrees, minutes and seconds; [1]: what the receiver says without a fix"},
    {"gps_longitude", "0", "Unknown",
     "Longitude in degrees, minutes and seconds; [1]: what the receiver says without a fix"},
    {"gps_speed", "-1", "0.0", "Speed in knots; [1]: what the receiver says without a fix"},
    {"gps_speed_kph", "", "", "Speed in km/h, in both"},
    {"gps_course", "0", "0.0 degrees", "Course; [1]: what the receiver says without a fix"},
    {"gps_mag_course", "", "", "Magnetic course, in both"},
};

struct word_variable {
    const char *name;
    int size;
    const char *initial;
    const char *help;
    char text[80] = {};
};
word_variable words[TOLD_WORDS] = {
    {"gps_time", text_size, "No fix", "Day and time of the last fix, UTC"},
    {"gps_latitude_raw", text_size, "0", "Latitude as ddmm.mmmm"},
    {"gps_longitude_raw", text_size, "0", "Longitude as dddmm.mmmm"},
    {"gps_zone", text_size, "", "The zone of the route `gps_route` where the unit is"},
    {"gps_receiver", 80, "", "What the receiver says it is"},
};

struct number_variable {
    const char *name;
    int flags;
    const char *help;
    sv_int value{0};
};
number_variable numbers[TOLD_NUMBERS] = {
    {"gps_julian", SV_UNSIGNED, "The last fix, in seconds since 1970, UTC"},
    {"gps_satellites", SV_UNSIGNED, "Satellites that the position comes from"},
    {"gps_clock_diff", SV_SIGNED, "Seconds that the unit's clock is behind GPS time"},
    {"gps_routes_found", SV_UNSIGNED, "Routes in `routes.ini`"},
};

constexpr int kinds = 5;
std::array<sv_word, kinds> read_times{};
sv_word errors{0};

sv_word warning{NAV_UNHANDLED};
char warning_text[64] = "1:UNHANDLED ERR";

const char *describe(nav_warning code) {
    switch (code) {
    case NAV_OK: return "OK";
    case NAV_UNHANDLED: return "UNHANDLED ERR";
    case NAV_NO_FIX: return "SAT FAILURE";
    case NAV_PORT_CLOSED: return "PORT CLOSED";
    case NAV_NO_DATA: return "NO DATA";
    case NAV_TIMEOUT: return "DATA TIMEOUT";
    case NAV_BAD_INPUT: return "BAD INPUT DATA";
    }
    return "UNKNOWN";
}

// True when it was another one.
bool change(std::span<char> text, const std::string &to) {
    const sv_guard held;
    if (text.data() == to) return false;
    strncpy_term(text, to);
    return true;
}

} // namespace

void create_told_variables() {
    for (pair_variable &each : pairs) {
        strncpy_term(each.texts[0], each.with_fix);
        strncpy_term(each.texts[1], each.without);
        const sv_definition row[] = {{each.name, SV_STRING | SV_INDEXED | told, each.places,
                                      text_size, 2, nullptr, each.help}};
        sv_register(SV_GPS, row);
    }
    for (word_variable &each : words) {
        strncpy_term(each.text, each.initial);
        const sv_definition row[] = {
            {each.name, SV_STRING | told, each.text, each.size, 1, nullptr, each.help}};
        sv_register(SV_GPS, row);
    }
    for (number_variable &each : numbers) {
        const sv_definition row[] = {
            {each.name, each.flags | told, &each.value, 4, 1, nullptr, each.help}};
        sv_register(SV_GPS, row);
    }
    const sv_definition others[] = {
        {"gps_errors", SV_UNSIGNED | told, &errors, 4, 1, nullptr,
         "Sentences that were damaged on their way"},
        {"gps_string_read_time", SV_UNSIGNED | SV_INDEXED | told, read_times.data(), 4, kinds,
         nullptr, "When the last RMC, GGA, GSA, VTG or RMT, and GSV came, in seconds since 1970"},
        {"gps_nav_warning", SV_UNSIGNED | told, &warning, 4, 1, nullptr,
         "0 while the receiver has a fix, else why there is none"},
        {"gps_nav_warning_string", SV_STRING | told, warning_text, sizeof warning_text, 1, nullptr,
         "The same in words"},
    };
    sv_register(SV_GPS, others);
}

void tell(told_text which, const std::string &with_fix, const std::string &without) {
    pair_variable &own = pairs[which];
    const bool first = change(own.texts[0], with_fix);
    if (change(own.texts[1], without) || first) sv_mark_changed(own.name);
}

void tell(told_word which, const std::string &text) {
    word_variable &own = words[which];
    if (change(std::span(own.text).first(static_cast<std::size_t>(own.size)), text))
        sv_mark_changed(own.name);
}

void tell(told_number which, std::int64_t value) {
    number_variable &own = numbers[which];
    const auto now = static_cast<std::int32_t>(value);
    if (own.value.exchange(now) != now) sv_mark_changed(own.name);
}

void count_error() {
    ++errors;
}

void note_read_time(int kind) {
    read_times.at(static_cast<std::size_t>(kind)) = timer_wall_seconds();
}

void gps_set_nav_warning(nav_warning code) {
    if (warning.exchange(code) == code) return;
    if (code != NAV_OK) tell(CLOCK_DIFF, 0);
    change(warning_text, str_printf("%d:%s", static_cast<int>(code), describe(code)));
    sv_mark_changed("gps_nav_warning");
    sv_mark_changed("gps_nav_warning_string");
}

nav_warning present_warning() {
    return static_cast<nav_warning>(warning.load());
}

void gps_reset_position_texts() {
    for (int n = 0; n < TOLD_PAIRS; ++n)
        tell(static_cast<told_text>(n), pairs[n].with_fix, pairs[n].without);
    for (const told_word each : {TIME, LATITUDE_RAW, LONGITUDE_RAW, ZONE})
        tell(each, words[each].initial);
    tell(JULIAN, 0);
}

} // namespace gps

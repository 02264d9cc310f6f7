// What the files of this module share.
#pragma once

#include "sysvars/registry/sysvars.h"
#include "vehicle/gps/gps.h"
#include "vehicle/nmea/nmea.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace gps {

// ---------------------------------------------------------------- settings (settings.cpp)

struct settings_record {
    sv_word idebug{0};
    sv_int simulation{0};
    sv_word string_logging{0};
    sv_word log_entries{512};

    sv_word sync_on_startup{0};
    sv_word sync_on_startup_tout{60};
    sv_word sync_on_shutdown{1};
    sv_word update_frequency{0};
    sv_word syncback{0};

    sv_int route{0};
    sv_int radius{1};
    sv_word offtrack{300};

    sv_int track_period{5};

    sv_int mcast_port{0};
    sv_int mcast_ttl{1};
};
extern settings_record settings;

// Positions of receivers without a valid status are shown, too.
inline bool accepts_simulation() {
    constexpr std::int32_t magic = 44716;
    return settings.simulation == magic;
}

// The address in "gps_mcast_ip_address"; empty for none.
std::string multicast_address();

// ---------------------------------------------------------------- what variables tell (told.cpp)

// Why there is no position.
enum nav_warning : std::uint32_t {
    NAV_OK = 0,
    NAV_UNHANDLED = 1,
    NAV_NO_FIX = 2,
    NAV_PORT_CLOSED = 3,
    NAV_NO_DATA = 4,
    NAV_TIMEOUT = 5,
    NAV_BAD_INPUT = 7,
};
void gps_set_nav_warning(nav_warning code);
nav_warning present_warning();

enum told_text : int { LATITUDE, LONGITUDE, SPEED, SPEED_KPH, COURSE, MAG_COURSE, TOLD_PAIRS };
// Each has a text with a fix, and one without.
void tell(told_text which, const std::string &with_fix, const std::string &without);

enum told_word : int { TIME, LATITUDE_RAW, LONGITUDE_RAW, ZONE, RECEIVER, TOLD_WORDS };
void tell(told_word which, const std::string &text);

enum told_number : int { JULIAN, SATELLITES, CLOCK_DIFF, ROUTES_FOUND, TOLD_NUMBERS };
void tell(told_number which, std::int64_t value);

void count_error();
void note_read_time(int kind);
void create_told_variables();

// No fix.
void gps_reset_position_texts();

// ---------------------------------------------------------------- sentences (sentences.cpp)

// One line of a receiver.
void take_line(std::string_view line);
// Ends a position that no sentence confirms any more; once a second.
void look_for_silence();

// For the console's AUTOTEST.
void register_self_test();

// ---------------------------------------------------------------- pictures (shown.cpp)

// What pictures show from now on, as whole lines, of a fix that came at `since` (kernel::now_ms).
void show(gps_position position, std::string lines, std::int64_t since);
void show_nothing();
void write_comment(int camera, std::string &text, std::uint32_t *flags);
// For the camera of another unit, which may be elsewhere.
void write_remote_comment(int camera, std::string &text, std::uint32_t *flags);

// A position is never older.
inline constexpr std::int64_t longest_fix_ms = 7000;

// ---------------------------------------------------------------- the clock (clock.cpp)

// The time that a valid fix tells, in milliseconds since 1970.
void hear_time(std::optional<std::int64_t> utc_ms);
enum class sync_reason { shutdown = 0, start_up = 1, periodic = 2 };
// True when the clock was set, or nothing is left to do at the start.
bool gps_time_sync(sync_reason reason);
// Once a second.
void keep_clock();

// ---------------------------------------------------------------- files (files.cpp)

// Both are written soon, by a thread that may wait for a drive.
void gps_log_line(std::string_view line);
void store_fix(const gps_rmc &fix);
void gps_logging_task(std::intptr_t, void *);

// ---------------------------------------------------------------- the network (multicast.cpp)

void multicast_changed(const sv_change &);
// Brings sentences from there to the pipe that `path` names.
void gps_multicast_task(std::intptr_t, void *path);

} // namespace gps

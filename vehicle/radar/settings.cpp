// The radar's settings, and the variables and the line in pictures that show what it says.
#include "vehicle/radar/internal.h"

#include "cameras/vidfncs/vidfncs.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"

#include <array>
#include <mutex>
#include <vector>

namespace radar {

namespace {

// The registry gets the addresses of these variables, and the functions below read them at each
// call, so a new limit counts from the next message on.
sv_word debugs{0};
sv_int limit{0};
sv_word alarm_enabled{0};
sv_word pre_alarm{0};
sv_word alarm_duration{0};
std::array<char, 32> officer_id;

std::array<char, 128> text; // with the variables locked
sv_word standby, self_test, too_fast;
sv_word patrol, target, locked, fastest;

// One bit of the status byte and the variable that shows it. Rows leave out the value, which then
// starts at 0.
struct status_word {
    const char *name;
    std::uint8_t bit;
    const char *help;
    sv_word value{0};
};
// The size has to follow the number of rows: with a row too few, an entry without a name would be
// registered.
std::array<status_word, 8> status_words{{
    {"radar_low_voltage", LOW_VOLTAGE, "1: the radar lacks voltage"},
    {"radar_interference", INTERFERENCE, "1: something disturbs the radar"},
    {"radar_front_antenna", FRONT_ANTENNA, "1: the radar measures to the front"},
    {"radar_rear_antenna", REAR_ANTENNA, "1: the radar measures to the rear"},
    {"radar_moving_mode", MOVING, "1: the patrol car moves, and radar_patrol is its speed"},
    {"radar_alternate_mode", ALTERNATE, "1: the radar is in its alternate mode"},
    {"radar_opposite_mode", OPPOSITE, "1: the radar measures who comes the other way"},
    {"radar_speed_alarm", SPEED_ALARM, "1: the radar's own speed alarm"},
}};

// The copy for pictures, which wait for nobody.
std::mutex shown_lock;
// Read and written under shown_lock. Empty means that pictures get no radar line at all.
std::string shown;

void write_comment(int, std::string &comment, std::uint32_t *) {
    const std::lock_guard hold(shown_lock);
    if (!shown.empty()) comment.append("RADAR: ").append(shown).append("\n");
}

// For the camera of another unit, which has a radar of its own or none.
void write_remote_comment(int camera, std::string &comment, std::uint32_t *) {
    // Has to be the beginning that write_comment gives its line, or the other unit's line isn't
    // found.
    constexpr std::string_view names[] = {"RADAR: "};
    vidfncs_copy_source_lines(camera, names, comment);
}

// The two locks are taken one after the other, not together, so a picture never waits here for
// whoever holds the variables. A line like the last one returns early, and radar_string isn't
// marked as changed with every message.
void show_text(const std::string &line) {
    {
        const std::lock_guard hold(shown_lock);
        if (shown == line) return;
        shown = line;
    }
    {
        const sv_guard held;
        strncpy_term(text, line);
    }
    sv_mark_changed("radar_string");
}

// Every status variable is written, with 0 for a bit that isn't set, so nothing of the message
// before remains.
void show_numbers(const reading &now) {
    for (status_word &each : status_words) each.value = now.has(each.bit) ? 1 : 0;
    patrol = static_cast<std::uint32_t>(now.patrol);
    target = static_cast<std::uint32_t>(now.target);
    locked = static_cast<std::uint32_t>(now.locked);
    fastest = static_cast<std::uint32_t>(now.fastest);
}

// Asked of the task at each reading, so there is no second copy to keep in step.
std::uint32_t give_ready() {
    return static_cast<std::uint32_t>(radar_ready());
}

} // namespace

bool is_debugging() {
    return debugs != 0;
}

int speed_limit() {
    return limit;
}

// Returns a copy made under the guard, as the characters may change once it is gone.
std::string officer() {
    const sv_guard held;
    return officer_id.data();
}

void show(const reading &now) {
    show_numbers(now);
    // These two come from both antenna bits together, so they have no row in status_words: 0x0C is
    // a self test, and neither bit is standby.
    standby = now.is_standby() ? 1 : 0;
    self_test = now.is_self_test() ? 1 : 0;
    show_text(line_of(now, officer(), limit));
}

// Apart from show, since this comes from the speed watch and its limit, not from the radar's own
// alarm bit.
void show_alarm(bool is_active) {
    too_fast = is_active ? 1 : 0;
}

// Doesn't go through show: an empty reading has neither antenna bit and would count as standby.
// The alarm is cleared here as well, which show leaves alone.
void show_nothing() {
    show_numbers({});
    standby = self_test = too_fast = 0;
    show_text("");
}

} // namespace radar

void radar_settings_init() {
    using namespace radar;
    // For what the radar says: nobody sets these from outside, and they aren't stored.
    constexpr int status = SV_UNSIGNED | SV_READ_ONLY | SV_NO_STORE;
    static const sv_definition settings[] = {
        {"radar_idebug", SV_UNSIGNED, &debugs, 4, 1, nullptr,
         "1: the log tells all that the radar says"},
        {"radar_speed_limit", SV_SIGNED, &limit, 4, 1, nullptr,
         "km/h; who drives faster becomes an event. 0: there is no limit"},
        {"wardel_officer_id", SV_STRING, officer_id.data(), sizeof officer_id, 1, nullptr,
         "Who is on patrol; six characters stand in the pictures"},
        {"radar_alarm_enabled", SV_UNSIGNED | SV_NOT_BUILT, &alarm_enabled, 4, 1, nullptr,
         "Alarm enable"},
        {"radar_pre_alarm", SV_UNSIGNED | SV_NOT_BUILT, &pre_alarm, 4, 1, nullptr,
         "Seconds before an alarm"},
        {"radar_alarm_duration", SV_UNSIGNED | SV_NOT_BUILT, &alarm_duration, 4, 1, nullptr,
         "Seconds of an alarm"},
        {"radar_string", SV_STRING | SV_READ_ONLY | SV_NO_STORE, text.data(), sizeof text, 1,
         nullptr, "What the pictures show of the radar"},
        {"radar_ready", SV_F_UINT | SV_READ_ONLY | SV_NO_STORE, sv_function(give_ready), 4, 1,
         nullptr, "1: the radar sends messages"},
        {"radar_standby", status, &standby, 4, 1, nullptr, "1: the radar is in standby"},
        {"radar_self_test", status, &self_test, 4, 1, nullptr, "1: the radar tests itself"},
        {"soft_speed_alarm", status, &too_fast, 4, 1, nullptr,
         "1: somebody drives faster than radar_speed_limit"},
        {"radar_patrol", status, &patrol, 4, 1, nullptr, "Speed of the patrol car, km/h"},
        {"radar_target", status, &target, 4, 1, nullptr, "Speed that the radar measures, km/h"},
        {"radar_lock", status, &locked, 4, 1, nullptr, "Speed that the radar holds, km/h"},
        {"radar_altspeed", status, &fastest, 4, 1, nullptr, "The fastest speed, km/h"},
    };
    sv_register(SV_SYSTEM, settings);
    // Built from the table, so that a status bit gets its variable and its help by its row there.
    std::vector<sv_definition> words;
    for (status_word &each : status_words)
        words.push_back({each.name, status, &each.value, 4, 1, nullptr, each.help});
    sv_register(SV_SYSTEM, words);
    // The first writer is for this unit's cameras, the second for those of another unit.
    vidfncs_set_comment_writer(COMMENT_RADAR, write_comment, write_remote_comment);
}

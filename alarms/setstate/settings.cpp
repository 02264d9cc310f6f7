// The settings of the system's state.
#include "alarms/setstate/internal.h"

#include "board/eeprom/eeprom.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

namespace set_state {

// The table in setstate_settings_init() hands out the addresses of these fields, and the machine
// in wishes.cpp reads the same ones, so this has to stay one object for the whole run.
settings_record settings;

namespace {

// The order counts. mode_title() and announce() use the state's number as index, and single
// settings such as unset_rec_rate, set_rec_rate and override_rec_rate point at elements 0, 1 and 2
// of the arrays below.
constexpr int modes = 3; // unset, set, override
// Buffers rather than constant texts, since dual_mode_title isn't read-only; the table passes on
// their 32 bytes as the size of one element.
char titles[modes][32] = {"UNSET", "SET", "OVERRIDE"};
std::array<char *, modes> title_pointers = {titles[0], titles[1], titles[2]};

sv_word dual_mode{0};
sv_word timer_states{0};
// What all cameras together should be recorded with, for scripts.
std::array<sv_word, modes> rates{}, alarm_rates{}, sizes{}, alarm_sizes{}, resolutions{},
    alarm_resolutions{};

// Only leaves a request behind. The new value isn't needed here, because the machine reads the
// settings themselves when it checks.
void check(const sv_change &) {
    ask(REQUEST_CHECK);
}

// The callback gets nothing here that names the timer, so each timer has its own instance. The
// request is shifted by the timer's number: number 1 gives twice REQUEST_FORCED, number 2 four
// times, so the three need adjacent bits of their own.
template <forced_timer which> void force(const sv_change &) {
    ask(REQUEST_FORCED << which);
}

// The masks of recorded cameras have two names, and both are stored.
void share_camera_mask(const char *name, const char *profile_name, const char *help) {
    // The setting with the profile's name has to be registered before this runs; if it isn't, the
    // second name is left out without a message.
    const sysvar_entry *const shared = find_sysvar(profile_name);
    if (shared == nullptr) return;
    // The second name points at the very value of the first and carries SV_NO_STORE, so keeping
    // the value is left to the entry of the first name. That is why a change made here has to be
    // passed on to it.
    const sv_definition row[] = {{name, SV_UNSIGNED | SV_INDEXED_WHOLE | SV_NO_STORE, shared->value,
                                  4, 2,
                                  [](const sv_change &change) {
                                      // Without captures the callback can't know profile_name, so
                                      // it builds it from its own: "override_rec_cam" is cut at
                                      // the first underscore to "override" and becomes
                                      // "rec_prof_override_rec_mask". A new pair of names has to
                                      // follow the same pattern, and the state's word must not
                                      // contain an underscore.
                                      const std::string own = change.variable->name;
                                      const std::string state = own.substr(0, own.find('_'));
                                      sv_mark_changed(("rec_prof_" + state + "_rec_mask").c_str());
                                      ask(REQUEST_CHECK);
                                  },
                                  help}};
    sv_register(SV_ALARMS, row);
}

} // namespace

std::string mode_title(int profile) {
    // Held because the texts can be changed while the system runs; the string is built before the
    // guard goes, so the caller owns a whole copy. The profile isn't checked and must be 0 to 2.
    const sv_guard held;
    return titles[profile];
}

} // namespace set_state

using namespace set_state;

void setstate_settings_init() {
    settings.key_module = 1; // the unit's own contacts
    // The three forced timers start out permitted or not by this one boot setting. Later each has
    // its own enable setting, of which check_forced() and force() accept the value 1 and no other.
    for (sv_int &each : settings.forced_enable) each = eeprom_boot.bs8418 != 0 ? 1 : 0;
    constexpr int list = SV_UNSIGNED | SV_INDEXED;
    // For values that pages may look at but not set. Rows such as set_rec_rate are views of one
    // element of a list, here element 1 of global_rec_rate, and hold nothing themselves.
    constexpr int shown = SV_UNSIGNED | SV_READ_ONLY | SV_NO_STORE;
    // The times of the forced timers aren't stored as settings: force() keeps them in boot words,
    // and start_up() puts them back. Their enable settings have no callback, so a change there
    // counts from the next check on.
    const sv_definition table[] = {
        {"dual_mode", SV_UNSIGNED, &dual_mode, 4, 1, nullptr,
         "Kept for pages; nothing depends on it"},
        {"dual_mode_title", SV_STRING | SV_INDEXED, title_pointers.data(), sizeof titles[0], modes,
         nullptr, "What the three states are called: unset, set, override"},
        {"schedule_mode", SV_UNSIGNED, &settings.schedule_mode, 4, 1, check,
         "2: holidays and the weekly time of override count"},
        {"forced_override", SV_UNSIGNED | SV_NO_STORE, &settings.forced_until[FORCED_OVERRIDE], 4,
         1, force<FORCED_OVERRIDE>,
         "Keeps the system in override until then, in seconds since 1970; 0: no longer"},
        {"forced_override_enable", SV_SIGNED, &settings.forced_enable[FORCED_OVERRIDE], 4, 1,
         nullptr, "1: forced_override may be used"},
        {"forced_set", SV_UNSIGNED | SV_NO_STORE, &settings.forced_until[FORCED_SET], 4, 1,
         force<FORCED_SET>, "Keeps it set likewise"},
        {"forced_set_enable", SV_SIGNED, &settings.forced_enable[FORCED_SET], 4, 1, nullptr,
         "1: forced_set may be used"},
        {"forced_unset", SV_UNSIGNED | SV_NO_STORE, &settings.forced_until[FORCED_UNSET], 4, 1,
         force<FORCED_UNSET>, "Keeps it unset likewise"},
        {"forced_unset_enable", SV_SIGNED, &settings.forced_enable[FORCED_UNSET], 4, 1, nullptr,
         "1: forced_unset may be used"},
        {"global_timer_states", shown, &timer_states, 4, 1, nullptr,
         "Kept for pages; nothing depends on it"},
        {"global_rec_rate", list, rates.data(), 4, modes, nullptr,
         "For scripts: pictures a second while unset, set and in override"},
        {"global_alm_rec_rate", list, alarm_rates.data(), 4, modes, nullptr,
         "The same in an alarm"},
        {"global_rec_size", list, sizes.data(), 4, modes, nullptr, "For scripts: their sizes"},
        {"global_alm_rec_size", list, alarm_sizes.data(), 4, modes, nullptr,
         "The same in an alarm"},
        {"global_rec_res", list, resolutions.data(), 4, modes, nullptr,
         "For scripts: their resolutions"},
        {"global_alm_rec_res", list, alarm_resolutions.data(), 4, modes, nullptr,
         "The same in an alarm"},
        {"system_set", shown, &present, 4, 1, nullptr,
         "0: unset, 1: set, 2: override, 3 to 6: somebody leaves or enters, 7: not known yet"},
        {"timer_enable", SV_UNSIGNED, &settings.timer_enable, 4, 1, check,
         "3: the timers set the system, 7: the key switch, too, 15: which sets it while open"},
        {"timer_set", list, settings.set.data(), 4, 7, check,
         "When the system is set on each day from Sunday on, in seconds after midnight"},
        {"timer_unset", list, settings.unset.data(), 4, 7, check,
         "When it is unset; equal to timer_set: set all day, or unset with 0"},
        {"timer_override_set", SV_UNSIGNED, &settings.override_set, 4, 1, check,
         "When it goes into override each week, in seconds after the beginning of Sunday"},
        {"timer_override_unset", SV_UNSIGNED, &settings.override_unset, 4, 1, check,
         "When it leaves override"},
        {"timer_keyswitch_module", SV_USHORT, &settings.key_module, 2, 1, check,
         "Device of the key switch. 1: the unit's own contacts"},
        {"timer_keyswitch_contact", SV_USHORT, &settings.key_contact, 2, 1, check,
         "Its contact there, from 0"},
        {"set_rec_rate", shown, &rates[1], 4, 1, nullptr, "See global_rec_rate"},
        {"set_alm_rec_rate", shown, &alarm_rates[1], 4, 1, nullptr, "See global_alm_rec_rate"},
        {"unset_rec_rate", shown, &rates[0], 4, 1, nullptr, "See global_rec_rate"},
        {"unset_alm_rec_rate", shown, &alarm_rates[0], 4, 1, nullptr, "See global_alm_rec_rate"},
        {"override_rec_rate", shown, &rates[2], 4, 1, nullptr, "See global_rec_rate"},
        {"override_alm_rec_rate", shown, &alarm_rates[2], 4, 1, nullptr, "See global_alm_rec_rate"},
    };
    sv_register(SV_ALARMS, table);
    share_camera_mask("unset_rec_cam", "rec_prof_unset_rec_mask", "See rec_prof_unset_rec_mask");
    share_camera_mask("set_rec_cam", "rec_prof_set_rec_mask", "See rec_prof_set_rec_mask");
    share_camera_mask("override_rec_cam", "rec_prof_override_rec_mask",
                      "See rec_prof_override_rec_mask");
    create_holiday_settings();
}

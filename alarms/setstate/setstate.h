// Whether the system is set: by timer, key switch, zone, a centre or an operator. The state
// outlives a restart.
//
// Any thread. "EE_UPD" ends the times in which people leave or enter.
#pragma once

#include <cstdint>
#include <string>

// The settings and "holiday.cgi", before the stored settings are read.
void setstate_settings_init();
// Starts "EE_UPD". The first state comes later, once the contacts were read.
void setstate_start();
void evaluate_startup_state();

enum system_set_state : int {
    UNSET_STATE,
    SET_STATE,
    OVERRIDE_STATE,
    SET_IN_PROGRESS,
    UNSET_IN_PROGRESS,
    OVERRIDE_IN_PROGRESS,
    OVERRIDE_UNSET_IN_PROGRESS,
    STARTUP_STATE, // until the first evaluation
};

system_set_state system_state();
std::string system_state_title();
// The last change with its date, for reports.
std::string system_state_text();

// What the state's profiles are called by: 0 unset, 1 set, 2 override.
int system_state_profile();

// Not from callbacks of settings.
void update_system_state(system_set_state state);
// Looks again at timers, key switch and zones. `immediate` leaves out the time for leaving.
void check_system_state(bool immediate = false);
void keyswitch_changed();

// Zones whose mode sets the system tell what they want, whenever it changes. Without any of them
// the timers and the key switch decide.
struct zone_wish {
    bool decides = false; // there are such zones
    system_set_state state = UNSET_STATE;
    std::string zone; // that asks for it
};
void system_state_by_zones(const zone_wish &wish);
// Somebody came in by a zone of the entry route: the time to unset the system runs.
void system_entry_begins();

// The centre's download keeps the system in override until then (UTC seconds, 0: no longer).
void download_override_timer_set(std::uint32_t until);

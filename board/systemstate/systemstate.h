// How far the unit is: services wait for "up" before they serve, and stop their work when it ends.
// Any thread.
#pragma once

enum system_state : int {
    SYSTEM_STOPPING = 0,
    SYSTEM_STARTING = 1,
    SYSTEM_UP = 10,
};
int system_up_state();
// Logs the reason and the caller's place.
void set_system_up_state(int state, const char *reason = nullptr,
                         const char *file = __builtin_FILE(), int line = __builtin_LINE());

// How far start-up came.
enum system_level : int {
    LEVEL_SERVICES = 2, // they begin
    LEVEL_WATCHDOG = 3, // it runs
    LEVEL_NETWORK = 4,  // it comes
};
int system_up_level();
void set_system_up_level(int level);

// The variables "system_up_state" and "system_up_level".
void system_state_vars_create();

// Safe mode's restart countdown: after 15 minutes without an operator the unit restarts and tries
// to come up normally. Also what safe mode adds to the console.
#pragma once

// Starts the countdown and the commands of safe mode, once; nothing happens outside safe mode.
// Returns `value` outside safe mode, 0 when it started them, 16 when it had before.
int engmode_init(int value);

// Sets the minutes when given some; returns those that are left.
int safe_mode_minutes(const int *minutes);
// Once a minute: one less, and the minutes left.
int safe_mode_minute_tick();

// While a long operation of the console runs, the countdown stands still.
void safe_mode_pause(bool paused);
bool safe_mode_paused();

// An operator is there: the countdown begins anew. Nothing outside safe mode.
void safe_mode_operator_active();

// Version texts of the intermediate boot loader, empty when the unit has no file about it.
struct loader_versions {
    char first[64];
    char second[64];
};
loader_versions engmode_read_loader_version();

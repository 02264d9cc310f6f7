// Write-once: the store is filled once and not overwritten. When it is full, recording pauses or
// goes on, as the user wants; a warning comes first. Both are inputs of the zones, so that alarms
// can follow them.
#pragma once

// Creates the settings, before the stored ones are loaded.
void wonce_vars_create();

// Before recording starts: a unit that was full and paused stays so. Starts the task "WONCE".
void wonce_init();

// A traffic radar on the serial port whose usage is "Radar". Its speeds stand in every picture's
// text, and who drives faster than "radar_speed_limit" becomes one event.
//
// For threads.
#pragma once

// Before the stored settings are read.
void radar_settings_init();
// Starts "RADAR" when a port is for one.
void radar_start();

// 1 while the radar sends messages, else 0; "radar_ready" says the same.
int radar_ready();

// The radar's keys, each with the byte that stands for it.
enum radar_key : int {
    RADAR_LOCK = 2,
    RADAR_TEST,
    RADAR_MODE,
    RADAR_FASTEST,
    RADAR_FRONT,
    RADAR_PLUS,
    RADAR_BLANK,
    RADAR_OPPOSITE,
    RADAR_STANDBY,
    RADAR_MENU,
    RADAR_MINUS,
    RADAR_REAR,
    RADAR_SAME,
    RADAR_SECOND,
};
// Presses one: 1 done, 0 not, -2 the radar isn't ready.
int radar_command(int key);

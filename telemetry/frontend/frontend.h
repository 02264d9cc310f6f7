// Where keys enter the unit: from the network on UDP port 1025, from consoles, alarms and scripts.
// "TLM_IO" reads them all from the pipe "/tool/spipe/tlm", a line "KEY,REMOTE,ADDRESS,PORT" each,
// and steers cameras with them (telemetry/keys). Every keyboard has a camera and speeds of its own.
//
// For threads.
#pragma once

#include <string_view>

// Starts the tasks, after the manager. The settings come with add_telem_frontend_sysvars.
void telem_frontend_start();
void add_telem_frontend_sysvars();

// As if somebody had typed the keys. They stay together, whoever else types. 0, or -1 when they
// can't be taken.
int telem_local_chars_send(std::string_view keys);
// The keyboard was unplugged: what it moves stops.
int telem_local_keyboard_left();
// The same from a keyboard of its own, so that nobody else's camera changes.
enum telem_keyboard : int {
    TELEM_LOCAL = -1,      // the unit's own, and scripts
    TELEM_ALARMS = -2,     // before any guard
    TELEM_NEW_CONSOLE = -3 // and below: telem_new_keyboard
};
int telem_keys_from(int keyboard, std::string_view keys);
int telem_new_keyboard();

// Of the local keyboard: 0 to 15.
void telem_speed_set(int speed);
// The camera that the local keyboard has selected, from 1.
int telem_selected_camera();

// For scripts on units that steer nothing. Always 1.
int telem_unsupported();

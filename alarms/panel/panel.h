// The alarm-panel board on a serial line: inputs, relays, tones, recorded messages, bell, strobe
// and door. Devices have numbers, and some of them are the unit's own. The board is on the port
// whose usage is "Enhanced Communicator".
//
// Any thread; no call waits for the board. What it shall do while its line is cut it does when it
// is back. "COMMS" speaks with it.
#pragma once

#include <cstdint>

enum panel_device : int {
    PANEL_OWN_INPUTS = 1,
    PANEL_OWN_OUTPUT = 2,
    PANEL_RELAYS = 3,
    PANEL_INPUTS = 4,  // 4 to 6: three banks of eight, their tamper contacts in the upper half
    PANEL_AUDIO = 7,   // output n: tone n, its value the loudness
    PANEL_MESSAGE = 8, // outputs 1 to 4: the recorded messages
    PANEL_STU = 9,
    PANEL_AUX = 10, // bell, strobe, power, TA, STU, door LED, door relay
    PANEL_SUPERVISION = 11,
    PANEL_VIRTUAL = 15,
};

// Registers the settings; before the stored ones are read.
void panel_settings_init();
void panel_start();

bool comms_board_is_connected();

// False while the board is away, and until it has told the input: it may answer long after the
// unit's start.
bool comms_input_is_known(int device, int input);
// 0 or 1; negative where there is no such input.
int comms_sense_input(int device, int input);
int comms_report_tamper(int device, int input);
// A change since the last call.
int comms_input_changed(int device, int input);
int comms_tamper_changed(int device, int input);

// As the board has confirmed it.
int comms_output_state(int device, int output);
// Its tones. The newest one sounds; when it ends, the one before goes on.
enum panel_tone : int { TONE_NONE = 0, TONE_EXIT = 1, TONE_ENTRY = 2, TONE_ALARM = 4 };
// While people have time to leave or to enter, and none with each other state. Once the system is
// unset, the alarms that have begun until then are heard no more.
void panel_passage_tone(panel_tone tone, bool is_unset);
// `alarm` is an address of its own, `begin` when it began, in milliseconds since the start. Who
// comes in by an entry route still hears the tone of entering.
void panel_alarm_begins(const void *alarm, std::uint64_t begin, bool is_entry_route);
void panel_alarm_ends(const void *alarm);

// 0, or -1 where there is no such output or no board.
int comms_drive_outputs(int device, std::uint16_t bits);
int comms_drive_output(int device, int output, int value);

// The alarm-panel board on a serial line: inputs, relays, tones, recorded messages, bell, strobe
// and door. Devices have numbers, and some of them are the unit's own.
//
// Any thread; only the drive calls may wait, and only for memory. "COMMS" speaks with the board.
#pragma once

#include <cstdint>

enum panel_device : int {
    PANEL_OWN_INPUTS = 1,
    PANEL_OWN_OUTPUT = 2,
    PANEL_RELAYS = 3,
    PANEL_INPUTS = 4, // 4 to 6: three banks of sixteen
    PANEL_AUDIO = 7,
    PANEL_MESSAGE = 8,
    PANEL_STU = 9,
    PANEL_AUX = 10,
    PANEL_SUPERVISION = 11,
    PANEL_VIRTUAL = 15,
};

bool comms_board_is_connected();

// 0 or 1; negative where there is no such input.
int comms_sense_input(int device, int input);
int comms_report_tamper(int device, int input);
// A change since the last call.
int comms_input_changed(int device, int input);
int comms_tamper_changed(int device, int input);

int comms_output_state(int device, int output);
int comms_drive_outputs(int device, std::uint16_t bits);
int comms_drive_output(int device, int output, int value);

#include "alarms/panel/panel.h"

// Nothing is attached: no input, no output.

bool comms_board_is_connected() {
    return false;
}
int comms_sense_input(int, int) {
    return 0;
}
int comms_report_tamper(int, int) {
    return 0;
}
int comms_input_changed(int, int) {
    return 0;
}
int comms_tamper_changed(int, int) {
    return 0;
}
int comms_output_state(int, int) {
    return 0;
}
int comms_drive_outputs(int, std::uint16_t) {
    return 0;
}
int comms_drive_output(int, int, int) {
    return 0;
}

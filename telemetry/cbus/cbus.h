// The peripheral bus: input boards, relay boards and keyboards on the unit's RS-485 line.
//
// A device is named by its number: 1 to 15 the boards of the alarm panel (alarms/panel), 1001 to
// 1015 their tamper contacts, 32 to 47 keyboards, 96 to 111 input boards, 160 and 161 relay boards,
// 223 to 254 virtual devices, two words in memory for programs and zones. Bits count from 0 to 15.
// A number or bit behind which nothing can stand reads 0, and driving it does nothing.
//
// For threads. Reading never waits. What needs the line waits while the unit looks for its place on
// the bus, in the first seconds after a start.
#pragma once

#include <cstdint>

// Registers the settings; before the stored ones are read.
void cbus_settings_init();
// Starts the bus and returns at once.
void cbus_start();

// ---------------------------------------------------------------- inputs

// Nonzero while the input is active, which on the bus's own boards is an open contact: one whose
// line is cut is open, too. -1 when there is no reading: a board that nobody has heard of, in the
// first two minutes after a start. Then all of its contacts count as open.
int cbus_sense_input(int device, int bit);
// Nonzero when the input has changed since the last call.
int cbus_input_latch_clear(int device, int bit);
// All sixteen as the device has them, or -1. On the bus's own boards a closed contact is 1.
int cbus_inputs_get(int device);

// ---------------------------------------------------------------- outputs

void cbus_drive_output(int device, int bit, int state);
// Writes all sixteen: 1, or 0 when nothing is known of the device yet, which is then asked.
int cbus_relays_write(int device, int word);
// Device 15 only: drives the output, and after `ms` the other way; 0 leaves it. A new pulse
// replaces the one before. 1 when a pulse runs, 0 without one, -1 when refused.
int cbus_drive_pulse(int device, int bit, int state, int ms);
// 1 when the output was last switched on.
int cbus_relay_state_get(int device, int bit);

// Makes an output follow an input, or its opposite, until the link is cleared or replaced. 0 or -1.
int cbus_link_set(int output, int output_bit, int source, int source_bit, int inverted);
int cbus_link_clear(int output, int output_bit);

// ---------------------------------------------------------------- devices

// Nonzero while the device answers, as far as is known.
int cbus_device_status_get(int device);
// Asks it now, which takes up to a second: nonzero when it answers.
int cbus_device_check(int device);

// Both call from the bus's thread, and must not wait for the bus. 0, or -1.
struct cbus_device_change {
    std::uint32_t state; // 1 appeared, 0 removed
    std::uint8_t type;
};
using cbus_device_callback = void (*)(int device, int channel, const cbus_device_change *change);
int cbus_device_change_register(cbus_device_callback callback);

// For each change of the device's inputs that touches the mask; at once when some are set already.
using cbus_input_callback = void (*)(int device, int channel, int inputs, int changed);
int cbus_input_change_register(int device, int mask, cbus_input_callback callback);

// ---------------------------------------------------------------- its traffic

// Writes what passed on the bus lately into a file. 0, or -1 when it can't be written.
int cbus_log_to_file(const char *path);

// ---------------------------------------------------------------- the names that scripts use

inline int cbus_sense_all(int device) {
    return cbus_inputs_get(device);
}
inline int cbus_relay_get(int device, int relay) {
    return cbus_relay_state_get(device, relay);
}
// The input comes first.
inline int cbus_connect(int source, int source_bit, int output, int output_bit, int inverted) {
    return cbus_link_set(output, output_bit, source, source_bit, inverted);
}
inline int cbus_disconnect(int output, int output_bit) {
    return cbus_link_clear(output, output_bit);
}

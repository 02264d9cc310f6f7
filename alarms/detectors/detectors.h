// Detectors: up to 32 alarm contacts, from the unit's own inputs, from boards on the bus or from
// cameras. "ALARM" reads them, leaves out those that are stuck or call too often, and tells the
// zones.
//
// Detectors count from 1; bit n of a mask is detector n + 1. Any thread.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The settings, before the stored ones are read.
void detectors_settings_init();
// Starts "ALARM", which also chooses the first state of the system. After relays and zones.
void detectors_start();

// How contacts are read, as the unit was set up; before the settings.
enum class detector_mode {
    usual,
    raw,      // quickly, and as they are: nothing is omitted
    advanced, // those that are stuck, call often or are tampered with are omitted and reported
};
void detectors_set_mode(detector_mode mode);

std::uint32_t detectors_active(); // as zones see them, pulses extended
std::uint32_t detectors_closed(); // contacts in the alarm condition
std::uint32_t detectors_unread(); // enabled, but their board hasn't told them yet
std::uint32_t detectors_in_tamper();
std::uint32_t detectors_repetitive();
std::uint32_t detectors_stuck();

// As if the contact had changed.
void detectors_simulate(int detector, int value);

// An IP camera, from 1, tells the state of its own alarm inputs.
void alarms_ip_stream_alarm_status_changed(int camera, std::uint32_t alarms);

// A virtual input has changed: output `number` of the virtual device, from 0.
void detectors_virtual_input(int number, bool on);

// For the state of the system: all pulses end; contacts are read anew, and detectors that were
// omitted because they called too often count again. Where people were in until now, it doesn't
// count how often they opened a door.
void detectors_clear_pulses();
void detectors_rescan(bool people_were_in);
// All should have left: a door on their way that is still open alarms anew.
void detectors_look_at_routes();

// A contact by device and number, from 0, as a key switch is read; 0xFFFF is no reading.
int detectors_read_input(int device, int contact);

// "ALARM" looks at the zones again: what they depend on has changed. Those of the mask may have
// been active for a moment. Returns at once.
void detectors_look_at_zones(std::uint32_t shorts = 0);

// The number of the first contact of which there is no reading, from 1; 0 when all answer.
int detectors_test();

// Restores every omitted detector; the code names the cause in the error log.
void detectors_restore_by_cause(std::string_view cause_code);

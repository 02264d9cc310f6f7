// Detectors: up to 32 alarm contacts, from the unit's own inputs, from boards on the bus or from
// cameras. "ALARM" reads them, leaves out those that are stuck or call too often, and tells the
// zones.
//
// Detectors count from 1; bit n of a mask is detector n + 1. Any thread.
#pragma once

#include <cstdint>
#include <string_view>

std::uint32_t detectors_active(); // as zones see them, pulses extended
std::uint32_t detectors_closed(); // contacts in the alarm condition
std::uint32_t detectors_in_tamper();
std::uint32_t detectors_repetitive();
std::uint32_t detectors_stuck();

// As if the contact had changed.
void detectors_simulate(int detector, int value);

// A virtual input has changed: output `number` of the virtual device, from 0.
void detectors_virtual_input(int number, bool on);

// For the state of the system: all pulses end; contacts are read anew.
void detectors_clear_pulses();
void detectors_rescan();

// A contact by device and number, from 0, as a key switch is read; 0xFFFF is no reading.
int detectors_read_input(int device, int contact);

// Restores every omitted detector; the code names the cause in the error log.
void detectors_restore_by_cause(std::string_view cause_code);

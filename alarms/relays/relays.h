// Relays: the unit's own, those of boards on the peripheral bus, and named devices that other
// services add. Ten global outputs follow the state of the system onto relays of the installer's
// choice.
//
// Any thread, once "relays" has started. Relays count from 1.
#pragma once

#include "runtime/numbers/numbers.h"

#include <cstdint>
#include <string>

// The settings, before the stored ones are read; later the relays, which are off then.
void relays_settings_init();
void relays_start();

// What drives an output of a device, from 0. 0 or a negative status. May wait.
using relay_drive_function = int (*)(void *device, int output, bool on);

struct relay_device {
    std::string name;
    std::string description = "Ext relay";
    std::string host;
    int outputs = 0;
    relay_drive_function drive = nullptr;
    void *device = nullptr;
    // The same for `work_named_relay`, where only the device knows which outputs rest closed.
    relay_drive_function work = nullptr;
};
// The count of outputs; 0 before the start, -1 when the device is there, -2 when its host changed.
// To be called again whenever a device elsewhere can be reached again.
// "wdog" is there from the start; the IP watchdog adds what drives it.
int relay_add_device(const relay_device &device);

// Drives an output, from 0, after `delay_ms`, and the other way after `pulse_ms` more (0: stays).
// 0, or -1 when there is no such output, or no room to end the pulse. What was still to come for
// the output is forgotten.
[[nodiscard]] int drive_named_relay(const std::string &device, int output, bool on,
                                    std::uint32_t pulse_ms = 0, std::uint32_t delay_ms = 0);

// The same for a relay by its number, through all boards.
int relay_set(int relay, bool on, std::uint32_t pulse_ms = 0, std::uint32_t delay_ms = 0);

// The same for alarms of zones: a relay works for as long as they need it, and then rests. Those
// that rest closed (`zone_relay_norm_closed`) open meanwhile. For everybody else on is on.
[[nodiscard]] int work_named_relay(const std::string &device, int output, bool works,
                                   std::uint32_t pulse_ms = 0, std::uint32_t delay_ms = 0);
int relay_work(int relay, bool works, std::uint32_t pulse_ms = 0, std::uint32_t delay_ms = 0);
mask64 relay_states();

// Whoever keeps relays on tells which: neither the end of a pulse nor a global output switches them
// off then. Called with the relays locked, so it must not drive any. The second one is for outputs,
// from 0, of devices elsewhere: those are switched on again when their device was away.
void relays_ask_before_release(bool (*is_needed)(int relay));
void relays_ask_before_release_elsewhere(bool (*is_needed)(const std::string &device, int output));
// Whether any of them does, a global output, or a pulse that isn't over. To be asked before a relay
// is switched off because it has served its purpose.
bool relay_is_needed(int relay);
bool named_relay_is_needed(const std::string &device, int output);

// ---------------------------------------------------------------- global outputs

enum global_relay : int {
    GRELAY_ALARM,
    GRELAY_MOTION,
    GRELAY_FAULT,
    GRELAY_STATE,
    GRELAY_DOOR,
    GRELAY_OVERRIDE,
    GRELAY_CAMERA_MASKING,
    GRELAY_HEALTH,
    GRELAY_NO_HEALTH,
    GRELAY_DRIVE_FAULT,
    GRELAY_COUNT,
};
// Returns at once.
void grelay_set(int output, bool on);
// Whether one of them keeps the relay on.
bool grelay_needs(int relay);

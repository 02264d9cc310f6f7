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

// What an output is told. With `is_work` it works or rests: `on` is what that means for a relay of
// this unit, elsewhere only its own unit knows. A reminder tells what is known there, unless that
// unit has restarted.
struct relay_order {
    bool on = false, is_work = false, is_reminder = false;
    bool operator==(const relay_order &) const = default;
};
// Drives an output of a device, from 0. 0 or a negative status. May wait.
using relay_drive_function = int (*)(void *device, int output, relay_order order);

struct relay_device {
    std::string name;
    std::string description = "Ext relay";
    std::string host;
    int outputs = 0;
    relay_drive_function drive = nullptr;
    void *device = nullptr;
};
// The count of outputs; 0 before the start, -1 when the device is there, -2 when its host changed.
// To be called again whenever a device elsewhere can be reached again.
// "wdog" is there from the start; the IP watchdog adds what drives it.
int relay_add_device(const relay_device &device);

// ---------------------------------------------------------------- whoever needs a relay holds it

struct relay_id {
    std::string device; // "" or "local": by number, through all boards
    int number = 0;     // from 1

    bool is_by_number() const;
};
// Relays that rest closed (`zone_relay_norm_closed`) open to work.
enum class relay_use { is_on, is_off, works };

// The relay is so for as long as somebody holds it; where they differ, the latest one counts. `who`
// is an address of the holder's own. 0, or -1 when it can't be driven: he holds it all the same,
// and it follows once its device is there.
int relay_hold(const relay_id &relay, const void *who, relay_use use, std::uint32_t delay_ms = 0);
// It goes back, unless another one holds it or a pulse goes on. Never waits. Also for those who
// don't know whether they still hold it.
void relay_release(const relay_id &relay, const void *who, relay_use use);
// He holds none any more; they stay as they are.
void relay_forget(const void *who);
bool relay_is_held(const relay_id &relay, const void *who = nullptr); // by anybody without `who`
bool relay_is_on(const relay_id &relay); // as it was told last, also where it can't be reached
bool relay_rests_closed(int relay);      // for zones, or for a global output in use
// What ends by itself needs no holder. 0 or -1, as below.
int relay_work_for(const relay_id &relay, std::uint32_t pulse_ms, std::uint32_t delay_ms = 0);

// ---------------------------------------------------------------- orders by hand, and by scripts

// Drives an output, from 0, after `delay_ms`, also against those who hold it. After `pulse_ms` more
// (0: it stays) it goes to what they want, without any the other way.
// 0, or -1 when there is no such output, or it can't be driven. What was still to come for the
// output is forgotten, unless this is a pulse.
[[nodiscard]] int drive_named_relay(const std::string &device, int output, bool on,
                                    std::uint32_t pulse_ms = 0, std::uint32_t delay_ms = 0);

// The same for a relay by its number, through all boards.
int relay_set(int relay, bool on, std::uint32_t pulse_ms = 0, std::uint32_t delay_ms = 0);
mask64 relay_states();

// `zone_relay_norm_closed` has changed for it.
void relay_turn_round(int relay);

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
// Returns at once. Who has switched its relay off by hand did so for what was there: whatever
// `is_new` has it driven again, though the output was on.
void grelay_set(int output, bool on, bool is_new = false);

// What the parts of this module share.
#pragma once

#include "alarms/relays/relays.h"

#include <optional>
#include <vector>

namespace relays {

std::vector<relay_device> devices();
std::optional<relay_device> find_device(const std::string &name);

// The relays that there are now; boards on the bus come and go.
mask64 present();
void look_for_boards();
// Of the unit itself, or of the panel's board where there is one.
int own_relays();
// The relay, from 1, that an output of a device is; 0 for other devices.
int number_of(const std::string &device, int output);
bool is_needed_elsewhere(int relay); // than by global outputs

// "NR_PULSE" has something to do: settings and global outputs only note what they want.
void wake();

void create_global_settings();
void follow_globals(); // for "NR_PULSE"

// The outputs that tell of failures.
void create_fault_settings();
void watch_faults();

void create_relay_settings();
void serve_relay_settings(); // for "NR_PULSE"

int drive_own(int output, bool on); // from 0

void add_commands();

} // namespace relays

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
// Once since the start, which takes seconds where there are none.
bool has_looked_for_boards();
// For whoever wants a relay that isn't known yet: waits until boards have been looked for once
// since the start. False when there is nothing new.
bool await_boards();
std::optional<relay_device> await_device(const std::string &name);
// Of the unit itself, or of the panel's board where there is one.
int own_relays();
// The relay, from 1, that an output of a device is; 0 for other devices.
int number_of(const std::string &device, int output);
struct place {
    std::string device;
    int output = 0;

    bool operator<(const place &other) const;
};
std::optional<place> place_of(int relay);    // from 1
bool is_built_in(const std::string &device); // though its outputs are no relays

// A panel's relays take the place of the unit's own, and those of boards get other numbers: what is
// held, and what rests closed, goes on where its number says now.
void move_to_panel();

// As `relay_hold`, for those who mustn't wait: "NR_PULSE" drives it.
void hold_soon(const relay_id &relay, const void *who, relay_use use);

// "NR_PULSE" has something to do: settings and global outputs only note what they want.
void wake();

void create_global_settings();
// The relay `again`, from 1, is told once more what they want: it rests the other way from now on,
// or somebody has switched it by hand.
void follow_globals(int again = 0);
void tell_panel(); // for "NR_PULSE"

// The outputs that tell of failures.
void create_fault_settings();
void watch_faults();
// For "NR_PULSE": a failed one that is switched off doesn't count.
void follow_cameras(int newly_failed = 0);

// Outputs of other units that a holder or a pulse keeps on are named in a file: after a power cut
// they are released.
void start_keeping();
void note_kept(const std::string &device, int output, bool is_kept);
void release_after_start(const std::string &device, int output);

void create_relay_settings();
void serve_relay_settings(); // for "NR_PULSE"

int drive_own(int output, bool on); // from 0

void add_commands();

} // namespace relays

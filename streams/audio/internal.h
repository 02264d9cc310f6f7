// Inside streams/audio.
#pragma once

#include "streams/audio/audio.h"
#include "vout/aci/aci.h"

#include <cstdint>

namespace audio {

// The volume that the setting gives every output.
int play_volume();
// Sends one request to every channel of a kind that there is.
void tell_channels(aci_direction direction, int request, int value);

// On the servant, once the caller has let go of the variables: the settings go to the chip.
void apply_soon();
// The same for a wish by "message_radio".
void play_soon(int message);

// The volume of messages that have a folder of their own.
int message_volume();

// A message by hand, which gives way to those of the unit.
int play_test_message(int number);

void add_commands();
// Before any alarm can be raised.
void serve_alarms();

bool is_there(std::uint64_t channels, int channel);
// Whose channel it is, by "aud_input_mode" and "aud_output_mode".
enum class usage { local = 1, network = 2 };
usage usage_of(aci_direction direction, int place);

} // namespace audio

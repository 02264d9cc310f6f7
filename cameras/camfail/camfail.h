// Which cameras have failed: a camera without signal is noticed, told to everybody who follows it,
// and comes back by itself.
//
// Cameras count from 1, and those of indexes from 0. Any thread may call.
#pragma once

#include "runtime/numbers/numbers.h"

#include <cstdint>

// Creates the settings. Before "stored settings".
void camfail_init();
// Begins to follow the camera inputs, after them.
void failhand_start();

// ---------------------------------------------------------------- failures

// Failed cameras that are switched on.
mask64 camfail_get_mask();
// Somebody found that the camera fails or works. A camera that works again counts as failed until
// it was found working a second after it was last found failing.
void camfail_set_state(int index, bool failed, const char *reporter);

// What the lowest three flags of a failed picture say.
const char *camfail_reason(std::uint32_t flags);

// Called with each change, from the thread that reports it. Stays for good.
using camfail_listener = void (*)(int camera, bool failed);
void camfail_add_listener(camfail_listener listener);

// Each service sets its own entry when it starts.
struct camfail_services {
    void (*count)(bool failed) = [](bool) {};                         // for network management
    void (*signal_output)(int index, bool failed) = [](int, bool) {}; // at the back of the unit
};
extern camfail_services camfail_calls;

// Cameras of the network take their time. Each has a task that sends what is for it, one after the
// other, so that one that doesn't answer, or wants pauses, holds up nobody else's keys.
#pragma once

#include "telemetry/protocols/protocols.h"

#include <functional>
#include <string>

struct tlm_errand {
    std::function<void()> run; // may wait
    // What it tells the whole state of. While it waits it gives way to a newer one, which always
    // finds room, as a stop must. Empty: it stays in its turn.
    std::string state = {};
};
// TLM_SUCCESS, TLM_OUT_QUEUE_FULL or TLM_INIT_FAIL. Called by operations.
int tlm_run_errand(const tlm_camera &camera, tlm_errand errand);

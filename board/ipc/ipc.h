// Messages between the unit's processor and the coprocessor's cores, through rings in shared
// memory.
//
// Sending works in every context; a sender waits with interrupts masked while a ring is full.
// Received messages are handled in their ring's interrupt or its deferred routine, so handlers must
// not wait.
#pragma once

#include "platform/dsp/protocol.h"

#include <cstdint>

// Describes a ring of `slots` 32-byte slots at a bus address. -1 when the count isn't a power of
// two.
int ipc_register_ring(unsigned ring, std::uint32_t slots, std::uint32_t base);

// Starts the exchange over the registered rings and pings both cores; they answer once they run.
// -1 without a ring to each core.
int ipc_init();

// The target is a core; the unit itself handles a message before the call returns. -1 when there is
// no such core or no ring to it.
int ipc_send(dsp::message_kind kind, unsigned target, const dsp::message &content);

// Who gets the request address of a core's call, in a deferred routine, and of a completed one, in
// an interrupt.
using ipc_handler = void (*)(std::uint32_t request);
void ipc_set_call_handler(ipc_handler handler);
void ipc_set_completion_handler(ipc_handler handler);

enum ipc_state : std::uint32_t { IPC_SILENT = 0, IPC_PINGED = 1, IPC_ANSWERED = 2 };
struct ipc_core_status {
    std::uint32_t round_trip; // of the last ping, in counts of the free-running counter
    std::uint32_t state;
};
ipc_core_status ipc_status(unsigned core);

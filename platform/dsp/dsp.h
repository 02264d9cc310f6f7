// The coprocessor: two cores, DSP and SAP, that answer the unit's messages and remote calls.
//
// The unit reaches it only through registers and shared memory (protocol.h). It wakes up when the
// unit releases it, checks the firmware that was loaded for it, and then serves the calls of
// calls/table.cpp on a thread of its own. It never takes the unit's locks nor masks interrupts:
// the unit spins on a full ring with interrupts masked until a slot is free.
#pragma once

#include "platform/dsp/protocol.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace dsp {

// Plugs the mailboxes and the control registers into the chip. Does nothing when called again.
void attach();

// ---------------------------------------------------------------- firmware

// Magic, length, interface version, sum of the words before it.
inline constexpr std::size_t firmware_size = 16;
using firmware = std::array<std::uint8_t, firmware_size>;

// The image that the unit carries; a core that finds anything else at its start address stays
// silent.
firmware make_firmware(std::uint32_t version = interface_version);

// ---------------------------------------------------------------- for tests

// What becomes of a request.
struct fate {
    std::int64_t delay_ms = 0; // it is served this much later; others overtake it
    bool lost = false;         // it is never answered
    bool refused = false;      // it comes back as a message that nobody serves
};
using fate_rule = fate (*)(std::span<const std::byte> request);

// Null: every request is served at once.
void set_fate_rule(fate_rule rule);

} // namespace dsp

// The disks that the unit knows, and what comes in for them.
#pragma once

#include "drives/aoe/disk.h"

#include <span>

namespace aoe {

// On a port's own thread.
void take_frame(port &from, std::span<const std::uint8_t> received, const lan::mac &sender);
bool ask_everybody(port &own);    // false when it can't be asked now
void look_after_disks(port &own); // once a second

// Starts the thread that gets to know new disks.
void start_recognition();

} // namespace aoe

// What the machine file's "boards" plugs into the line of the peripheral bus: an input board at
// address 96 and a relay board at 160, whose contacts and relays are files
// (machine::read_switches).
#pragma once

#include "platform/chip/uart.h"

namespace busline {

// Starts the thread that plays them, for as long as the program runs.
void connect_boards(chip::uart &port);

} // namespace busline

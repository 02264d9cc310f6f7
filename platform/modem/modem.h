// A telephone modem at a serial port, with this machine as the telephone network: its number is a
// local TCP port, and it dials others by theirs.
#pragma once

#include "platform/chip/uart.h"

namespace modem {

// Starts the modem's thread, for as long as the program runs. `name` is for messages.
void connect(chip::uart &port, int number, const char *name);

} // namespace modem

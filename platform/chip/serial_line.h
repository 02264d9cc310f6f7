// The far end of a serial port: what the machine file says is plugged in.
#pragma once

#include "platform/chip/uart.h"
#include "platform/machine/machine.h"

#include <cstdint>
#include <functional>
#include <span>

namespace chip {

// Starts the thread that moves the line's bytes, for as long as the program runs. `name` is for
// messages. Characters arrive no faster than the port's baud rate has them; what the unit sends
// goes out at once, and is lost, as on a wire, when nobody takes it. A device on the same wire
// overhears it.
using serial_listener = std::function<void(std::span<const std::uint8_t> bytes)>;
void connect_serial_line(uart &port, const machine::serial_line &line, const char *name,
                         serial_listener overhears = {});

} // namespace chip

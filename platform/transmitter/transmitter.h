// The board's HDMI transmitter, if the machine file names one, and the monitor that is plugged into
// it.
//
// The monitor is the file "monitor.edid" in the unit's folder: what it says of itself, in blocks of
// 128 bytes. Moved away, the monitor is unplugged.
#pragma once

#include <cstddef>
#include <span>
#include <string_view>

namespace transmitter {

// Plugs the chip that `[monitor] transmitter` names into the board's I2C bus, before it is used.
void attach();

// The same for tests, which plug monitors in themselves. "AD7523" or "AD9889".
void attach(std::string_view chip);
void plug_monitor(std::span<const std::byte> edid); // empty: unplugs it

// What the driver has written.
unsigned register_value(unsigned number);

} // namespace transmitter

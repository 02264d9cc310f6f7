// The WM8750, the board's sound chip, as far as its driver can tell: it takes registers.
#pragma once

namespace soundchip {

// Plugs it into the board's I2C bus, before it is used.
void attach();

// What the driver has written; the chip itself can't be read.
int register_value(int number);

} // namespace soundchip

// What the parts of the chip share among themselves.
#pragma once

#include "platform/chip/chip.h"

namespace chip {

// The bytes behind addresses 0 to memory_end: registers without a model and the memory, in one
// mapping that Linux backs page by page when it is touched.
std::byte *address_space();

} // namespace chip

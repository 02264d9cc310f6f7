// The numbers by which users call cameras, where these differ from the unit's own count.
#pragma once

#include "runtime/numbers/numbers.h"

#include <cstdint>
#include <span>

namespace vidfncs {

struct alias_range {
    mask64 cameras = 0;
    int first = 0;
    int last = 0;
};

// Numbers the cameras of the mask from `first` on, the others 0. Returns the last number given.
int number_cameras(mask64 cameras, int first, std::span<std::int32_t> aliases);
// Which cameras have an alias, and between which numbers.
alias_range range_of(std::span<const std::int32_t> aliases);

} // namespace vidfncs

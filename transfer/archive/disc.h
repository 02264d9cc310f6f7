// Inside transfer/archive: the disc writer, as pages ask about it.
#pragma once

#include <cstdint>

namespace archives {

enum disc_flags : std::uint32_t {
    DISC_LOADED = 1,
    DISC_WRITABLE = 2,
    DISC_BLANK = 4,
    DISC_IS_DVD = 8
};
struct disc_state {
    std::uint32_t flags = 0;
    std::uint32_t capacity = 0; // KiB that a blank one has
};
disc_state look_at_disc(int patience = 0); // seconds for one that was just put in
bool eject_disc();
std::uint32_t disc_percent(); // of what is being burnt or compared

} // namespace archives

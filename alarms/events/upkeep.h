// Inside alarms/events: the thread "dbaseCLN", which expires events whose pictures are gone, takes
// them out at night and lets the file grow.
#pragma once

#include <cstdint>

enum upkeep_work : std::uint32_t {
    UPKEEP_CLEAN = 1,
    UPKEEP_GROW = 2,
    UPKEEP_ERASED = 4, // the store has erased video
    UPKEEP_RESET = 8,
};
void upkeep_start();
// Never waits.
void upkeep_wake(upkeep_work work);

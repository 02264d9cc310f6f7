// The unit's clock: seconds since 1970, UTC, which every context reads with timer_wall_seconds.
// Here it is set, and compared with the real-time clock once a minute.
//
// For threads.
#pragma once

#include <cstdint>

// Takes the real-time clock's time; from now on the seconds run. Once, after the timers.
void clock_start();

// Sets this clock and the real-time clock.
void clock_set(std::uint32_t seconds);

// Follows the real-time clock where the two differ by more than a second.
void clock_compare();

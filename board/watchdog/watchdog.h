// The watchdog in two layers. The unit's own count of milliseconds is topped up once a second by
// the thread "SEC_TICK" and counted down by the clock: when threads no longer get to run, it runs
// out, the reason is stored and the unit restarts in an orderly way. Behind it stands the
// hardware's watchdog, which the clock feeds: it resets a unit whose interrupts have stopped.
//
// For threads, except where it says otherwise.
#pragma once

#include <cstdint>

// Starts both. Once; the timers must run.
void wdog_start();

// Around long flash operations: disables the hardware's watchdog, and says 1 when it was enabled
// and is to be enabled afterwards. Any context.
int wdog_disable();
void wdog_enable();

// The unit has 15 seconds, or 15 minutes, before the next top-up is due. Any context.
void wdog_set_countdown_15000();
void wdog_set_countdown_900000();

// Lets the count run out now, with a reason for the halt record. Any context.
void wdog_restart(std::uint32_t reason);

// The next start is in safe mode, as an operator asked. 0.
int wdog_force_engmode();

// Resets the unit through the hardware's watchdog. Any context.
[[noreturn]] void hw_restart();

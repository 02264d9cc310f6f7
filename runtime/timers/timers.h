// Software timers, functions called on every millisecond and functions called once a second.
//
// Everything here counts milliseconds, also what is called ticks: those of OS_SLEEP and of the
// other waits are 10 ms long. Any context may start and cancel. Callbacks marked for the interrupt,
// tick hooks and second-change hooks run in interrupt context and must not wait; the others run one
// after the other in a deferred routine, and the once-a-second callbacks in the thread "SEC_TICK",
// where they may.
#pragma once

#include <cstdint>

// Creates the module's objects; does nothing when called again.
void timer_init();

// ---------------------------------------------------------------- the count

std::uint32_t timer_get_ticks();
std::uint64_t timer_get_ticks64();

// Deadlines survive the count's wrap-around.
std::uint32_t timer_deadline(std::uint32_t ms);
bool timer_deadline_passed(std::uint32_t deadline);
std::uint32_t timer_ticks_since(std::uint32_t then);

// ---------------------------------------------------------------- timers
//
// A timer of n ms runs out in the (n + 1)th millisecond after its start, so never early, and one
// that reloads every reload + 1 ms.

using timer_callback = void (*)(void *argument);

// The caller's description of a timer; its address identifies the running timer later on.
struct timer_record {
    std::int32_t ticks = 0;
    timer_callback callback = nullptr;
    void *argument = nullptr;
    bool in_interrupt = false;
    std::int32_t reload = 0; // 0: once
};

// 0, or -1 when all 200 timers are taken.
int timer_start(const timer_record *timer);
bool timer_is_running(const timer_record *timer);
// 0, or -1 when it's neither running nor suspended and no call of it was still to come.
//
// On return its callback doesn't run and won't, so that the argument may go: a thread waits for one
// that runs at this moment, and so must hold no lock that it takes. Routines, and whoever has
// interrupts masked, can't wait for that.
int timer_cancel(const timer_record *timer);
// The same for a timer with both: 0, or 1 when there is none.
int timer_cancel_callback(timer_callback callback, void *argument);
int timer_suspend(const timer_record *timer);
int timer_resume(const timer_record *timer);
int timer_update_reload(const timer_record *timer);

// Calls the function once, from the deferred routine.
int timer_call_after(std::int32_t ms, timer_callback callback, void *argument);

// Threads only.
void timer_sleep_ticks(std::int32_t ms);

// ---------------------------------------------------------------- regular calls
//
// 0 done, 1 table full or not registered, 2 before timer_init.

int timer_add_tick_callback(void (*function)());
int timer_remove_tick_callback(void (*function)());

using timer_second_isr = void (*)(std::uint32_t seconds, void *argument);
int timer_add_second_isr_callback(timer_second_isr function, void *argument);

using timer_second_callback = void (*)(std::uint32_t seconds, void *data);
int timer_add_second_callback(timer_second_callback function, void *data, std::uintptr_t word,
                              const char *name);
// Doesn't wait for a call that is being made, which "SEC_TICK" may end later.
int timer_remove_second_callback(timer_second_callback function, void *data);
// 0 while "SEC_TICK" runs a callback, whose word and name it fills in; else -1.
int timer_second_callback_current(std::uintptr_t *word, const char **name);

// The wall clock, UTC since 1970. The clock service sets it, then it runs by itself; 0 stops it,
// and nothing happens once a second while it stands.
void timer_set_wall_seconds(std::uint32_t seconds);
std::uint32_t timer_wall_seconds();
// The second of a moment that timer_get_ticks64 gave. These seconds begin where the count's
// thousands do, up to half a second beside the clock's, so that a time made of both never jumps.
std::uint32_t timer_wall_seconds_at(std::uint64_t count);

// Runs the function from the timers' deferred routine as soon as possible; for code that may hold
// interrupts masked. 0, or 1 when the ring is full.
int timer_defer(timer_callback callback, void *argument);

// Interrupts with their deferred routines, the tick clock, sleeping, OS timers, the scheduler lock
// and the orderly restart of the unit.
#pragma once

#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <cstdint>

// ---------------------------------------------------------------- ticks and sleep

inline constexpr int os_ms_per_tick_value = 10;
constexpr int os_ticks_per_second() {
    return 1000 / os_ms_per_tick_value;
}
constexpr int os_ms_per_tick() {
    return os_ms_per_tick_value;
}

// Ticks of 10 ms since the unit started.
std::int64_t os_current_time();

// Threads only; elsewhere it returns at once and says so in the log.
void OS_SLEEP(std::int64_t ticks);
void os_sleep_for(std::int64_t seconds, std::int64_t nanoseconds);

void os_scheduler_lock();
void os_scheduler_unlock();

// ---------------------------------------------------------------- interrupts

// The service routine runs with interrupts masked and hands work to the deferred routine, which
// may post, set flags and send without waiting, but must not wait.
struct os_interrupt {
    unsigned vector = 0; // os_no_vector: only its deferred routine is used
    void (*service)(os_interrupt *interrupt) = nullptr;
    void (*deferred)(os_interrupt *interrupt, std::uint32_t posts) = nullptr;
    void *data = nullptr;
    kernel::deferred_routine kernel_routine;
    char name[os_name_size] = {};
};

inline constexpr unsigned os_no_vector = ~0U;

int OS_INTERRUPT_CREATE(os_interrupt *interrupt, const char *name, unsigned vector, int priority,
                        void (*service)(os_interrupt *),
                        void (*deferred)(os_interrupt *, std::uint32_t), void *data);
int os_interrupt_attach(os_interrupt *interrupt);
int os_interrupt_detach(os_interrupt *interrupt);
int os_interrupt_delete(os_interrupt *interrupt);
void os_interrupt_mask(unsigned vector);
void os_interrupt_unmask(unsigned vector);
void os_interrupt_acknowledge(unsigned vector);
void os_interrupt_configure(unsigned vector, bool level, bool up);

// Asks for one run of the deferred routine; posts before it runs coalesce. 0 or -1.
int OS_INTERRUPT_POST_HISR(os_interrupt *interrupt);

// ---------------------------------------------------------------- OS timers

struct os_timer {
    std::uint32_t magic = 0;
    timer_record record;
    char name[os_name_size] = {};
};

enum os_timer_mode { OS_TIMER_IN_INTERRUPT = 1, OS_TIMER_DEFERRED = 2 };

// `initial` and `reload` count milliseconds, as all software timers do.
int OS_TIMER_CREATE(os_timer *timer, const char *name, timer_callback callback, void *argument,
                    std::int32_t initial, std::int32_t reload, bool start_now, int mode);
int os_timer_start(os_timer *timer);
int os_timer_stop(os_timer *timer);
int os_timer_reset(os_timer *timer, timer_callback callback, void *argument, std::int32_t initial,
                   std::int32_t reload, bool start_now, int mode);
int os_timer_delete(os_timer *timer);

// ---------------------------------------------------------------- the rest

// 1 while something can be sent to the socket's peer. net/sockets knows when to give up one who has
// closed his side.
int OS_SOCK_IS_CONNECTED(int socket);

// Arms the hardware watchdog and calls the board's restart, which doesn't return.
[[noreturn]] void os_restart();
void os_set_board_restart(void (*arm_watchdog)(), void (*restart)());

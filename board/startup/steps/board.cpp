/*
 * Marks how far the start has come and starts the board's own services between those marks. The
 * levels rise first with the services, then with the watchdog; the state "system up" is set near
 * the end.
 */
#include "board/startup/steps/steps.h"

#include "board/monitor/monitor.h"
#include "board/sdhost/sdhost.h"
#include "board/systemstate/systemstate.h"
#include "board/watchdog/watchdog.h"
#include "platform/kernel/process.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

void begin_services() {
    OS_THREAD_YIELD();
    set_system_up_level(LEVEL_SERVICES);
}

void start_card_slots() {
    // The slots are initialised inside the argument: without this log line they would not be.
    log_printf(LOG_DEBUG, "MAIN: %d SD slots supported\n", sd_host_init());
}

void start_watchdog() {
    log_printf(LOG_DEBUG, "MAIN: Init watchdog\n");
    set_system_up_level(LEVEL_WATCHDOG);
    wdog_start();
}

void announce_watchdog() {
    log_printf(LOG_DEBUG, "MAIN: run watchdog\n");
}

void announce_system_up() {
    kernel::process_need_threads(false);
    set_system_up_state(SYSTEM_UP, "system up");
}

void start_system_monitor() {
    timer_add_second_callback(system_monitor, nullptr, 0, "main.c");
    guard_connections();
}

#include "runtime/interrupts/interrupts.h"

#include "runtime/logger/logger.h"

namespace {

void sleep_ms(std::int64_t ms) {
    const os_context context = OS_CURRENT_CONTEXT();
    if (context == OS_CONTEXT_THREAD) return kernel::thread_sleep(ms);
    log_printf(LOG_DEBUG, "OS_SLEEP at bad context (%d)\n", context);
}

} // namespace

std::int64_t os_current_time() {
    return kernel::now_ms() / os_ms_per_tick();
}

void OS_SLEEP(std::int64_t ticks) {
    sleep_ms(ticks * os_ms_per_tick());
}

void os_sleep_for(std::int64_t seconds, std::int64_t nanoseconds) {
    sleep_ms(seconds * 1000 + (nanoseconds + 999'999) / 1'000'000);
}

void os_scheduler_lock() {
    kernel::scheduler_lock();
}
void os_scheduler_unlock() {
    kernel::scheduler_unlock();
}

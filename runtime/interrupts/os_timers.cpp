#include "runtime/interrupts/interrupts.h"

#include "runtime/assertions/assertions.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/names.h"

namespace {

constexpr std::uint32_t valid_timer = 0x31121969;

int set_up(os_timer &timer, timer_callback callback, void *argument, std::int32_t initial,
           std::int32_t reload, bool start_now, int mode) {
    OS_ASSERT(mode == OS_TIMER_IN_INTERRUPT || mode == OS_TIMER_DEFERRED, mode);
    timer_init();
    timer_cancel(&timer.record); // it may still run as it was
    timer.record = {.ticks = initial,
                    .callback = callback,
                    .argument = argument,
                    .in_interrupt = mode == OS_TIMER_IN_INTERRUPT,
                    .reload = reload};
    timer.magic = valid_timer;
    return start_now ? os_timer_start(&timer) : 0;
}

} // namespace

int OS_TIMER_CREATE(os_timer *timer, const char *name, timer_callback callback, void *argument,
                    std::int32_t initial, std::int32_t reload, bool start_now, int mode) {
    os_set_name(timer->name, name,
                "OS_TIMER_CREATE: Name (%s) longer than %d characters.. truncating\n");
    return set_up(*timer, callback, argument, initial, reload, start_now, mode);
}

int os_timer_start(os_timer *timer) {
    if (timer->magic != valid_timer) return -1;
    kernel::interrupt_mask masked;
    return timer_is_running(&timer->record) ? 0 : timer_start(&timer->record);
}

int os_timer_stop(os_timer *timer) {
    if (timer->magic != valid_timer) return -1;
    timer_cancel(&timer->record); // it may have stopped by itself
    return 0;
}

int os_timer_reset(os_timer *timer, timer_callback callback, void *argument, std::int32_t initial,
                   std::int32_t reload, bool start_now, int mode) {
    if (timer->magic != valid_timer) {
        log_printf(LOG_ERROR,
                   "OS_TIMER_CREATE: Attempting to reset timer that was not previously created\n");
        return -1;
    }
    return set_up(*timer, callback, argument, initial, reload, start_now, mode);
}

int os_timer_delete(os_timer *timer) {
    const int status = os_timer_stop(timer);
    timer->magic = 0;
    return status;
}

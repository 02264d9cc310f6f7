#include "board/watchdog/watchdog.h"

#include "board/bootwords/bootwords.h"
#include "board/rtc/rtc.h"
#include "platform/chip/chip.h"
#include "platform/chip/map.h"
#include "platform/kernel/kernel.h"
#include "runtime/assertions/assertions.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <algorithm>

namespace {

// The hardware's registers, each behind the key, and what they take.
enum reg : std::uint32_t { key = 0, control = 4, count = 8, has_bitten = 12 };
constexpr std::uint16_t right_key = 0xaacc;
constexpr std::uint32_t turn_on = 14;
constexpr std::uint32_t turn_off = 4;
constexpr std::uint32_t twenty_seconds = 48'000'000 / 1000 * 20;

constexpr std::int32_t full_count = 299'999;
constexpr std::int32_t feed_every_ms = 1000;
constexpr std::int64_t longest_step_ms = 1000;
constexpr std::uint32_t expired = 1; // bit of the event group
constexpr std::uint32_t code_watchdog = 201;
constexpr int error_no_deferred_routine = 103;

struct {
    bool started = false;
    os_event_flags events;
    os_thread_record thread;
    os_interrupt deferred;
    // With interrupts masked.
    std::int32_t left = full_count;
    std::int32_t until_fed = feed_every_ms;
    std::int64_t counted_to = 0; // on the kernel's clock
    std::uint32_t reason = 0;
    bool ran_out = false;
    bool is_restarting = false; // feeding the hardware now would put the restart off for ever
} dog;

void write_register(reg place, std::uint32_t value) {
    kernel::interrupt_mask masked; // nothing may come between the key and the write
    chip::write16(chip::watchdog_base + key, right_key);
    chip::write32(chip::watchdog_base + place, value);
}

std::uint32_t read_register(reg place) {
    return chip::read32(chip::watchdog_base + place);
}

void set_countdown(std::int32_t ms) {
    kernel::interrupt_mask masked;
    dog.left = ms;
}

// ---------------------------------------------------------------- what runs regularly

// A longer count that somebody asked for stays, and so does the end.
void top_up(std::uint32_t, void *) {
    kernel::interrupt_mask masked;
    if (dog.left > 0) dog.left = std::max(dog.left, full_count);
}

// A unit that was stopped for a while gets all its ticks at once, before its threads can top up:
// they count as one step.
void count_down() {
    const std::int64_t now = kernel::now_ms();
    const auto step = static_cast<std::int32_t>(std::min(now - dog.counted_to, longest_step_ms));
    dog.counted_to = now;
    dog.until_fed -= step;
    if (dog.until_fed <= 0 && !dog.is_restarting) {
        dog.until_fed = feed_every_ms;
        write_register(count, twenty_seconds);
    }
    dog.left = std::max(dog.left - step, 0);
    if (dog.left > 0 || dog.ran_out) return;
    dog.ran_out = true;
    OS_INTERRUPT_POST_HISR(&dog.deferred);
}

void wake_task(os_interrupt *, std::uint32_t) {
    if (os_event_flag_set(&dog.events, expired, OS_EVENT_OR) != 0)
        log_printf(LOG_DEBUG, "WDOG: failed to set WATCHDOG event flag\n");
}

void wait_for_the_end(std::intptr_t, void *) {
    std::uint32_t events = 0;
    while (OS_EVENT_FLAG_WAIT(&dog.events, expired, OS_EVENT_ALL | OS_EVENT_CONSUME, &events) != 0)
        log_printf(LOG_DEBUG, "WDOG: Warning, error on event flag wait\n");
    log_printf(LOG_DEBUG, "WDOG: watchdog error handler\n");
    boot_word_write(BOOT_WORD_SHUTDOWN_CODE, code_watchdog);
    boot_store_halt(dog.reason != 0 ? dog.reason : code_watchdog, rtc_read_secs_ms(nullptr));
    OS_SLEEP(os_ticks_per_second());
    os_restart();
}

// The hardware resets without a word: what it did is noted at the next start.
void note_hardware_reset() {
    if (read_register(has_bitten) == 0) return;
    write_register(has_bitten, 0);
    boot_word_write(BOOT_WORD_SHUTDOWN_CODE, code_watchdog);
    boot_store_halt(code_watchdog, rtc_read_secs_ms(nullptr));
}

} // namespace

void wdog_start() {
    if (dog.started) {
        log_printf(LOG_DEBUG, "WDOG: watchdog already updated\n");
        return;
    }
    note_hardware_reset();
    write_register(count, twenty_seconds);
    wdog_disable();
    if (OS_EVENT_FLAG_CREATE(&dog.events, "wdog") != 0) {
        log_printf(LOG_DEBUG, "WDOG: failed to create watchdog event group\n");
        return;
    }
    if (OS_THREAD_CREATE(&dog.thread, "wdog", wait_for_the_end, 0, nullptr, &dog, 16384, 2) != 0)
        log_printf(LOG_DEBUG, "WDOG: failed to create watchdog task\n");
    if (OS_INTERRUPT_CREATE(&dog.deferred, "WD_HISR", os_no_vector, 0, nullptr, wake_task,
                            nullptr) != 0) {
        log_printf(LOG_DEBUG, "WDOG: failed to create watchdog HISR\n");
        system_error(error_no_deferred_routine);
    }
    dog.counted_to = kernel::now_ms();
    timer_add_second_callback(top_up, nullptr, 0, "watchdog");
    timer_add_tick_callback(count_down);
    dog.started = true;
    wdog_enable();
}

int wdog_disable() {
    const bool ran = read_register(control) == turn_on;
    write_register(control, turn_off);
    return ran ? 1 : 0;
}

void wdog_enable() {
    write_register(control, turn_on);
}

void wdog_set_countdown_15000() {
    set_countdown(15'000);
}
void wdog_set_countdown_900000() {
    set_countdown(900'000);
}

void wdog_restart(std::uint32_t reason) {
    kernel::interrupt_mask masked;
    dog.reason = reason;
    dog.left = 0;
}

int wdog_force_engmode() {
    boot_force_safe_mode();
    return 0;
}

void hw_restart() {
    {
        kernel::interrupt_mask masked;
        dog.is_restarting = true;
    }
    write_register(control, turn_off); // a running count would end first
    write_register(count, 0);
    write_register(control, turn_on);
    for (;;) kernel::thread_yield();
}

/*
 * Creates the unit's first thread and lets it carry out the whole start-up. unit_main mounts /tool
 * before that, since the log opens its devices there, and returns once the thread is created.
 * MainThread runs Application_Initialize, then the table of services by way of run_steps, and does
 * not come back from it.
 */
#include "board/startup/startup.h"

#include "board/startup/internal.h"
#include "board/tooldev/tooldev.h"
#include "board/uart/uart.h"
#include "platform/chip/chip.h"
#include "platform/chip/map.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

namespace {

constexpr std::size_t main_stack_size = 0x10000;
constexpr int main_priority = 10;

void MainThread(std::intptr_t, void *) {
    log_printf(LOG_DEBUG, "Starting Application_Initialize\n");
    Application_Initialize();
    log_printf(LOG_DEBUG, "OS Started (DSP speed = %lu)\r\n",
               static_cast<unsigned long>(dsp_clock_speed()));
    run_main_initialisation();
}

} // namespace

std::uint32_t dsp_clock_speed() {
    constexpr std::uint64_t reference = 48'000'000;
    const std::uint32_t m = chip::read16(chip::pll_base + 2) & 0xfff;
    const std::uint32_t n = chip::read8(chip::pll_base + 1) & 0x3f;
    const std::uint32_t p = chip::read8(chip::pll_base + 3) >> 4 & 7;
    // Multiplies before dividing, in 64 bits, because 48 MHz times 4096 does not fit in 32. With m
    // = 99, n = 3 and p = 1 it gives 48 MHz * 100 / 4 / 2 = 600 MHz.
    return static_cast<std::uint32_t>(reference * (m + 1) / (n + 1) / (p + 1));
}

void run_steps(std::span<const startup_step> steps) {
    for (const startup_step &step : steps) {
        if (step.run == nullptr) continue;
        // Logged before the call, so that the last name in the log is that of a step that hangs.
        log_printf(LOG_DEBUG, "MAIN: -- %s\n", step.name);
        step.run();
    }
}

void unit_main() {
    uart_init();
    if (const int error = tool_mount(); error != 0)
        log_printf(LOG_ERROR, "DRIVER: Failed to mount /tool (%d, %s)\n", error,
                   os_error_text(error));
    // Static, because the thread lives on after unit_main has returned.
    static os_thread_record main_thread;
    OS_THREAD_CREATE(&main_thread, "MainThread", MainThread, 0, nullptr, &main_thread,
                     main_stack_size, main_priority);
}

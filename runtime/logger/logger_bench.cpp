/*
 * Times log_printf against a plain snprintf of the same line, both on one thread of the OS layer,
 * and holds the ratio of the two against a limit of 4. main brings up kernel and logger first,
 * then only waits; the measuring thread ends the process.
 */
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"
#include "tests/support/bench.h"

#include <cstdlib>

namespace {

constexpr int lines = 200'000;
constexpr int runs = 10;

void measure(std::intptr_t, void *) {
    char buffer[256];
    const double printing = bench::best_seconds(runs, [&] {
        for (int i = 0; i < lines; ++i) {
            std::snprintf(buffer, sizeof buffer, "CAPTURE: camera %d, frame %d\n", i & 15, i);
            // Makes the compiler assume that the buffer is read, so that it can't drop the
            // formatting.
            asm volatile("" : : "r"(buffer) : "memory");
        }
    });
    const double logging = bench::best_seconds(runs, [] {
        for (int i = 0; i < lines; ++i)
            log_printf(LOG_DEBUG, "CAPTURE: camera %d, frame %d\n", i & 15, i);
    });
    std::printf("snprintf %.0f ns, log_printf %.0f ns\n", printing / lines * 1e9,
                logging / lines * 1e9);
    bench::at_most("log_printf_against_snprintf", logging / printing, 4);
    // _Exit doesn't flush the stream itself.
    std::fflush(stdout);
    std::_Exit(0);
}

} // namespace

int main() {
    bench::use_one_core();
    kernel::start();
    log_init("/tool/nil");
    log_enable_output(1);
    os_thread_record thread;
    OS_THREAD_CREATE(&thread, "bench", measure, 0, nullptr, &thread, 0, 10);
    kernel::semaphore(0).wait();
}

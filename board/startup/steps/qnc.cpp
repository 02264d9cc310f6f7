/*
 * Runs the unit's startup.c in a thread of its own and holds up the start until the script ends,
 * though for 15 seconds at most.
 */
#include "board/startup/steps/steps.h"

#include "qnc/loader/loader.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/threads/threads.h"

namespace {

void run_script(std::intptr_t, void *finished) {
    qnc_run(qnc_path_of("startup.c"), {});
    os_sem_post(static_cast<os_sem *>(finished));
}

} // namespace

void run_startup_script() {
    constexpr int wait_seconds = 15;
    if (!qnc_is_enabled()) return;
    // Static, because a script that overruns the wait still posts to it after this function has
    // returned.
    static os_sem finished;
    OS_SEM_CREATE(&finished, "startup.c", 0);
    if (create_task("startup.c", run_script, 0, &finished, 16384, 10) == nullptr) {
        log_printf(LOG_DEBUG, "MAIN: Error starting startup.c thread\n");
        // Stands in for the script that never ran: the check below succeeds at once instead of
        // waiting 15 seconds.
        os_sem_post(&finished);
    }
    if (os_sem_trywait(&finished) == 0) return;
    log_printf(LOG_DEBUG, "MAIN: Wait for startup.c to complete\n");
    if (os_sem_timedwait(&finished, wait_seconds * os_ticks_per_second()) != 0)
        log_printf(LOG_DEBUG,
                   "MAIN: Timed out waiting for startup.c to complete, problem with QNC script\n");
}

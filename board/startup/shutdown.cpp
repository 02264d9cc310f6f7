/*
 * Ends the unit, either on command through unit_go_down or because the process is being ended,
 * through unit_shut_down. Both ways meet in store_everything, which does its work once however
 * many callers there are. way_down holds the one pending command under its lock, and a task
 * carries it out, so the caller can still send its reply.
 */
#include "board/startup/startup.h"

#include "board/bootwords/bootwords.h"
#include "board/systemstate/systemstate.h"
#include "platform/kernel/kernel.h"
#include "platform/kernel/process.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"
#include "runtime/threads/threads.h"
#include "runtime/turn/turn.h"
#include "sysvars/forms/forms.h"

#include <atomic>
#include <mutex>

namespace {

constexpr std::size_t stack_size = 32 * 1024;
constexpr int priority = 9;
constexpr std::uint32_t was_shut_down = 100;

std::atomic<bool> is_ended_from_outside{false};

// Whoever comes second waits for the first one's work.
void store_everything() {
    constexpr std::int64_t patience_ms = 10'000;
    static std::atomic<bool> has_begun{false};
    static kernel::semaphore done;
    const auto store = [](std::intptr_t, void *) {
        shutdown_hooks_run(0);
        sv_upload_the_rest(); // last of all: it may be too long
        done.post();
    };
    // The exchange lets exactly one caller start the work. If no task can be created, that caller
    // does it itself, and the wait below then returns at once.
    if (!has_begun.exchange(true) &&
        create_task("shutdown", store, 0, nullptr, stack_size, priority) == nullptr)
        store(0, nullptr);
    done.wait(patience_ms);
    // Passes the signal on to the next one waiting. After a timeout it does the same, so later
    // callers do not wait the ten seconds again.
    done.post();
}

// ---------------------------------------------------------------- on command

struct {
    std::mutex lock;
    bool has_begun = false;
    // True while the delay can still be cut short; last_word clears it under the lock, and from
    // then on the end is settled.
    bool is_waiting = false;
    bool is_by_program = false;
    unit_end end = unit_end::restart;
    kernel::semaphore at_once;
} way_down;

unit_end last_word() {
    const std::lock_guard hold(way_down.lock);
    way_down.is_waiting = false;
    return way_down.end;
}

void go_down(std::intptr_t delay_seconds, void *) {
    constexpr int reply_seconds = 1; // it goes out meanwhile
    // Ends early when a second command posts at_once.
    if (delay_seconds > 0) way_down.at_once.wait(delay_seconds * 1000);
    const unit_end end = last_word();
    OS_SLEEP(reply_seconds * os_ticks_per_second());
    if (end == unit_end::halt) {
        kernel::process_ask_to_end();
        return;
    }
    boot_word_write(BOOT_WORD_SHUTDOWN_CODE, was_shut_down);
    // An orderly end is no fault. A customer's program that restarts the unit again and again is
    // one: only safe mode lets somebody mend it.
    const std::uint32_t quick_restarts = boot_word_read(BOOT_WORD_BOOT_COUNT);
    // The boot count is read before this call and written back after it, so for a customer's
    // program it survives whatever the storing does to it.
    store_everything();
    if (way_down.is_by_program) boot_word_write(BOOT_WORD_BOOT_COUNT, quick_restarts);
    // The process is already being ended by unit_shut_down, so no restart may follow.
    if (is_ended_from_outside) return;
    log_direct("MAIN: restarting...\r\n"); // the logger would lose it
    os_restart();
}

} // namespace

bool unit_has_just_started() {
    return kernel::now_ms() - kernel::first_ms() < 10'000;
}

// Returns false when the command is not accepted. A customer's program is held here until ten
// seconds after the start, which slows down a loop of restarts.
bool unit_go_down(unit_end end, const char *reason, int delay_seconds) {
    while (turn_is_program() && unit_has_just_started()) OS_SLEEP(1);
    {
        const std::lock_guard hold(way_down.lock);
        if (way_down.has_begun) {
            // Only an immediate command can replace one that is still waiting. After a restart in
            // 60 seconds, a halt without delay takes over at once, while a halt in 30 seconds is
            // turned down.
            if (delay_seconds > 0 || !way_down.is_waiting) return false;
            way_down.is_waiting = false;
            way_down.end = end;
            way_down.at_once.post();
            return true;
        }
        way_down.has_begun = true;
        way_down.is_waiting = delay_seconds > 0;
        way_down.is_by_program = turn_is_program();
        way_down.end = end;
    }
    set_system_up_state(SYSTEM_STOPPING, reason);
    // Without a task the caller does the work itself and the delay is dropped; for a restart, this
    // call may then not return.
    if (create_task("going down", go_down, delay_seconds, nullptr, stack_size, priority) == nullptr)
        go_down(0, nullptr);
    return true;
}

void unit_shut_down() {
    // Set before storing, so that a go_down which waits for the same work sees it afterwards and
    // leaves out the restart.
    is_ended_from_outside = true;
    if (system_up_state() != SYSTEM_STOPPING)
        set_system_up_state(SYSTEM_STOPPING, "The program was ended");
    store_everything();
}

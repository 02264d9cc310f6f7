// The task "ZUDADU".
#include "basic/processes/interpreter.h"

#include "basic/console/internal.h"
#include "basic/processes/processes.h"
#include "basic/processes/scheduler.h"
#include "board/hwconfig/hwconfig.h"
#include "cmd/services/services.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <memory>

namespace {

char program_name[32];

const sv_definition settings[] = {
    {"basic_program", SV_STRING, program_name, sizeof program_name, 1, nullptr,
     "BASIC program that runs from the start, of the folder BASIC on the application drive; "
     "empty: SYSTEM"},
};

// What lines ran, and who waits.
struct work_done {
    bool has_run = false;
    bool somebody_waits = false;
};

// Runs rounds until one finds nothing to do. The lock is taken afresh for each round, so that
// dumps and other threads get in between, and turn_share comes only once it is free. has_run turns
// true after the first round that did something. somebody_waits is read under the same lock as the
// round that failed, so both describe one moment.
work_done work() {
    const program_turn turn;
    program_look_at_once();
    for (work_done done;; done.has_run = true) {
        {
            const bas_guard hold;
            if (!program_round()) {
                done.somebody_waits =
                    std::ranges::any_of(proc_all(), [](const auto &each) { return each->in_use; });
                return done;
            }
        }
        turn_share();
    }
}

kernel::semaphore something_came;

void interpret(std::intptr_t, void *) {
    {
        const bas_guard hold;
        // Console and output must stand before a stored program starts, as it may print at once.
        console_open();
        OS_THREAD_STDOUT_SET(bas_output());
        if (program_may_start()) program_start_stored();
    }
    // A program that only waits isn't worth a hundred looks a second.
    constexpr int shortest_nap_ms = 10, longest_nap_ms = 50, idle_nap_ms = 200;
    // Without work the naps grow from 10 to 20, 40 and then 50 ms, and a line that ran sets them
    // back to 10. With no process in use the wait is 200 ms. bas_wake ends any of them early by
    // posting the semaphore.
    for (int nap = shortest_nap_ms;;) {
        const work_done done = work();
        nap = done.has_run ? shortest_nap_ms : std::min(2 * nap, longest_nap_ms);
        something_came.wait(done.somebody_waits ? nap : idle_nap_ms);
    }
}

// The database's, for programs that change events together.
std::atomic<bool> database_is_held{false};

int take_database(int) {
    // The exchange sets the flag and tells its former value in one step, so of two takers only one
    // gets 0. Nobody waits here, as a hook must not.
    return database_is_held.exchange(true) ? 1 : 0;
}

void release_database(int) {
    // A release without a take leaves the flag as it was; only the message differs.
    log_printf(LOG_DEBUG, database_is_held.exchange(false)
                              ? "DATABASE2: mutex released\n"
                              : "DATABASE2: Attempting to release a free mutex\n");
}

// Prints once the lock is free again: the stream may lead to somebody who doesn't read.
template <typename Print> void print_at_once(std::FILE *stream, Print print) {
    char *text = nullptr;
    std::size_t length = 0;
    std::FILE *const memory = open_memstream(&text, &length);
    if (memory == nullptr) return;
    {
        const bas_guard hold;
        print(memory);
    }
    // The stream settles text and length when it is closed, so this comes before their use. The
    // buffer is then the caller's to free.
    std::fclose(memory);
    std::fwrite(text, 1, length, stream);
    std::fflush(stream);
    std::free(text);
}

} // namespace

bool program_is_chosen() {
    return program_name[0] != '\0';
}

bool program_may_start() {
    char disabled[16] = "";
    find_sysvar_value("script_disable", disabled, sizeof disabled, false);
    // An empty text reads as 0 in atoi, so it takes a number other than 0, or a safe mode, to keep
    // the program from starting.
    return safe_mode == SAFE_MODE_NONE && std::atoi(disabled) == 0;
}

std::string bas_program_name() {
    return program_is_chosen() ? program_name : "SYSTEM";
}

void bas_settings_init() {
    cmd_calls.basic_prompt = bas_shell;
    cmd_calls.basic_print_processes = bas_procs_dump;
    cmd_calls.basic_print_variables = bas_vars_dump;
    cmd_calls.basic_is_running = bas_is_running;
    cmd_calls.basic_program_name = bas_program_name;
    sv_register(SV_SYSTEM, settings);
}

void bas_start() {
    // Registered before the task exists, so that a stored program finds DBASE from its first line
    // on.
    bas_hook_register("DBASE", take_database, release_database, 0);
    create_task("ZUDADU", interpret, 0, nullptr, 0x10000, 10);
}

void bas_wake() {
    something_came.post();
}

void bas_procs_dump(std::FILE *stream) {
    print_at_once(stream, [](std::FILE *text) {
        std::fputs("Status of processes available \r\n", text);
        for (const auto &each : proc_all()) {
            if (!each->in_use) continue;
            std::fprintf(
                text, "Proc: %d Status : %s Line no : %d Sleep : %lld Waiting: %d Channel %d\r\n",
                each->number, each->number == bas_process_now() ? "RUNNING" : "PAUSED",
                each->place.line != nullptr ? each->place.line->number : bas_last_line + 1,
                static_cast<long long>(each->wakes), each->wait.state, each->wait.channel);
        }
        const std::uint32_t now = timer_wall_seconds();
        std::fprintf(text, "Current process : %d\r\n", bas_process_now());
        // Records are only appended, with rising numbers, so the last one has the highest.
        std::fprintf(text, "Current time : %u <0x%x>, Max proc : <%d>\r\n", now, now,
                     proc_all().back()->number);
    });
}

void bas_vars_dump(std::FILE *stream) {
    print_at_once(stream, [](std::FILE *text) {
        for (const auto &each : proc_all()) {
            if (each->locals.variables.empty()) continue;
            std::fprintf(text, "Proc : <%d>\r\n", each->number);
            var_dump_locals(text, each->locals);
        }
        std::fputs("Application semaphores : \r\n", text);
        for (const std::string &each : hook_names())
            std::fprintf(text, "variable <%s>\tApplication Semaphore\r\n", each.c_str());
        std::fputs("Globals : \r\n", text);
        var_dump_globals(text);
    });
}

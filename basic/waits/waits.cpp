/*
 * Turns the waiting statements of BASIC into conditions that are tested later. A statement reads
 * its arguments, packs what it needs by value into an is_over function and hands that to
 * bas_process_wait(), since the run is gone by the time it's called. An input or variable wait can
 * also have a time limit with a line to go to, which wait_read_limit() adds before the wait is
 * handed over. Semaphores and hooks share one pair of statements, the hook's name being tried
 * first. LOCK, FREE and START only change the state of the program.
 */
#include "basic/waits/waits.h"

#include "basic/errors/errors.h"
#include "basic/events/bus.h"
#include "basic/lines/scan.h"
#include "basic/processes/interpreter_state.h"
#include "basic/processes/processes.h"
#include "basic/values/values.h"
#include "board/watchdog/watchdog.h"
#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <climits>

namespace {

// A negative number of seconds counts as 0. The product is made in 64 bits, as an int would
// overflow beyond 2147483 seconds.
std::int64_t ms_from_now(int seconds) {
    return kernel::now_ms() + std::max<std::int64_t>(seconds, 0) * 1000;
}

// Both messages come from the caller, so each statement reports in its own words. An unknown name
// isn't missing: the scan makes a new variable of it, with the value 0 if it's an integer.
bas_element integer_variable(bas_statement_run &run, const char *missing, const char *refusal) {
    if (!bas_has_more(run)) bas_error("%s", missing);
    skip_blanks(run.text, run.position);
    bas_element variable = var_scan_element(run.text, run.position);
    if (variable.variable->type != '%') bas_error("%s", refusal);
    return variable;
}

// A hook's name stands where a variable's would. Passes it.
bas_hook *named_hook(bas_statement_run &run) {
    // Reads ahead on a copy. Unless a hook is found the position stays put, and the variable can
    // be scanned from the same place.
    std::size_t behind = run.position;
    bas_hook *const hook = hook_find(next_element(run.text, behind));
    if (hook != nullptr) run.position = behind;
    return hook;
}

} // namespace

bas_flow bas_start_process(bas_statement_run &run) {
    if (!bas_has_more(run)) bas_error(BAS_NO_LINE_NUMBER);
    const bas_line_ref line = bas_line_argument(run);
    // There is room for one line to start. A second one is refused until the first has been taken,
    // rather than replacing it.
    if (bas_program.to_start != nullptr) bas_error("Process already waiting");
    bas_program.to_start = line;
    return bas_flow::next;
}

bas_flow bas_sleep(bas_statement_run &run) {
    const int seconds = bas_integer_argument(run);
    // In seconds of wall time, whereas the condition below goes by the kernel's milliseconds;
    // changing this value doesn't move the end of the wait.
    run.process.wakes = static_cast<std::int64_t>(timer_wall_seconds()) + seconds;
    // The end is worked out once, while the wait is made, and not at each test.
    bas_process_wait(run.process,
                     {.state = BAS_WAITS_SLEEP, .is_over = [until = ms_from_now(seconds)] {
                          return kernel::now_ms() >= until;
                      }});
    return bas_flow::next;
}

// Without a comma the wait has no limit. With one, both the seconds and the line are required.
void wait_read_limit(bas_statement_run &run, bas_wait &wait) {
    if (!bas_comma(run)) return;
    const int seconds = bas_integer_argument(run);
    bas_comma_or_fail(run);
    wait.on_timeout = bas_line_argument(run);
    // With 0 seconds the line is still read, but the wait goes on for as long as it takes.
    if (seconds != 0) wait.gives_up_at = ms_from_now(seconds);
}

bas_flow bas_wait_input(bas_statement_run &run) {
    const int device = bas_integer_argument(run);
    bas_comma_or_fail(run);
    const int input = bas_integer_argument(run);
    bas_comma_or_fail(run);
    const int value = bas_integer_argument(run);
    bas_wait wait{.state = BAS_WAITS_INPUT, .channel = device, .is_over = [=] {
                      return bus_input(device, input) == value;
                  }};
    wait_read_limit(run, wait);
    bas_process_wait(run.process, std::move(wait));
    return bas_flow::next;
}

bas_flow bas_varwait(bas_statement_run &run) {
    constexpr const char *refusal = "in bas_varwait(): assignment must be to INTEGER variable";
    const bas_element variable = integer_variable(run, refusal, refusal);
    bas_comma_or_fail(run);
    const int value = bas_integer_argument(run);
    // Read after the arguments, so a change counts from the moment the wait begins.
    const int before = variable.get().integer;
    // The captured element holds its variable, so an ERASE by another process leaves the condition
    // valid. The values -1 and -2 stand for any value but 0 and for any change: with 3 before, -2
    // ends the wait at 4, or at -2 itself by the first comparison.
    bas_wait wait{.state = BAS_WAITS_VARIABLE, .is_over = [=] {
                      const int now = variable.get().integer;
                      return now == value || (value == -1 && now != 0) ||
                             (value == -2 && now != before);
                  }};
    wait_read_limit(run, wait);
    bas_process_wait(run.process, std::move(wait));
    return bas_flow::next;
}

// ---------------------------------------------------------------- with each other

bas_flow bas_semaphore(bas_statement_run &run) {
    if (bas_hook *const hook = named_hook(run)) {
        // This condition acts: when hook_take() returns 0 the hook is taken, and the wait is over
        // in the same call.
        bas_process_wait(run.process, {.state = BAS_WAITS_HOOK,
                                       .is_over = [hook] { return hook_take(*hook) == 0; }});
        return bas_flow::next;
    }
    const bas_element variable =
        integer_variable(run, "in bas_semwait(): failed to find variable",
                         "in bas_semwait(): assignment must be to INTEGER variable");
    // 0 is free, and 1 is taken. Test and store belong in one call, so that no other process can
    // find the 0 in between. A true answer has already taken the semaphore, so it mustn't be asked
    // for twice.
    bas_process_wait(run.process, {.state = BAS_WAITS_SEMAPHORE, .is_over = [variable] {
                                       if (variable.get().integer != 0) return false;
                                       variable.set(bas_value::of_integer(1));
                                       return true;
                                   }});
    return bas_flow::next;
}

bas_flow bas_release(bas_statement_run &run) {
    if (bas_hook *const hook = named_hook(run)) {
        hook_release(*hook);
        return bas_flow::next;
    }
    // Stores 0 without looking at the old value or at who took it, so any process can release it.
    integer_variable(run, "in bas_semfree(): failed to find variable",
                     "in bas_semfree(): assignment must be to INTEGER variable")
        .set(bas_value::of_integer(0));
    run.process.wait = {};
    return bas_flow::next;
}

bas_flow bas_lock(bas_statement_run &) {
    bas_program.is_locked = true;
    // Each LOCK starts the count of lines anew, even when the program is locked already.
    bas_program.locked_lines = 0;
    wdog_set_countdown_15000();
    return bas_flow::next;
}

bas_flow bas_free(bas_statement_run &) {
    bas_program.is_locked = false;
    return bas_flow::next;
}

// The line where system exceptions would be handled: this system reports none.
bas_flow bas_sysevent(bas_statement_run &run) {
    // The argument is read just to move past it; the line itself is dropped.
    if (bas_has_more(run)) bas_line_argument(run);
    return bas_flow::next;
}

#include "basic/processes/scheduler.h"

#include "basic/console/internal.h"
#include "basic/devices/devices.h"
#include "basic/events/events.h"
#include "basic/lines/scan.h"
#include "basic/outside/outside.h"
#include "basic/processes/interpreter.h"
#include "basic/processes/processes.h"
#include "basic/web/web.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"

#include <new>
#include <optional>
#include <utility>

bas_program_state bas_program;

namespace {

constexpr std::int64_t look_every_ms = 10;
// A line may run in circles. Then somebody must still be able to type END.
constexpr std::int64_t longest_line_ms = 100;

std::size_t current = 0; // among all processes
int acting = -1;         // whose fault an error is
std::int64_t next_look = 0;
std::int64_t line_began = 0;
bool events_may_look_outside = false; // the unit was looked at since they were asked

// What a typed GOTO runs, while somebody types another command.
std::optional<bas_process> interrupted;

bas_process &typed() {
    return *proc_find(-1);
}

bool is_within_line() {
    const bas_process &process = *proc_all()[current];
    return process.in_use && process.is_within_line;
}

void end_typed() {
    typed() = {};
    typed().number = -1;
    if (interrupted) typed() = std::move(*std::exchange(interrupted, {}));
}

// A command is over with its text, unless that ends with OPEN or INPUT; a process when it doesn't
// wait either.
void end_if_over(int number) {
    bas_process &process = *proc_find(number);
    if (!process.in_use || process.place.line != nullptr) return;
    if (number >= 0 && process.wait.state == BAS_RUNS) proc_free(number);
    if (number < 0 && !process.wait.at_once) end_typed();
}

void run_statement(bas_process &process) {
    acting = process.number;
    var_set_locals(&process.locals);
    const bool is_new_line = !process.is_within_line;
    if (is_new_line) line_began = kernel::now_ms();
    const bool is_over = proc_run_statement(process);
    process.is_within_line = !is_over && !process.wait.at_once;
    if (process.number < 0 && process.place.line != nullptr && process.place.line->number > 0) {
        bas_program.is_running = true; // by GOTO
        interrupted.reset();
    }
    end_if_over(process.number);
}

// Every round that goes by counts, for whoever holds the lock may wait for others.
bool stays_locked() {
    constexpr int most_lines = 11;
    if (!bas_program.is_locked) return false;
    if (proc_all()[current]->in_use && ++bas_program.locked_lines <= most_lines) return true;
    bas_program.is_locked = false;
    return false;
}

// Whoever is ready goes on at once, and not only when all were asked: what he does may concern
// them.
bool choose_next() {
    const std::size_t count = proc_all().size();
    const bool is_locked = stays_locked();
    for (std::size_t n = is_locked ? count : 1; n <= count; ++n) {
        const std::size_t place = (current + n) % count;
        bas_process &process = *proc_all()[place];
        if (!process.in_use) continue;
        acting = process.number;
        if (process.place.line != nullptr) bas_program.line = process.place.line->number;
        if (!proc_is_ready(process)) continue;
        end_if_over(process.number);
        if (!process.in_use) continue;
        current = place;
        return true;
    }
    return false;
}

bool is_anybody_there() {
    for (const auto &each : proc_all())
        if (each->in_use) return true;
    return false;
}

void look_outside() {
    const std::int64_t now = kernel::now_ms();
    if (now < next_look || (is_within_line() && now - line_began < longest_line_ms)) return;
    acting = 0;
    // Behind a command there may be another one.
    next_look = console_look() ? now : now + look_every_ms;
    if (bas_program.is_running) {
        outside_look();
        forms_look();
        bas_devices_look();
    } else if (!typed().in_use) {
        program_look_for_reload();
    }
    // A line may still run, or somebody before them may have something to do: they are asked later.
    events_may_look_outside = true;
    for (const auto &each : proc_all()) each->may_look_outside = true;
}

bool take_turn() {
    look_outside();
    bas_process &process = *proc_all()[current];
    // A wait begins behind its line.
    const bool runs = process.in_use && (process.is_within_line || process.wait.state == BAS_RUNS);
    if (runs) run_statement(process);
    if (is_within_line()) return true;
    acting = 0;
    if (const bas_line_ref line = std::exchange(bas_program.to_start, nullptr)) proc_start(line);
    if (bas_program.is_running) events_look(std::exchange(events_may_look_outside, false));
    if (choose_next()) return true;
    if (bas_program.is_running && !is_anybody_there()) {
        log_printf(LOG_DEBUG, "BAS_RUN: no live processes, finish\n");
        program_stop();
    }
    return runs;
}

void fail(const bas_fault &fault) {
    const bool is_typed = acting < 0;
    program_report(fault, is_typed);
    if (is_typed)
        end_typed();
    else
        program_stop();
}

} // namespace

void program_look_at_once() {
    next_look = 0;
}

bool program_round() {
    try {
        return take_turn();
    } catch (const bas_fault &fault) {
        fail(fault);
    } catch (const bas_program_end &) {
        program_stop();
    } catch (const std::bad_alloc &) {
        fail({BAS_NO_MEMORY, bas_error_text(BAS_NO_MEMORY)});
    }
    return true;
}

void program_type(std::string_view command) {
    if (!is_not_blank(command)) return;
    bas_process &process = typed();
    const bool runs_program =
        process.in_use && process.place.line != nullptr && process.place.line->number > 0;
    if (runs_program) interrupted = std::move(process);
    process = {};
    process.number = -1;
    process.in_use = true;
    auto line = std::make_shared<bas_line>();
    line->number = -1;
    line->text = command;
    process.place = {std::move(line), 0};
    current = 0;
}

void program_stop() {
    interrupted.reset();
    proc_end_all();
    events_clear();
    forms_end();
    hooks_release_all();
    bas_program.is_running = bas_program.is_locked = false;
    bas_program.on_error = 0;
    bas_program.to_start = nullptr;
}

bool bas_is_running() {
    return bas_program.is_running;
}

int bas_line_now() {
    return bas_program.line;
}

int bas_process_now() {
    return acting;
}

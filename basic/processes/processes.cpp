/*
 * Keeps the records of all processes in one list that is only appended to, so their addresses stay
 * good and a number finds its record by index. proc_start fills a free record or a new one, and
 * proc_free and proc_end_all empty them for whoever comes next. bas_process_wait stores what a
 * process waits for, and proc_is_ready asks it and decides whether the process goes on.
 */
#include "basic/processes/processes.h"

#include "basic/errors/errors.h"
#include "basic/events/events.h"
#include "basic/lines/scan.h"
#include "platform/kernel/kernel.h"

#include <utility>

namespace {

using process_list = std::vector<std::unique_ptr<bas_process>>;

bas_process &add(process_list &to) {
    to.push_back(std::make_unique<bas_process>());
    // The first record gets 1 - 2 = -1, for typed commands, and the second gets 0.
    to.back()->number = static_cast<int>(to.size()) - 2;
    return *to.back();
}

process_list &processes() {
    static process_list all;
    if (all.empty()) add(all);
    return all;
}

void clear(bas_process &process) {
    const int number = process.number;
    process = {};
    process.number = number;
}

bas_process &create() {
    for (const auto &each : processes())
        if (each->number >= 0 && !each->in_use) return *each;
    return add(processes());
}

} // namespace

std::span<const std::unique_ptr<bas_process>> proc_all() {
    return processes();
}

bas_process *proc_find(int number) {
    const process_list &all = processes();
    if (number < -1 || number > all.back()->number) return nullptr;
    return all[static_cast<std::size_t>(number + 1)].get();
}

bas_process &proc_start(const bas_line_ref &line, const bas_value *value) {
    // What a process takes beside its variables, with its loops.
    constexpr std::size_t process_size = 4096;
    // The memory is claimed before a record is chosen: should that raise an error, no record is
    // left half in use.
    bas_memory memory;
    memory.set(process_size);
    bas_process &process = create();
    process.memory = std::move(memory);
    process.in_use = true;
    process.place = proc_beginning(line);
    if (value != nullptr) {
        const bas_variable_ref local = std::make_shared<bas_variable>();
        local->name = std::string("N@") + value->type;
        var_make(*local, value->type);
        bas_element{local, 0}.set(*value);
        process.locals.variables.push_back(local);
    }
    return process;
}

void proc_free(int number) {
    bas_process *const process = number >= 0 ? proc_find(number) : nullptr;
    if (process == nullptr || !process->in_use) return;
    clear(*process);
    events_process_ended(number);
}

void proc_end_all() {
    for (const auto &each : processes()) clear(*each);
}

bas_place proc_beginning(const bas_line_ref &line) {
    if (line == nullptr || !line_is_numbered(line->text)) return {line, 0};
    // The reference may hold an old text of the line; the lookup by number finds the present one.
    const bas_line_ref now = line_find(line->number);
    return {now != nullptr ? now : line, 0};
}

// ---------------------------------------------------------------- waits

void bas_process_wait(bas_process &process, bas_wait wait, bool at_once) {
    process.wait = std::move(wait);
    process.wait.at_once = at_once;
}

bool proc_is_ready(bas_process &process) {
    const bool looks_outside = std::exchange(process.may_look_outside, false);
    const int state = process.wait.state;
    if (state == BAS_RUNS) return true;
    if (!looks_outside && state != BAS_WAITS_VARIABLE && state != BAS_WAITS_SEMAPHORE) return false;
    // What is asked may end the process, or let it wait for something else.
    bas_wait wait = std::exchange(process.wait, {});
    if (wait.gives_up_at != 0 && kernel::now_ms() >= wait.gives_up_at) {
        process.place = proc_beginning(wait.on_timeout);
        // Their places belong to the line that was left. Kept, they would lead back into it.
        process.execs.clear();
        return true;
    }
    // The condition may read local variables, which must be those of this process.
    var_set_locals(&process.locals);
    // A condition that came true may have set a new wait. That one stays, and the process isn't
    // ready yet.
    if (wait.is_over()) return process.wait.state == BAS_RUNS;
    process.wait = std::move(wait);
    return false;
}

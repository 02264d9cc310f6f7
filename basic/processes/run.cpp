// One statement of a process, and where it goes on.
#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "basic/processes/interpreter_state.h"
#include "basic/processes/processes.h"
#include "basic/processes/statements.h"

#include "basic/processes/interpreter.h"
#include <cstdio>

namespace {

// Runs the statement at a process's place and works out the next place from the bas_flow that its
// function returns. A true result means that the line is over and others may have their turn,
// false that the process goes on within it. Texts run by EXEC stack the places to come back to.
void trace(const bas_process &process, const bas_line &line) {
    // Position 0 limits this to a line's first statement, and typed commands have no number to
    // show.
    if (!bas_program.traces || process.place.position != 0 || !line_is_numbered(line.text)) return;
    std::fprintf(bas_output(), "[%d:%d ]", process.number, line.number);
    std::fflush(bas_output());
}

// Behind what an EXEC ran goes on what follows the EXEC.
bool is_over(bas_process &process, const bas_line &line) {
    // False, because the line that holds the EXEC isn't finished yet.
    if (!process.execs.empty()) {
        process.place = process.execs.back();
        process.execs.pop_back();
        return false;
    }
    // A typed command has number -1 and nothing behind it, so its place becomes null and the
    // scheduler ends it.
    process.place = {line.number > 0 ? line_after(line.number) : nullptr, 0};
    return true;
}

} // namespace

bool proc_run_statement(bas_process &process) {
    // This reference keeps the line alive: text points into it, while the statement may change the
    // process's place.
    const bas_line_ref line = process.place.line;
    const std::string_view text = line->text;
    std::size_t position = process.place.position;
    bas_program.line = line->number;
    trace(process, *line);

    const auto go_on = [&] {
        skip_blanks(text, position);
        // In "A=1: B=2" the colon at 3 makes the next place 4. Anything but a colon ends the line.
        if (bas_at(text, position) != ':') return is_over(process, *line);
        process.place = {line, position + 1};
        return false;
    };
    const bas_scan found = line_scan(text, position);
    position = found.arguments;
    if (found.statement < 0) {
        if (bas_at(text, found.start) != ':') bas_error(BAS_UNKNOWN_COMMAND);
        return go_on(); // an empty one
    }
    // The statement's function moves this same position, which go_on then reads.
    bas_statement_run run{process, line, text, position};
    switch (bas_statement_table()[static_cast<std::size_t>(found.statement)].run(run)) {
    case bas_flow::next: return go_on();
    case bas_flow::skip: return is_over(process, *line);
    case bas_flow::inside: return false;
    case bas_flow::jumped: break;
    case bas_flow::ended: process.place = {}; break;
    }
    // After a jump or an end the saved places are void. If they stayed, the end of the new line
    // would lead back behind an old EXEC.
    process.execs.clear();
    return true;
}

// A missing line raises its error before the place changes. The caller has to return this result,
// for it makes proc_run_statement drop the saved places.
bas_flow bas_jump(bas_process &process, int line_number) {
    process.place = {line_find_or_fail(line_number), 0};
    return bas_flow::jumped;
}

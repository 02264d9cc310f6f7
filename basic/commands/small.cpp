// Statements of a line or two.
#include "basic/commands/commands.h"
#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "basic/processes/interpreter.h"
#include "basic/processes/interpreter_state.h"
#include "basic/values/values.h"
#include "board/watchdog/watchdog.h"

#include <cstdlib>

namespace {

bas_flow print(const char *text) {
    std::fputs(text, bas_output());
    std::fflush(bas_output());
    return bas_flow::next;
}

} // namespace

bas_flow bas_cmds(bas_statement_run &) {
    std::string names = "BASIC COMMANDS AVAILABLE: \n";
    for (const bas_statement &each : bas_statement_table()) names += std::string(each.name) + " \n";
    return print(names.c_str());
}

// Ends the program as this error would. ERL and ERR still tell of the last real one.
bas_flow bas_raise(bas_statement_run &run) {
    if (!bas_has_more(run)) bas_error(BAS_INCOMPLETE);
    const int number = std::atoi(next_element(run.text, run.position).c_str());
    if (number < 0 || number >= BAS_FORMATTED) bas_error("Error number %d is out of range", number);
    throw bas_fault{-1, bas_error_text(number)};
}

bas_flow bas_let(bas_statement_run &run) {
    bas_exp(run.text, run.position, true);
    return bas_flow::next;
}

bas_flow bas_mdebug(bas_statement_run &run) {
    if (bas_has_more(run)) bas_exp(run.text, run.position);
    return print("No data logged\n");
}

bas_flow bas_merge(bas_statement_run &) {
    return bas_flow::ended;
}

bas_flow bas_procs(bas_statement_run &) {
    bas_procs_dump(bas_output());
    return bas_flow::next;
}

bas_flow bas_vars(bas_statement_run &) {
    bas_vars_dump(bas_output());
    return bas_flow::next;
}

bas_flow bas_randomize(bas_statement_run &run) {
    const int seed = std::atoi(next_element(run.text, run.position).c_str());
    std::srand(static_cast<unsigned>(seed != 0 ? seed : 1));
    return bas_flow::next;
}

bas_flow bas_rem(bas_statement_run &) {
    return bas_flow::skip;
}

bas_flow bas_shutdown(bas_statement_run &) {
    return bas_flow::next; // nothing can be switched off on this unit
}

bas_flow bas_tron(bas_statement_run &) {
    bas_program.traces = true;
    return print("Trace is ON\n");
}

bas_flow bas_troff(bas_statement_run &) {
    bas_program.traces = false;
    return print("Trace is OFF\n");
}

bas_flow bas_version(bas_statement_run &) {
    return print("BASIC Interpreter/Shell, version 4.67\n");
}

bas_flow bas_watchdog(bas_statement_run &) {
    wdog_set_countdown_15000();
    return bas_flow::next;
}

bas_value fnc_erl(bas_arguments) {
    return bas_value::of_integer(bas_program.error_line);
}

bas_value fnc_err(bas_arguments) {
    return bas_value::of_integer(bas_program.error_number);
}

bas_value fnc_process(bas_arguments arguments) {
    fnc_check_count(arguments, 0, 0, "PROCESS");
    return bas_value::of_integer(bas_process_now());
}

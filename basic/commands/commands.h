// Statements that load, store, show and run the program, and those that end it.
#pragma once

#include "basic/functions/functions.h"
#include "basic/processes/statements.h"

// program.cpp
bas_flow bas_delete(bas_statement_run &run);
bas_flow bas_dlist(bas_statement_run &run);
bas_flow bas_list(bas_statement_run &run);
bas_flow bas_load(bas_statement_run &run);
bas_flow bas_new(bas_statement_run &run);
bas_flow bas_save(bas_statement_run &run);

// run.cpp
bas_flow bas_end(bas_statement_run &run);
bas_flow bas_run(bas_statement_run &run);
bas_flow bas_stop(bas_statement_run &run);
bas_flow bas_sysboot(bas_statement_run &run);
// Begins at this line, with new variables.
void program_begin(const bas_line_ref &first);
void program_set_drives(); // the variables with their names
// In place of the program that is there, once the file was found: "Failed to open file %s".
void program_load(const std::string &name);

// small.cpp
bas_flow bas_cmds(bas_statement_run &run);
bas_flow bas_raise(bas_statement_run &run);
bas_flow bas_let(bas_statement_run &run);
bas_flow bas_mdebug(bas_statement_run &run);
bas_flow bas_merge(bas_statement_run &run);
bas_flow bas_procs(bas_statement_run &run);
bas_flow bas_randomize(bas_statement_run &run);
bas_flow bas_rem(bas_statement_run &run);
bas_flow bas_shutdown(bas_statement_run &run);
bas_flow bas_troff(bas_statement_run &run);
bas_flow bas_tron(bas_statement_run &run);
bas_flow bas_vars(bas_statement_run &run);
bas_flow bas_version(bas_statement_run &run);
bas_flow bas_watchdog(bas_statement_run &run);
bas_value fnc_erl(bas_arguments arguments);
bas_value fnc_err(bas_arguments arguments);
bas_value fnc_process(bas_arguments arguments);

// READ and DATA, INPUT and LINE INPUT: what brings values into variables.
//
// The interpreter's lock guards them (basic/processes/interpreter.h).
#pragma once

struct bas_statement_run;
enum class bas_flow;

void data_rewind(); // READ begins with the program's first DATA

bas_flow bas_read(bas_statement_run &run);
bas_flow bas_restore(bas_statement_run &run);
bas_flow bas_input(bas_statement_run &run);
bas_flow bas_line_input(bas_statement_run &run);

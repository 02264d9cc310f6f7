// PRINT, WRITE and WIDTH, and lines that know their width and their column.
//
// The interpreter's lock guards them (basic/processes/interpreter.h).
#pragma once

#include "basic/functions/functions.h"

#include <string>
#include <string_view>

// Where output goes on in its line.
struct prn_line {
    int width = 80;
    int column = 1;
    bool wants_target = false; // TAB's first byte has passed

    // The text as it goes out: with line feeds where lines are full, blanks up to where TAB and
    // commas lead, and double quotes in place of single ones.
    std::string laid_out(std::string_view text);
};

prn_line &prn_console();              // whoever reads a line there puts it back to column 1
void prn_puts(std::string_view text); // to the program's standard output

bas_flow bas_print(bas_statement_run &run);
bas_flow bas_write(bas_statement_run &run);
bas_flow bas_width(bas_statement_run &run);

bas_value fnc_pos(bas_arguments arguments);
bas_value fnc_space(bas_arguments arguments); // SPC, too
bas_value fnc_tab(bas_arguments arguments);

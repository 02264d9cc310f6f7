// Statements: one table, and what a statement's function gets and gives back.
#pragma once

#include "basic/lines/program.h"

#include <span>
#include <string>
#include <string_view>

struct bas_process;

// A statement that runs. Its function reads its arguments from `position` on and leaves the
// position behind them.
struct bas_statement_run {
    bas_process &process;
    const bas_line_ref line; // holds the text
    std::string_view text;
    std::size_t &position;
};

enum class bas_flow {
    next,   // whatever follows on the line, then the next line
    skip,   // the next line
    jumped, // to the place that the process now has, once the others had their turn
    inside, // the same within this line, such as an IF's part: nobody else runs before
    ended,  // the process's flow is over
};

struct bas_statement {
    const char *name;
    bas_flow (*run)(bas_statement_run &run);
};

// The 123 statements in the order of CMDS, whose places are their numbers. Each is declared in the
// header of its module.
std::span<const bas_statement> bas_statement_table();

// Continues at the beginning of a line: for GOTO, time-outs and lines to go to after an error.
bas_flow bas_jump(bas_process &process, int line_number); // "Line number %d not found"

// Arguments, as most statements take them.
int bas_integer_argument(bas_statement_run &run);
bas_line_ref bas_line_argument(bas_statement_run &run); // "Line number %d not found"
std::string bas_text_argument(bas_statement_run &run, const char *refusal); // for a number
bool bas_comma(bas_statement_run &run);          // steps over one, with blanks around it
void bas_comma_or_fail(bas_statement_run &run);  // "Syntax error"
bool bas_has_more(const bas_statement_run &run); // the statement isn't over yet

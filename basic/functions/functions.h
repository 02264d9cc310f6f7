// The functions that expressions call: built-in ones from one table, and DEF FN's.
//
// The interpreter's lock guards them (basic/processes/interpreter.h).
#pragma once

#include "basic/values/values.h"

#include <cstdio>
#include <span>
#include <string>
#include <string_view>

using bas_arguments = std::span<const bas_value>;

struct bas_function {
    const char *name; // capitals, with its type character
    char listed_type; // what FNCS shows
    bas_value (*run)(bas_arguments arguments);
    // Switches, sends, logs, waits or restarts something, reads what is read once only, or tells
    // what not everybody may know: expressions of others may not call it.
    bool acts = false;
};

// The 77 built-in functions, in the order of FNCS. Each is declared in the header of its module.
std::span<const bas_function> bas_function_table();

bool fnc_is_known(std::string_view name); // built-in, or defined by DEF FN
bas_value fnc_call(std::string_view name, bas_arguments arguments, bool for_others);
void fnc_list(std::FILE *stream); // FNCS
void fnc_forget();                // those of DEF FN

// For handlers: refuses another number of arguments, in the words that are customary for the
// function.
enum class fnc_refusal {
    parameters, // "Not enough parameters (%d) to function X()."; "Too many parameters..."
    arguments,  // "Not enough arguments to function X()"; "Two many arguments..."
    both,       // "Not enough arguments to function X()"; "Too many parameters..."
};
void fnc_check_count(bas_arguments arguments, std::size_t least, std::size_t most, const char *name,
                     fnc_refusal refusal = fnc_refusal::parameters);

// Statements.
struct bas_statement_run;
enum class bas_flow;

bas_flow bas_def(bas_statement_run &run);
bas_flow bas_fncs(bas_statement_run &run);

// The functions that expressions call: built-in ones from one table, and DEF FN's.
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
    // Switches, sends, waits or restarts something, or reads what is read once only: expressions of
    // others may not call it.
    bool acts = false;
};

// The 77 built-in functions, in the order of FNCS. Each is declared in the header of its module.
std::span<const bas_function> bas_function_table();

bool fnc_is_known(std::string_view name); // built-in, or defined by DEF FN
bas_value fnc_call(std::string_view name, bas_arguments arguments, bool for_others);
void fnc_list(std::FILE *stream); // FNCS
// The text behind DEF.
void fnc_define(std::string_view text, std::size_t &position);

// "Not enough parameters (%d) to function NAME()." and "Too many parameters (%d) to function
// NAME()."
void fnc_check_count(bas_arguments arguments, std::size_t least, std::size_t most,
                     const char *name);

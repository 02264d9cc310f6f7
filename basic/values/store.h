// What the sources of this folder share.
#pragma once

#include "basic/values/values.h"

// The lowest subscript of all arrays, which only changes before the first DIM.
struct option_base_state {
    int lowest = 0;
    bool is_settled = false;
};
extern option_base_state option_base;

char var_type_of(std::string_view name); // by its last character

// Makes the variable anew, with all elements 0 or empty: "Value is out of range" for sizes below 1
// or beyond all memory.
void var_shape(bas_variable &variable, char type, std::vector<int> sizes);
void var_erase(const bas_variable_ref &variable); // by name; who holds it keeps it
std::vector<bas_variable_ref> var_visible();      // to the current process

// What stands between the bracket at the position and its closing one, parted at the outermost
// commas. Moves behind it.
std::vector<std::string_view> bracket_parts(std::string_view text, std::size_t &position);
// Subscripts in brackets. Without them, before a blank: none.
std::vector<int> scan_subscripts(std::string_view text, std::size_t &position);

bool exp_is_for_others();

// Functions that programs define: DEF FNA(X) = X * 2.
#pragma once

#include "basic/functions/functions.h"

#include <vector>

struct defined_function {
    std::string name; // capitals
    char type = '!';
    std::vector<std::string> parameters;
    std::string body;
    bas_memory memory;
};

std::span<const defined_function> defined_functions();
const defined_function *find_defined(std::string_view name); // null for none
bas_value call_defined(const defined_function &function, bas_arguments arguments);

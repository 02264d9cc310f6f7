// The headers that are part of the program. They hold types and numbers, no functions: those are
// known without them.
#pragma once

#include <string_view>

// "stdio.h" and its like; null for any other name.
const char *qnc_header(std::string_view name);

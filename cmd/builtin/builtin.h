// The console commands that every unit has, whatever services it runs.
#pragma once

#include <cstdio>

void builtin_commands_init();

// The interfaces with their addresses.
void print_addresses(std::FILE *out);

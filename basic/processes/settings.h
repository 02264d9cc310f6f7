#pragma once

#include <string>

std::string basic_program_name(); // of the unit's own program
bool has_program_name();          // somebody has chosen it

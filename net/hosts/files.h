// Inside net/hosts: its two files.
#pragma once

#include <string>
#include <vector>

// The lines of a file of the application drive, or of the one with ".INI" behind its name; none
// when neither is there. `what` is in it, for the log.
std::vector<std::string> read_lines(const char *what, const char *path);

// From a script's text to token code: the preprocessor, then the scanner.
#pragma once

#include "qnc/program/program.h"

#include <string>
#include <string_view>

// "/hdd0/qnc/": where the unit's scripts lie, with the folder "include".
std::string qnc_folder();

// Both stages. `path` is the script's own name, beside which quoted include files are sought, too.
// Throws qnc_fault; what `program.files` holds by then names the place.
void qnc_scan_script(qnc_program &program, const std::string &path, std::string_view text);

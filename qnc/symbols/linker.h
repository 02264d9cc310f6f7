// Before a script runs, everything that its functions refer to must exist.
#pragma once

#include "qnc/symbols/declarations.h"

namespace qnc {

struct function {
    prototype shape;
    std::uint32_t body = 0; // its '{'; 0 for none
    const qnc_builtin *builtin = nullptr;
};

// The functions as in the program's table, once all declarations outside of them were read.
void check_links(const qnc_program &program, code &code, scopes &globals,
                 const std::vector<function> &functions);

} // namespace qnc

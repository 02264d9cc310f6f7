// What the interpreter's own parts share: how the program stands. Its lock guards it.
#pragma once

#include "basic/errors/errors.h"
#include "basic/processes/process.h"

struct bas_program_state {
    bool is_running = false;
    bool traces = false;    // TRON
    bool is_locked = false; // LOCK: nobody else has a turn
    int locked_lines = 0;   // since then
    bas_line_ref to_start;  // START: becomes a process before the next line
    int on_error = 0;       // ON ERROR GOSUB, 0 for none
    int line = -1;          // that runs, or ran last
    int error_line = 0;     // ERL
    int error_number = 0;   // ERR
};
extern bas_program_state bas_program;

int bas_process_now(); // the number of whoever runs

// Whose turn it is, and what the interpreter does besides.
#pragma once

#include "basic/errors/errors.h"
#include "basic/processes/interpreter_state.h"

#include <string_view>

// One statement, and whoever comes next. False when nobody has anything to do for now.
bool program_round();

// The next round looks at the unit and the console, and not only once in 10 ms.
void program_look_at_once();

// A command that somebody typed. It runs before anybody else does.
void program_type(std::string_view command);

// All processes end. The variables stay.
void program_stop();

// ---------------------------------------------------------------- after errors

// Prints it. An error of a program ends this, and brings it back later.
void program_report(const bas_fault &fault, bool is_typed);
// Loads and starts the unit's program.
void program_start_stored();
bool program_is_chosen(); // by the setting
// Not in safe mode, nor where scripts are switched off: a program that restarts the unit could
// never be mended.
bool program_may_start();
// To be called while no program runs.
void program_look_for_reload();
void program_cancel_reload(); // a program runs already
// Somebody works at the program: until it is stored nothing replaces it.
void program_lines_typed();
void program_is_stored();     // as it stands, for it was just saved or loaded
void program_forget_errors(); // somebody typed RUN

// The interpreter's end of the console pipes.
#pragma once

inline constexpr char console_input_pipe[] = "/tool/pipe/cbas_in";
inline constexpr char console_output_pipe[] = "/tool/pipe/cbas_out";

void console_open();
// Takes what was typed: numbered lines go into the program, others are commands. True for a
// command.
bool console_look();
void console_greet(); // the prompt, for a console that was just opened

// ---------------------------------------------------------------- output.cpp
void console_open_output();
void console_output_is_read();

// ---------------------------------------------------------------- consoles, any thread
bool console_has_readers();

// What is typed for BASIC, and what it prints: "/tool/pipe/cbas_in" and "/tool/pipe/cbas_out", at
// whose other ends the consoles with its prompt are.
//
// The interpreter's lock guards it (basic/processes/interpreter.h).
#pragma once

#include "basic/processes/process.h"

#include <functional>
#include <string_view>

// For INPUT, once its question is printed: the process waits, with the rest of its line, until
// somebody has typed a line, which `take` gets without its end. With nobody there it gets an empty
// one at once, so that a program that started by itself goes on. `take` may raise errors.
void bas_console_ask(bas_process &process, std::function<void(std::string_view line)> take);

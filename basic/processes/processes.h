// Inside the interpreter: all processes, and how each comes on.
#pragma once

#include "basic/processes/process.h"

#include <memory>
#include <span>

// Typed commands' first, then 0, 1 and so on. Records stay, for whoever comes next.
std::span<const std::unique_ptr<bas_process>> proc_all();
void proc_end_all();

// Runs one statement. What it raises passes. False when the process goes on before anybody else.
bool proc_run_statement(bas_process &process);

// Whether the process has something to do. What it waits for is asked, but only once after each
// look at the unit, unless that is a variable.
bool proc_is_ready(bas_process &process);

// The beginning of a line as it reads by now; the line itself when it was deleted.
bas_place proc_beginning(const bas_line_ref &line);

// ---------------------------------------------------------------- hooks

// Null when the name is none. 0 once the program holds it.
struct bas_hook;
bas_hook *hook_find(std::string_view name);
int hook_take(bas_hook &hook);
void hook_release(bas_hook &hook);
// Whatever a program held when it ended.
void hooks_release_all();
std::vector<std::string> hook_names();

// Scripts of the unit: small C programs in the folder "qnc" of the application drive, which fit the
// unit to its site. This module finds them, keeps those that ran last in memory, and runs them in
// the caller's thread or in one of their own.
//
// A path without a drive is sought on the application drive, then on the web drive; without an
// extension it finds the ".c" or ".t" file, or what ran last under that name.
//
// Threads only. What a script prints goes to the standard output of the thread that runs it.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

// The console's commands and the settings. Before "stored settings".
void qnc_startup_init();

// Whether scripts may start by themselves: not in safe mode, nor with "script_disable", so that one
// that restarts the unit can still be mended.
bool qnc_is_enabled();

// "default.c" and the script of the setting "cscript", which from now on runs whenever it changes.
void qnc_start();

// Of a script that a setting names; "" for a name that leads out of the folder "qnc".
std::string qnc_path_of(const std::string &name);

// Somebody has brought a file: perhaps one of a script that is kept in memory.
void qnc_file_arrived(const char *folder, const char *name);

// In the caller's thread. 0, or -1 when there is no such script; its own result isn't told.
int qnc_run(const std::string &path, const std::vector<std::string> &arguments);

// In a task of its own. 0, or -1 when it can't be started.
int qnc_exec_file(const std::string &path, const std::vector<std::string> &arguments,
                  std::size_t stack_size);

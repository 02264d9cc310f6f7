// Settings of peripheral units, such as the domes on a bus. A group of variables stands for one
// kind of unit, and holds the values of the unit that is selected. Each unit has a form file of
// its own, written within about half a second of a change.
//
// The domes have one (telemetry/manager).
//
// Groups are the built-in ones, units count from 0. For threads.
#pragma once

#include <cstddef>

// Asks a unit for a variable ("name", or "name[]" for a whole array) and fills `reply` with a line
// "name=value". 0, or -1 when the unit doesn't answer.
using peripheral_reader = int (*)(int unit, const char *name, char *reply, std::size_t size);

// The kind's name, of at most 20 characters, is part of its files' names.
int sv_install_peripheral(int group, const char *name, peripheral_reader reader);

// Loads the unit's stored values, and asks it for those that aren't stored. 0 or -1.
int sv_select_peripheral(int group, int unit);

// 0, or -1 when the file can't be written.
int write_peripheral_sfm(int group, int unit);
// 0, -2 for a name that doesn't end in ".sfm", or 253 for a file that can't be read.
int dfile_peripheral_sfm(const char *path);
// 0 or -1.
int load_svar_from_peripheral(int group, int unit, const char *name);
int sv_restore_peripheral_defaults(int group, int unit);

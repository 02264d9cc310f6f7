// Tests that run inside the unit, at an installer's word AUTOTEST: for devices that only a real
// board has. A module registers its tests while it starts; each calls autotest_fail for what is
// wrong.
//
// For threads. Names are cut to 63 characters.
#pragma once

#include <cstdio>

struct autotest_unit;

// Both routines return 0 when all is well. Null when something is missing.
autotest_unit *autotest_add_unit(const char *name, int (*set_up)(), int (*tear_down)());
// 0 or -1.
int autotest_add_function(autotest_unit *unit, const char *name, void (*test)());

// From inside a test that runs.
void autotest_fail(const char *text, const char *file = __builtin_FILE(),
                   int line = __builtin_LINE());

// Adds the command.
void autotest_init();
// Runs all, then tells which failed.
void autotest_run_all(std::FILE *output);

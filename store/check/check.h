// Looking after the store from a console: the commands VPCHECK and TLISTCHECK, and the rebuild of a
// drive's video folder. They print to the calling thread's standard output.
#pragma once

#include <cstdio>

// Adds the commands. The store calls it when it starts.
void store_check_init();

// Whether recordings are kept on a drive ("/hdd0") that is there.
bool has_recordings(const char *drive);

// "-t" tells what is missing, "-p" brings missing partition files and the control file back, from
// the partitions that are there. 1 when something was missing, -1 when files lie in wrong places,
// else 0. Recording must have been stopped for "-p".
int do_rebuild(const char *drive, const char *options);

// The pages that the unit brings along, as files of "/tool/vfile". The web server serves them where
// the web drive has no file of the name.
//
// For threads; the operations of a row of the "/tool" table.
#pragma once

#include "fs/posix/posix.h"

#include <cstddef>

int vfile_open(const char *path, int flags);
int vfile_close(int handle);
int vfile_read(int handle, void *buffer, std::size_t length); // the count, 0 at the end
int vfile_stat(int handle, posix::stat_record *record);

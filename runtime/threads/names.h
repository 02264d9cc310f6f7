// The names of threads, semaphores, pipes and the like: 31 characters at most.
#pragma once

#include "runtime/threads/threads.h"

// Copies the name into its object. A longer one is cut, and `too_long` logged with the whole name
// and the number of characters that remain.
void os_set_name(char (&field)[os_name_size], const char *name, const char *too_long);

// The error log: what somebody has to look after, a detector that was omitted or a till that fell
// silent, each line with its local date. It is part of the log, at LOG_ERROR.
#pragma once

#include <string>

// A line; its end may be left out. Never waits.
void errlog_printf(const char *format, ...) __attribute__((format(printf, 1, 2)));

// The recent lines of the whole log, as a file. For threads. 0 or -1.
int errlog_debug_to_file(const std::string &path);

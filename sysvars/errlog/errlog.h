// The error log: what somebody has to look after, a detector that was omitted or a till that fell
// silent, each line with its local date. It is part of the log, at LOG_ERROR.
//
// Never waits.
#pragma once

// A line; its end may be left out.
void errlog_printf(const char *format, ...) __attribute__((format(printf, 1, 2)));

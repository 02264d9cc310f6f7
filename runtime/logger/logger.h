// The logger: every module's one way to say what it does.
//
// log_printf works in every context and never waits: the text goes into a ring in memory, from
// which the thread "LoggerHandler" writes it to the output device, to the backlog and to every
// attached reader. A message begins with its module's prefix ("HEAP_MGR: ") and ends with "\n".
#pragma once

#include <cstdarg>
#include <cstddef>

enum log_level : int {
    LOG_ERROR = 1,
    LOG_DEBUG = 16,
    LOG_DEBUG2 = 4096, // goes where LOG_DEBUG goes
    LOG_USER = 8192,
    LOG_SYSLOG = 0x4000,
};

// The bytes written, the stamp included; 0 for a level that doesn't exist.
int log_printf(int level, const char *format, ...) __attribute__((format(printf, 2, 3)));
int log_vprintf(int level, const char *format, std::va_list arguments);

// Straight to the debug port, without the logger: for the earliest and the last words.
void log_direct(const char *format, ...) __attribute__((format(printf, 1, 2)));
void log_set_direct_output(void (*write)(const char *text, std::size_t length));

// ---------------------------------------------------------------- output

// 0, or -1 when a resource is missing. Until output is enabled for the first time text is kept, and
// readers get none: a unit without a debug port enables it on "/tool/nil".
int log_init(const char *device);
void log_set_output(const char *device);
int log_enable_output(int on);
bool log_output_is_enabled();
void log_set_priority(int priority);

// How the output device is opened, written and closed; set once by the file layer.
struct log_device_calls {
    int (*open)(const char *path); // a handle, or -1
    int (*write)(int handle, const void *data, std::size_t length);
    void (*close)(int handle);
};
void log_set_device_calls(const log_device_calls &calls);

// ---------------------------------------------------------------- readers

struct log_reader;

// `levels`: LOG_ERROR | LOG_DEBUG, LOG_USER or LOG_SYSLOG. The reader first gets the recent lines,
// except for LOG_SYSLOG. Null when it can't be had.
log_reader *logger_attach(int levels);
int logger_detach(log_reader *reader);
// Waits for text. The bytes, or -1 once the reader is detached, which also ends a wait.
int logger_read(log_reader *reader, void *buffer, std::size_t length);
// 0 when there is none.
int logger_try_read(log_reader *reader, void *buffer, std::size_t length);

// Bytes as they are, without a stamp: the devices "DBG" and "ERRLOG".
int log_write_raw(int level, const void *data, std::size_t length);

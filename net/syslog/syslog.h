// What the unit tells a syslog server, and keeps in a file for each day: whatever service has
// something to report calls sys_logger_printf.
#pragma once

#include <string>

// `priority` is 8 times the facility plus the severity. Any context; never waits. Nothing happens
// unless "syslog_enabled" has the severity's bit.
void sys_logger_printf(int priority, const char *format, ...) __attribute__((format(printf, 2, 3)));

void syslog_client_settings_init();
void syslog_client_start();

// Adds lines to a file in the folder of the logs, "syslog-..." or "SYSLOG_...". 0 or minus an error
// number. The drive also keeps settings and events: before it is full the oldest files go.
int syslog_store(const std::string &name, const std::string &lines);

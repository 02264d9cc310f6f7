// Virtual alarms: short messages to up to two alarm servers, which answer each.
//
// Any thread.
#pragma once

#include <string>

// Before "stored settings".
void va_virtual_alarm_variables();
void create_virtual_alarm();

// 0, or -1 when this alarm, 0 or 1, has no server or too many messages wait.
int va_virtual_alarm_queue(int alarm, const std::string &text, const std::string &event);

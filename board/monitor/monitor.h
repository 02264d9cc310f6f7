// The system monitor: looks once a second whether the unit still has the memory and the processor
// time that it needs, and warns when it hasn't.
#pragma once

#include <cstdint>

// The variables with its limits. Before the stored settings are read.
void system_monitor_vars_create();

// What the unit used of all processors in the latest second, in tenths of a percent.
int system_load();

// A once-a-second callback of the timers.
void system_monitor(std::uint32_t seconds, void *data);

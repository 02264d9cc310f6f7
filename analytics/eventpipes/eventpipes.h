// What the analytics find, for scripts: a pipe for each camera, "/tool/pipe/va_events_00" up.
// Without a reader by that name it is "/tool/pipe/va_custom_00".
//
// Cameras count from 1, pipes from 0. Any thread; nobody waits for a script.
#pragma once

#include <string_view>

// Before "stored settings".
void va_event_pipes_init();

// Written while the camera's script says that it runs. What it doesn't read in time is lost.
void va_event_write(int camera, std::string_view event);

// One line of text on the monitors. Messages take turns on it, a second each. Any thread.
#pragma once

#include <string_view>

void status_line_init();

// Comes behind the present message. Below 0 seconds it stays until it is removed. Its number.
int status_line_add_message(std::string_view text, int seconds);
// One that has run out already is passed over.
void status_line_remove_message(int message);

// How the text reaches the monitors: told by the video output when it starts. An empty text clears
// the line.
void status_line_set_output(void (*show)(const char *text));

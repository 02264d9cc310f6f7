// The system events: what happened to an input, an output or a camera, for scripts that follow it.
#pragma once

#include <cstddef>
#include <cstdint>

enum class sysevent_kind : int { input = 0, output = 1, motion = 2, camera_fail = 3 };

// Room for 12 times `slots` events that nobody has read; then the oldest goes. 0 or -1.
int sysevent_init(std::size_t slots);
// From any context. 0, or -1 before there is any room. `value` and `state` depend on the kind.
int sysevent_post(sysevent_kind kind, int index, int value, int state);
// Waits for the next event and gives its text, "SECONDS,KIND,INDEX,VALUE,STATE", cut to `size` with
// its end: the text's length, or -1 when the time ran out.
int sysevent_read(char *text, std::size_t size, std::int64_t ticks);

// How much the event reporter tells, 0 to 15.
void sysevent_set_level(int level);
int sysevent_level();

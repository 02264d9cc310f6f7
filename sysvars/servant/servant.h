// Small system services: the servant thread, which does for others what they can't do themselves;
// the functions that run when the unit shuts down; and the system events.
#pragma once

#include "runtime/threads/threads.h"

#include <cstddef>
#include <cstdint>

// ---------------------------------------------------------------- the servant

enum class servant_kind : int {
    close_file = 1,
    free_block = 2,
    delete_thread = 3,
    delete_thread_and_free = 4,
    call = 5,
};

struct servant_message {
    servant_kind kind;
    int fd = -1;
    void *block = nullptr; // from malloc
    os_thread_record *thread = nullptr;
    void (*function)() = nullptr;
};

// Starts the servant on first use. With `wait` the caller waits for room in the queue. 0 or -1.
int servant_request(const servant_message &request, bool wait);
int servant_start();

// ---------------------------------------------------------------- shutting down

// Runs in registration order, each with the result of the one before. 0, or -1 when 16 are there.
using shutdown_hook = std::intptr_t (*)(std::intptr_t value);
int shutdown_hook_add(shutdown_hook hook);
std::intptr_t shutdown_hooks_run(std::intptr_t value);

// ---------------------------------------------------------------- system events
//
// What happened to an input, an output or a camera, for scripts that follow it.

enum class sysevent_kind : int { input = 0, output = 1, motion = 2, camera_fail = 3 };

// Room for `slots` events that nobody has read. 0 or -1.
int sysevent_init(std::size_t slots);
// From any context. 0, or -1 when there is no room. `value` and `state` depend on the kind.
int sysevent_post(sysevent_kind kind, int index, int value, int state);
// Waits for the next event and gives its text, "SECONDS,KIND,INDEX,VALUE,STATE", cut to `size` with
// its end: the text's length, or -1 when the time ran out.
int sysevent_read(char *text, std::size_t size, std::int64_t ticks);

// How much the event reporter tells, 0 to 15.
void sysevent_set_level(int level);
int sysevent_level();

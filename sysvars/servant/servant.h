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

int sysevent_init(std::size_t slots);
void sysevent_set_level(int level);
// From any context. 0, or -1 when the record doesn't fit.
int sysevent_post(const void *record, std::size_t bytes);
// Waits for a record and takes it.
int sysevent_receive(void *record, std::size_t bytes);

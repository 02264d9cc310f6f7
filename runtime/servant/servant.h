// The servant thread, which does for others what they can't do themselves, and the functions that
// run when the unit shuts down.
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
    void (*function)() = nullptr; // also called, when given, once a thread is gone
};

// How it closes files: the file layer's call, once there is one. Until then descriptors are
// Linux's.
void servant_close_files_with(int (*close)(int fd));

// Starts the servant on first use. With `wait` the caller waits for room in the queue. 0 or -1.
int servant_request(const servant_message &request, bool wait);
int servant_start();

// ---------------------------------------------------------------- shutting down

// Runs in registration order, each with the result of the one before. 0, or -1 when 16 are there.
using shutdown_hook = std::intptr_t (*)(std::intptr_t value);
int shutdown_hook_add(shutdown_hook hook);
std::intptr_t shutdown_hooks_run(std::intptr_t value);

// What queues need of the pipe that they stand on.
#pragma once

#include "runtime/pipes/pipes.h"

std::size_t os_pipe_available(os_pipe &pipe);

// Drops what the pipe holds. The threads that were waiting for it at that moment.
struct os_pipe_waiting {
    std::size_t senders;
    std::size_t receivers;
};
os_pipe_waiting os_pipe_clear(os_pipe &pipe);

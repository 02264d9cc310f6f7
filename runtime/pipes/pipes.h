// Byte pipes and queues of fixed-size messages.
//
// A message is written whole or not at all, and seen by readers only when it is complete. Threads
// and deferred routines may send into one pipe at once; waiting is for threads, who are served in
// their order. A pipe returns what is there, up to the length asked for; a queue returns one whole
// message.
//
// Results: 0 or a count; -1 with the reason in os_error() (OS_EAGAIN no room or nothing there,
// OS_EINVAL larger than the pipe, OS_ETIMEDOUT); queues also -3 for one that was never created.
#pragma once

#include "runtime/sync/sync.h"

#include <cstddef>
#include <cstdint>
#include <mutex>

inline constexpr std::int64_t os_wait_forever = -1;
inline constexpr std::int64_t os_overwrite = -2; // drop the oldest bytes when there is no room

struct os_pipe {
    std::mutex lock; // guards the rest; held while one message is copied
    kernel::wait_queue senders;
    kernel::wait_queue receivers;
    std::byte *buffer = nullptr;
    std::size_t size = 0;
    std::size_t read_index = 0;
    std::size_t available = 0;
    char name[os_name_size] = {};
};

int OS_PIPE_CREATE(os_pipe *pipe, const char *name, void *buffer, std::size_t size);
int OS_PIPE_DELETE(os_pipe *pipe);

int OS_PIPE_SEND_TRYWAIT(os_pipe *pipe, const void *data, std::size_t size);
// `ticks` may be os_wait_forever or os_overwrite.
int OS_PIPE_SEND_TIMEDWAIT(os_pipe *pipe, const void *data, std::size_t size, std::int64_t ticks);
int os_pipe_send_wait(os_pipe *pipe, const void *data, std::size_t size);
int os_pipe_send_overwrite(os_pipe *pipe, const void *data, std::size_t size);

int os_pipe_recv_trywait(os_pipe *pipe, void *buffer, std::size_t length);
int OS_PIPE_RECV_WAIT(os_pipe *pipe, void *buffer, std::size_t length, std::int64_t ticks);
int os_pipe_recv(os_pipe *pipe, void *buffer, std::size_t length);

struct os_queue {
    bool created = false;
    std::size_t message_size = 0;
    os_pipe pipe;
};

int OS_QUEUE_CREATE(os_queue *queue, const char *name, void *buffer, std::size_t messages,
                    std::size_t message_size);
int OS_QUEUE_SEND_WAIT(os_queue *queue, const void *message, std::size_t size);
int os_queue_send_timedwait(os_queue *queue, const void *message, std::size_t size,
                            std::int64_t ticks);
int OS_QUEUE_SEND_TRYWAIT(os_queue *queue, const void *message, std::size_t size);
int os_queue_send_overwrite(os_queue *queue, const void *message, std::size_t size);
int OS_QUEUE_RECV_WAIT(os_queue *queue, void *message, std::size_t size);
int os_queue_recv_timedwait(os_queue *queue, void *message, std::size_t size, std::int64_t ticks);
int os_queue_recv_trywait(os_queue *queue, void *message, std::size_t size);
int os_queue_count(os_queue *queue);
int OS_QUEUE_RESET(os_queue *queue);
int os_queue_delete(os_queue *queue);

/*
 * Makes a queue of fixed-size messages out of a pipe. Sends and receives have to be of exactly
 * `message_size` bytes, so the pipe holds a whole number of messages and a read of that length
 * gives one of them. Calls that may wait go through `send` and `receive`, with the kind of wait
 * passed as ticks; the trying ones call the pipe directly. `created` is set by a successful create
 * and cleared by a successful delete, and the other functions check it before they use the pipe.
 */
#include "runtime/assertions/assertions.h"
#include "runtime/logger/logger.h"
#include "runtime/pipes/internal.h"

namespace {

constexpr int never_created = -3;

int send(os_queue &queue, const void *message, std::size_t size, std::int64_t ticks) {
    if (!queue.created) return never_created;
    // A wrong size would shift the message boundaries: after 3 bytes sent into a queue of 4-byte
    // messages, later receives would straddle two messages.
    OS_ASSERT(size == queue.message_size, size);
    return OS_PIPE_SEND_TIMEDWAIT(&queue.pipe, message, size, ticks);
}

int receive(os_queue &queue, void *message, std::size_t size, std::int64_t ticks) {
    if (!queue.created) return never_created;
    OS_ASSERT(size == queue.message_size, size);
    return OS_PIPE_RECV_WAIT(&queue.pipe, message, size, ticks);
}

} // namespace

// `buffer` must have room for `messages * message_size` bytes, 12 for three 4-byte ints. After a
// failed create the queue counts as never created, and later calls return -3.
int OS_QUEUE_CREATE(os_queue *queue, const char *name, void *buffer, std::size_t messages,
                    std::size_t message_size) {
    queue->message_size = message_size;
    const int status = OS_PIPE_CREATE(&queue->pipe, name, buffer, messages * message_size);
    queue->created = status == 0;
    return status;
}

int OS_QUEUE_SEND_WAIT(os_queue *queue, const void *message, std::size_t size) {
    return send(*queue, message, size, os_wait_forever);
}

int os_queue_send_timedwait(os_queue *queue, const void *message, std::size_t size,
                            std::int64_t ticks) {
    return send(*queue, message, size, ticks);
}

// The pipe's size is a multiple of the message size, so making room in a full queue drops exactly
// one whole message.
int os_queue_send_overwrite(os_queue *queue, const void *message, std::size_t size) {
    return send(*queue, message, size, os_overwrite);
}

int OS_QUEUE_SEND_TRYWAIT(os_queue *queue, const void *message, std::size_t size) {
    if (!queue->created) return never_created;
    OS_ASSERT(size == queue->message_size, size);
    return OS_PIPE_SEND_TRYWAIT(&queue->pipe, message, size);
}

int OS_QUEUE_RECV_WAIT(os_queue *queue, void *message, std::size_t size) {
    return receive(*queue, message, size, os_wait_forever);
}

int os_queue_recv_timedwait(os_queue *queue, void *message, std::size_t size, std::int64_t ticks) {
    return receive(*queue, message, size, ticks);
}

int os_queue_recv_trywait(os_queue *queue, void *message, std::size_t size) {
    if (!queue->created) return never_created;
    OS_ASSERT(size == queue->message_size, size);
    return os_pipe_recv_trywait(&queue->pipe, message, size);
}

int os_queue_count(os_queue *queue) {
    if (queue == nullptr) return -1;
    if (!queue->created) return never_created;
    // 12 bytes in a queue of 4-byte messages count as 3. The check of `created` also keeps out the
    // initial `message_size` of 0, by which this would divide.
    return static_cast<int>(os_pipe_available(queue->pipe) / queue->message_size);
}

// Clears first and reports afterwards: -1 means that somebody was waiting, not that the messages
// are still there. Senders let in by the clearing may already have put new ones into the queue.
int OS_QUEUE_RESET(os_queue *queue) {
    if (!queue->created) return never_created;
    const os_pipe_waiting waiting = os_pipe_clear(queue->pipe);
    if (waiting.senders > 0)
        log_printf(LOG_ERROR, "OS_QUEUE_RESET: Still %d senders waiting on queue %s\n",
                   static_cast<int>(waiting.senders), queue->pipe.name);
    else if (waiting.receivers > 0)
        log_printf(LOG_ERROR, "OS_QUEUE_RESET: Still %d receivers waiting on queue %s\n",
                   static_cast<int>(waiting.receivers), queue->pipe.name);
    return waiting.senders + waiting.receivers > 0 ? -1 : 0;
}

int os_queue_delete(os_queue *queue) {
    if (!queue->created) return never_created;
    const int status = OS_PIPE_DELETE(&queue->pipe);
    // A pipe that refuses, as it does while a task waits on it, leaves the queue created and
    // usable.
    if (status == 0) queue->created = false;
    return status;
}

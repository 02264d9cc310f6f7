#include "runtime/pipes/pipes.h"

#include "runtime/assertions/assertions.h"
#include "runtime/logger/logger.h"
#include "runtime/pipes/internal.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/names.h"

#include <algorithm>
#include <cstring>

namespace {

// What a waiting thread has left with the pipe. Whoever makes it possible does the copy for it.
struct waiting_sender : kernel::waiter {
    const std::byte *data;
    std::size_t size;
    waiting_sender(const std::byte *from, std::size_t count) : data(from), size(count) {}
};
struct waiting_receiver : kernel::waiter {
    std::byte *buffer;
    std::size_t length;
    std::size_t received = 0;
    waiting_receiver(std::byte *to, std::size_t count) : buffer(to), length(count) {}
};

// ---------------------------------------------------------------- with the pipe's lock held

std::size_t room(const os_pipe &pipe) {
    return pipe.size - pipe.available;
}

std::size_t wrapped(const os_pipe &pipe, std::size_t index) {
    return index >= pipe.size ? index - pipe.size : index;
}

void put(os_pipe &pipe, const std::byte *data, std::size_t size) {
    const std::size_t start = wrapped(pipe, pipe.read_index + pipe.available);
    const std::size_t before_end = std::min(size, pipe.size - start);
    std::memcpy(pipe.buffer + start, data, before_end);
    if (size > before_end) std::memcpy(pipe.buffer, data + before_end, size - before_end);
    pipe.available += size;
}

void drop(os_pipe &pipe, std::size_t size) {
    pipe.read_index = wrapped(pipe, pipe.read_index + size);
    pipe.available -= size;
}

std::size_t take(os_pipe &pipe, std::byte *buffer, std::size_t length) {
    const std::size_t size = std::min(length, pipe.available);
    const std::size_t before_end = std::min(size, pipe.size - pipe.read_index);
    std::memcpy(buffer, pipe.buffer + pipe.read_index, before_end);
    if (size > before_end) std::memcpy(buffer + before_end, pipe.buffer, size - before_end);
    drop(pipe, size);
    return size;
}

// After every change: does for the waiting threads what has become possible.
void serve_waiting(os_pipe &pipe, kernel::wake_list &wake) {
    for (;;) {
        auto *receiver = static_cast<waiting_receiver *>(pipe.receivers.first());
        auto *sender = static_cast<waiting_sender *>(pipe.senders.first());
        if (receiver != nullptr && pipe.available > 0) {
            receiver->received = take(pipe, receiver->buffer, receiver->length);
            pipe.receivers.serve(*receiver, wake);
        } else if (sender != nullptr && sender->size <= room(pipe)) {
            put(pipe, sender->data, sender->size);
            pipe.senders.serve(*sender, wake);
        } else {
            return;
        }
    }
}

// ---------------------------------------------------------------- waiting

// False when the time ran out.
bool send(os_pipe &pipe, const std::byte *data, std::size_t size, std::int64_t ticks) {
    kernel::thread_test_cancel();
    kernel::wake_list wake;
    std::unique_lock hold(pipe.lock);
    const bool overwrites = ticks == os_overwrite;
    if (overwrites && size > room(pipe)) drop(pipe, size - room(pipe));
    // A small message doesn't overtake a large one that waits already.
    if (size <= room(pipe) && (overwrites || pipe.senders.first() == nullptr)) {
        put(pipe, data, size);
        serve_waiting(pipe, wake);
        return true;
    }
    waiting_sender me(data, size);
    if (pipe.senders.wait(hold, me, os_ticks_to_ms(ticks))) return true;
    hold.lock();
    serve_waiting(pipe, wake); // a smaller message behind this one may fit
    return false;
}

// The bytes received; 0 when the time ran out.
std::size_t receive(os_pipe &pipe, std::byte *buffer, std::size_t length, std::int64_t ticks) {
    kernel::thread_test_cancel();
    kernel::wake_list wake;
    std::unique_lock hold(pipe.lock);
    if (pipe.available > 0) {
        const std::size_t received = take(pipe, buffer, length);
        serve_waiting(pipe, wake);
        return received;
    }
    waiting_receiver me(buffer, length);
    pipe.receivers.wait(hold, me, os_ticks_to_ms(ticks));
    return me.received;
}

// ---------------------------------------------------------------- what the calls share

int result(int value, int error) {
    os_error() = error;
    return value;
}

} // namespace

std::size_t os_pipe_available(os_pipe &pipe) {
    std::lock_guard hold(pipe.lock);
    return pipe.available;
}

os_pipe_waiting os_pipe_clear(os_pipe &pipe) {
    kernel::wake_list wake;
    std::lock_guard hold(pipe.lock);
    const os_pipe_waiting waiting{pipe.senders.size(), pipe.receivers.size()};
    drop(pipe, pipe.available);
    serve_waiting(pipe, wake);
    return waiting;
}

int OS_PIPE_CREATE(os_pipe *pipe, const char *name, void *buffer, std::size_t size) {
    const os_context context = OS_CURRENT_CONTEXT();
    OS_ASSERT(context == OS_CONTEXT_SYSTEM_INIT || context == OS_CONTEXT_THREAD, context);
    os_set_name(pipe->name, name,
                "OS_PIPE_CREATE: Name (%s) longer than %d characters.. truncating\n");
    std::lock_guard hold(pipe->lock);
    pipe->senders.reset();
    pipe->receivers.reset();
    pipe->buffer = static_cast<std::byte *>(buffer);
    pipe->size = size;
    pipe->read_index = pipe->available = 0;
    return 0;
}

int OS_PIPE_DELETE(os_pipe *pipe) {
    os_check_may_wait();
    std::lock_guard hold(pipe->lock);
    if (const std::size_t senders = pipe->senders.size(); senders > 0) {
        log_printf(LOG_ERROR, "OS_PIPE_DELETE: Still %d senders waiting on the pipe %s\n",
                   static_cast<int>(senders), pipe->name);
        return -1;
    }
    if (const std::size_t receivers = pipe->receivers.size(); receivers > 0) {
        log_printf(LOG_ERROR, "OS_PIPE_DELETE: Still %d receivers waiting on the pipe %s\n",
                   static_cast<int>(receivers), pipe->name);
        return -1;
    }
    return 0;
}

int OS_PIPE_SEND_TRYWAIT(os_pipe *pipe, const void *data, std::size_t size) {
    os_check_may_wake();
    if (size > pipe->size) {
        log_printf(LOG_ERROR,
                   "OS_PIPE_SEND_TRYWAIT: Message %d bytes to big for buffer %d size in pipe %s\n",
                   static_cast<int>(size), static_cast<int>(pipe->size), pipe->name);
        return result(-1, OS_EINVAL);
    }
    kernel::wake_list wake;
    std::lock_guard hold(pipe->lock);
    if (size > room(*pipe)) return result(-1, OS_EAGAIN);
    put(*pipe, static_cast<const std::byte *>(data), size);
    serve_waiting(*pipe, wake);
    return result(0, 0);
}

int OS_PIPE_SEND_TIMEDWAIT(os_pipe *pipe, const void *data, std::size_t size, std::int64_t ticks) {
    os_check_may_wait();
    if (size > pipe->size) {
        log_printf(LOG_ERROR, "OS_PIPE_SEND_TIMEDWAIT: Message too big for pipe\n");
        return result(-1, OS_EINVAL);
    }
    if (send(*pipe, static_cast<const std::byte *>(data), size, ticks)) return result(0, 0);
    log_printf(LOG_ERROR, "OS_PIPE_SEND_TIMEDWAIT: Timed out on flag wait for %s\n", pipe->name);
    return result(-1, OS_ETIMEDOUT);
}

int os_pipe_send_wait(os_pipe *pipe, const void *data, std::size_t size) {
    return OS_PIPE_SEND_TIMEDWAIT(pipe, data, size, os_wait_forever);
}

int os_pipe_send_overwrite(os_pipe *pipe, const void *data, std::size_t size) {
    return OS_PIPE_SEND_TIMEDWAIT(pipe, data, size, os_overwrite);
}

int os_pipe_recv_trywait(os_pipe *pipe, void *buffer, std::size_t length) {
    os_check_may_wake();
    kernel::wake_list wake;
    std::lock_guard hold(pipe->lock);
    if (pipe->available == 0) return result(-1, OS_EAGAIN);
    const std::size_t received = take(*pipe, static_cast<std::byte *>(buffer), length);
    serve_waiting(*pipe, wake);
    return result(static_cast<int>(received), 0);
}

int OS_PIPE_RECV_WAIT(os_pipe *pipe, void *buffer, std::size_t length, std::int64_t ticks) {
    os_check_may_wait();
    if (length > pipe->size)
        log_printf(LOG_ERROR,
                   "OS_PIPE_RECV_WAIT: You will not get a %d byte message out of this pipe (%s).  "
                   "Max len %d\n",
                   static_cast<int>(length), pipe->name, static_cast<int>(pipe->size));
    const std::size_t received = receive(*pipe, static_cast<std::byte *>(buffer), length, ticks);
    if (received == 0 && length > 0) return result(-1, OS_ETIMEDOUT);
    return result(static_cast<int>(received), 0);
}

int os_pipe_recv(os_pipe *pipe, void *buffer, std::size_t length) {
    return OS_PIPE_RECV_WAIT(pipe, buffer, length, os_wait_forever);
}

#include "runtime/servant/servant.h"

#include "runtime/logger/logger.h"
#include "runtime/pipes/pipes.h"

#include <array>
#include <cstdlib>
#include <mutex>

#include <unistd.h>

namespace {

constexpr std::size_t queue_length = 32;
constexpr std::size_t stack_size = 16384;
constexpr int priority = 3;

struct {
    std::mutex starting;
    std::atomic<bool> running{false};
    std::atomic<int (*)(int)> close_file{::close};
    os_queue queue;
    std::array<servant_message, queue_length> messages;
    os_thread_record thread;
} servant;

void serve(const servant_message &request) {
    switch (request.kind) {
    case servant_kind::close_file:
        if (servant.close_file.load()(request.fd) < 0)
            log_printf(LOG_ERROR, "SERVANT: Error closing fd %d\n", request.fd);
        break;
    case servant_kind::free_block: std::free(request.block); break;
    case servant_kind::delete_thread: OS_THREAD_DELETE_WAIT(request.thread); break;
    case servant_kind::delete_thread_and_free:
        OS_THREAD_DELETE_WAIT(request.thread);
        std::free(request.block);
        break;
    case servant_kind::call: break;
    default:
        log_printf(LOG_ERROR, "SERVANT: Unknown command received (%d)\n",
                   static_cast<int>(request.kind));
        return;
    }
    if (request.function != nullptr) request.function();
}

void servant_main(std::intptr_t, void *) {
    for (;;) {
        servant_message request{};
        const int size = OS_QUEUE_RECV_WAIT(&servant.queue, &request, sizeof request);
        if (size == sizeof request)
            serve(request);
        else
            log_printf(LOG_ERROR, "SERVANT: Received malformed request message (size %d)\n", size);
    }
}

} // namespace

void servant_close_files_with(int (*close)(int fd)) {
    servant.close_file = close;
}

int servant_start() {
    if (servant.running) return 0;
    std::lock_guard hold(servant.starting);
    if (servant.running) return 0;
    if (OS_QUEUE_CREATE(&servant.queue, "ServantQueue", servant.messages.data(), queue_length,
                        sizeof(servant_message)) != 0) {
        log_printf(LOG_ERROR, "SERVANT: Error creating servant queue\r\n");
        return -1;
    }
    if (OS_THREAD_CREATE(&servant.thread, "Servant", servant_main, 0, nullptr, &servant, stack_size,
                         priority) != 0) {
        log_printf(LOG_ERROR, "SERVANT: Error spawning Servant thread\r\n");
        return -1;
    }
    log_printf(LOG_DEBUG, "SERVANT: Spawned Servant thread\r\n");
    servant.running = true;
    return 0;
}

int servant_request(const servant_message &request, bool wait) {
    if (servant_start() != 0) {
        log_printf(LOG_ERROR, "SERVANT: There was a problem initialising the Servant\n");
        return -1;
    }
    const int status = wait ? OS_QUEUE_SEND_WAIT(&servant.queue, &request, sizeof request)
                            : OS_QUEUE_SEND_TRYWAIT(&servant.queue, &request, sizeof request);
    return status == 0 ? 0 : -1;
}

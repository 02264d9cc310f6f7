// Tasks: threads whose memory the servant frees when they end.
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"
#include "runtime/threads/internal.h"

#include <cstdlib>
#include <new>
#include <type_traits>

struct os_task {
    os_thread_record thread;
    os_task_entry entry;
    std::intptr_t number;
    void *argument;
    void (*reclaimed)();
};
static_assert(std::is_trivially_destructible_v<os_task>, "the servant frees it as a plain block");

namespace {

// The task can't free the ground it stands on, however it ends. The servant waits until it has.
struct left_to_servant {
    os_task *task;
    ~left_to_servant() {
        const kernel::cancel_hold hold; // somebody else may delete the task at this moment
        os_offer_for_deletion();
        const servant_message request{.kind = servant_kind::delete_thread_and_free,
                                      .block = task,
                                      .thread = &task->thread,
                                      .function = task->reclaimed};
        if (servant_request(request, true) != 0)
            log_printf(LOG_ERROR, "ZRTHREAD: servant_request failed\r\n");
    }
};

void run_task(std::intptr_t, void *argument) {
    auto *task = static_cast<os_task *>(argument);
    left_to_servant at_end{task};
    task->entry(task->number, task->argument);
}

} // namespace

os_task *create_task(const char *name, os_task_entry entry, std::intptr_t number, void *argument,
                     std::size_t stack_size, int priority, void (*reclaimed)()) {
    void *block = std::malloc(sizeof(os_task));
    if (block == nullptr) return nullptr;
    auto *task = new (block) os_task{{}, entry, number, argument, reclaimed};
    if (OS_THREAD_CREATE(&task->thread, name, run_task, 1, task, block, stack_size, priority) == 0)
        return task;
    log_printf(LOG_DEBUG, "ZRTHREAD: Unable to create task %s\r\n", name);
    std::free(block);
    return nullptr;
}

os_thread_record *task_thread(os_task *task) {
    return &task->thread;
}

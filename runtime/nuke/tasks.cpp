#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/nuke/nuke.h"

#include <cstdlib>
#include <optional>

int NU_Create_Task(os_thread_record *task, const char *name, os_thread_entry entry,
                   std::intptr_t argument_count, void *argument, void *stack,
                   std::size_t stack_size, int priority) {
    return OS_THREAD_CREATE(task, name, entry, argument_count, argument, stack, stack_size,
                            priority);
}

int NU_Delete_Task(os_thread_record *task) {
    return os_thread_delete(task);
}

os_thread_record *NU_Current_Task() {
    return OS_THREAD_CURRENT_POINTER();
}

void NU_Relinquish() {
    OS_THREAD_YIELD();
}

void NU_Sleep(std::int64_t ticks) {
    OS_SLEEP(ticks);
}

int nuke_ticks_per_second() {
    return os_ticks_per_second();
}

int nuke_ms_per_tick() {
    return os_ms_per_tick();
}

std::uint8_t NU_Change_Priority(os_thread_record *task, int priority) {
    return static_cast<std::uint8_t>(OS_THREAD_CHANGE_PRIORITY(task, priority));
}

int NU_Change_Preemption(int option) {
    thread_local std::optional<int> own_priority; // while preemption is off
    const int before = own_priority ? NU_NO_PREEMPT : NU_PREEMPT;
    os_thread_record *self = NU_Current_Task();
    if (option != NU_NO_PREEMPT && option != NU_PREEMPT) {
        log_printf(LOG_ERROR, "ERROR: Bad preemption option passed\n");
        return 255;
    }
    if (option == before) return before;
    if (option == NU_NO_PREEMPT) {
        own_priority = self != nullptr ? os_thread_force_priority(self, 0) : 0;
        os_scheduler_lock();
    } else {
        os_scheduler_unlock();
        if (self != nullptr) os_thread_force_priority(self, *own_priority);
        own_priority.reset();
    }
    return before;
}

int NU_Allocate_Memory(void *, void **block, std::size_t size) {
    os_check_may_wait();
    *block = std::malloc(size);
    return *block != nullptr ? NU_SUCCESS : NU_NO_MEMORY;
}

int NU_Deallocate_Memory(void *block) {
    std::free(block);
    return NU_SUCCESS;
}

int report_heap() {
    log_printf(LOG_DEBUG, "NUKESTUBS: report_heap\n");
    return -1;
}

int list_dir(const char *path, std::FILE *) {
    log_printf(LOG_DEBUG, "NUKESTUBS: list_dir(%s)\n", path);
    return -1;
}

#include "runtime/sync/sync.h"

#include "runtime/assertions/assertions.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/names.h"

int OS_SEM_CREATE(os_sem *sem, const char *name, unsigned initial_count) {
    os_set_name(sem->name, name,
                "OS_SEM_CREATE: Semaphore name (%s) longer than %d characters.. truncating\n");
    sem->kernel_object.reset(initial_count);
    return 0;
}

int OS_SEM_WAIT(os_sem *sem) {
    const os_context context = OS_CURRENT_CONTEXT();
    if (context != OS_CONTEXT_THREAD || sem == nullptr) {
        if (context == OS_CONTEXT_THREAD)
            log_printf(LOG_DEBUG, "OS_SEM_WAIT bad semaphore pointer\n");
        else
            log_printf(LOG_DEBUG, "OS_SEM_WAIT %s at bad context (%d)\n",
                       sem != nullptr ? sem->name : "", context);
        OS_ASSERT(context == OS_CONTEXT_THREAD, context);
        OS_ASSERT(sem != nullptr, 0);
    }
    sem->kernel_object.wait();
    return 0;
}

int os_sem_timedwait(os_sem *sem, std::int64_t ticks) {
    return sem->kernel_object.wait(os_ticks_to_ms(ticks)) ? 0 : -2;
}

int os_sem_trywait(os_sem *sem) {
    return sem->kernel_object.wait(0) ? 0 : -1;
}

int os_sem_post(os_sem *sem) {
    os_check_may_wake();
    sem->kernel_object.post();
    return 0;
}

int os_sem_count(os_sem *sem, int *count) {
    *count = static_cast<int>(sem->kernel_object.count());
    return 0;
}

int os_sem_delete(os_sem *) {
    return 0;
}

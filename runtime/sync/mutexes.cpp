#include "runtime/sync/sync.h"

#include "runtime/logger/logger.h"
#include "runtime/threads/names.h"

#include <string>

int os_mutex_create(os_mutex *mutex, const char *name) {
    os_set_name(mutex->name, name,
                "OS_SEM_CREATE: Semaphore name (%s) longer than %d characters.. truncating\n");
    mutex->kernel_object.reset();
    mutex->owner = nullptr;
    mutex->count = 0;
    return 0;
}

// Only the owner finds itself in `owner`, and only the owner touches `count`.
int os_mutex_lock(os_mutex *mutex) {
    kernel::thread *self = &kernel::thread_caller();
    if (mutex->owner != self) {
        mutex->kernel_object.lock();
        mutex->owner = self;
    }
    ++mutex->count;
    return 0;
}

int os_mutex_trylock(os_mutex *mutex) {
    kernel::thread *self = &kernel::thread_caller();
    if (mutex->owner != self) {
        if (!mutex->kernel_object.try_lock()) return -1;
        mutex->owner = self;
    }
    ++mutex->count;
    return 0;
}

int os_mutex_unlock(os_mutex *mutex) {
    if (mutex->owner != &kernel::thread_caller()) return -1;
    if (--mutex->count > 0) return 0;
    mutex->owner = nullptr;
    mutex->kernel_object.unlock();
    return 0;
}

int os_mutex_delete(os_mutex *) {
    return 0;
}

int OS_MUTEX_OWNER_NAME(os_mutex *mutex, char *buffer, std::size_t length) {
    if (mutex == nullptr || buffer == nullptr || length == 0) {
        log_printf(LOG_DEBUG, "OS_MUTEX_OWNER_NAME: Bad params\n");
        return -1;
    }
    const kernel::thread *owner = mutex->owner;
    if (owner == nullptr) return -1;
    std::string name = kernel::thread_name(owner);
    if (name.empty()) name = "NoName";
    buffer[name.copy(buffer, length - 1)] = '\0';
    return 0;
}

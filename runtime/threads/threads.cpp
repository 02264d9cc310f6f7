/*
 * Creates, steers and ends threads, each tied to a control record that its creator provides.
 * OS_THREAD_CREATE fills the record and starts thread_shell, which keeps the record in a
 * thread-local and runs the entry. A thread that has offered itself for deletion stays joinable
 * until OS_THREAD_DELETE_WAIT cancels and joins it; another one detaches itself and clears its
 * handle. A null handle therefore means that the kernel's thread must not be touched any more.
 */
#include "runtime/threads/threads.h"

#include "runtime/assertions/assertions.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/internal.h"
#include "runtime/threads/names.h"

#include <mutex>
#include <utility>

namespace {

// The kernel counts the other way round.
constexpr int most_urgent = 31;

thread_local os_thread_record *own_record = nullptr;
thread_local bool has_deleter = false; // whoever deletes this thread also joins it

// Guards every record's `handle` against the end of its thread.
std::mutex handles;

// A thread that nobody will delete reclaims itself, however it ends.
struct departure {
    os_thread_record &self;
    ~departure() {
        own_record = nullptr; // the deleter frees it from now on
        // The deleter joins through the handle, so it must stay set, and the offer has posted the
        // semaphore already.
        if (has_deleter) return;
        {
            std::lock_guard hold(handles);
            kernel::thread_detach(self.handle);
            self.handle = nullptr;
        }
        self.deletion_ready.post(); // the last touch: whoever waits may free the record
    }
};

void thread_shell(void *argument) {
    auto &self = *static_cast<os_thread_record *>(argument);
    own_record = &self;
    // Stands before the entry's call, so what the entry leaves behind is destroyed first and can
    // still use the record, as left_to_servant does.
    departure at_end{self};
    self.entry(self.argument_count, self.argument);
}

// Resets what new work must not inherit. Handle, entry and semaphores stay out of it, because
// os_thread_begin_anew calls this while the thread runs on them.
void make_fresh(os_thread_record &record, const char *name) {
    os_set_name(record.name, name,
                "OS_THREAD_CREATE: Threadname (%s) longer than %d characters.. truncating\n");
    os_give_default_streams(record);
    record.script_context = nullptr;
    record.access_flag = 0;
}

int change_priority(os_thread_record &record, int priority, bool set) {
    std::lock_guard hold(handles);
    if (record.handle == nullptr) {
        log_printf(LOG_ERROR,
                   "OS_THREAD_CHANGE_PRIORITY: Failed to get current scheduling params for %s\n",
                   record.name);
        return -1;
    }
    // The scale is mirrored: the unit's 10 is the kernel's 21, and the same subtraction leads
    // back.
    const int before = most_urgent - kernel::thread_priority(record.handle);
    if (set) kernel::thread_set_priority(record.handle, most_urgent - priority);
    return before;
}

} // namespace

void os_offer_for_deletion() {
    // A second offer does nothing, so deletion_ready gets one post even if a task awaits deletion
    // and then ends through left_to_servant. The caller must have a record.
    if (std::exchange(has_deleter, true)) return;
    own_record->deletion_ready.post();
}

os_context OS_CURRENT_CONTEXT() {
    return static_cast<os_context>(kernel::current_context());
}

int OS_THREAD_CREATE(os_thread_record *record, const char *name, os_thread_entry entry,
                     std::intptr_t argument_count, void *argument, void *stack,
                     std::size_t stack_size, int priority) {
    const os_context context = OS_CURRENT_CONTEXT();
    OS_ASSERT(context == OS_CONTEXT_SYSTEM_INIT || context == OS_CONTEXT_THREAD, context);
    OS_ASSERT(stack != nullptr, 0);
    make_fresh(*record, name);
    record->entry = entry;
    record->argument = argument;
    record->argument_count = argument_count;
    // A record can serve again. A post left from its former thread would let a deleter or a
    // suspended thread through too early.
    record->deletion_ready.reset(0);
    record->suspended.reset(0);
    record->magic = os_thread_magic;

    // The new thread may run to its end before its handle is stored here. It needs this lock to
    // detach itself, and so waits until the handle is there.
    std::lock_guard hold(handles);
    record->handle = kernel::thread_create(record->name, thread_shell, record, stack_size,
                                           most_urgent - priority);
    if (record->handle != nullptr) return 0;
    log_printf(LOG_ERROR, "OS_THREAD_CREATE: Failed to create task %s (%d/%s)\n", record->name,
               OS_EAGAIN, os_error_text(OS_EAGAIN));
    return -1;
}

void os_check_may_wait(const char *file, int line) {
    const os_context context = OS_CURRENT_CONTEXT();
    if (context != OS_CONTEXT_THREAD)
        os_assert_failed("context == OS_CONTEXT_THREAD", context, file, line);
}

void os_check_may_wake(const char *file, int line) {
    if (OS_CURRENT_CONTEXT() == OS_CONTEXT_LISR)
        os_assert_failed("context != OS_CONTEXT_LISR", OS_CONTEXT_LISR, file, line);
}

os_thread_record *OS_THREAD_CURRENT_POINTER() {
    // Also null once departure has begun, as that clears own_record first.
    return OS_CURRENT_CONTEXT() == OS_CONTEXT_LISR ? nullptr : own_record;
}

const char *os_thread_current_name() {
    const os_thread_record *self = OS_THREAD_CURRENT_POINTER();
    return self != nullptr ? self->name : "None";
}

void os_thread_begin_anew(const char *name) {
    make_fresh(*own_record, name);
    os_error() = 0;
    kernel::thread_rename(own_record->name);
}

void OS_THREAD_SUSPEND(os_thread_record *self) {
    OS_ASSERT(self == OS_THREAD_CURRENT_POINTER(), 0);
    self->suspended.wait();
}

void os_thread_resume(os_thread_record *record) {
    os_check_may_wake();
    record->suspended.post();
}

int OS_THREAD_CHANGE_PRIORITY(os_thread_record *record, int priority) {
    // 0 counts as a question here, so only os_thread_force_priority can set the most urgent
    // priority.
    return change_priority(*record, priority, priority > 0);
}

int os_thread_force_priority(os_thread_record *record, int priority) {
    return change_priority(*record, priority, true);
}

int OS_THREAD_YIELD() {
    kernel::thread_yield();
    return 0;
}

void OS_THREAD_CLEANEXIT(std::intptr_t) {
    // The value goes nowhere. The thread's guards still run, so its record is settled as after a
    // return.
    kernel::thread_exit();
}

void OS_THREAD_AWAIT_DELETION() {
    constexpr int seconds = 60;
    OS_ASSERT(own_record != nullptr, 0);
    os_offer_for_deletion();
    // The deleter's cancellation normally ends the thread in this sleep. If it doesn't come, the
    // function returns, but has_deleter stays true and a late OS_THREAD_DELETE_WAIT can still
    // join.
    kernel::thread_sleep(seconds * 1000);
    log_printf(LOG_ERROR,
               "OS_THREAD_AWAIT_DELETION: thread %s was not cancelled after %d seconds, ending "
               "anyway\n",
               own_record->name, seconds);
}

void OS_THREAD_DELETE_WAIT(os_thread_record *record) {
    record->deletion_ready.wait();
    kernel::thread *handle = nullptr;
    {
        std::lock_guard created(handles); // a quick thread is ready before its creator is
        // With the handle taken out, a later os_thread_delete or priority change gets -1 instead
        // of using a joined thread.
        handle = std::exchange(record->handle, nullptr);
    }
    if (handle == nullptr) return; // it had ended by itself or by os_thread_delete
    // Done without the lock: the join lasts until the thread has ended, and other threads need the
    // lock meanwhile to start and end.
    kernel::thread_cancel(handle);
    kernel::thread_join(handle);
}

int os_thread_delete(os_thread_record *record) {
    std::lock_guard hold(handles);
    if (record->handle == nullptr) {
        log_printf(LOG_ERROR, "Failed to delete thread %s\n", record->name);
        return -1;
    }
    // The lock keeps the thread from detaching itself during this call. The handle stays in the
    // record, so OS_THREAD_DELETE_WAIT can still wait for the end.
    kernel::thread_cancel(record->handle);
    return 0;
}

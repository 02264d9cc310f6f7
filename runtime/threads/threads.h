// The unit's threads: named, with a control record, a fixed priority, standard streams of their
// own and an orderly end. Services start their work with create_task; the record and the stack are
// freed by the servant thread after the entry returned.
//
// Priorities run from 0 (most urgent); ordinary services use 9 to 11. Any thread may call this.
#pragma once

#include "platform/kernel/kernel.h"

#include <cstddef>
#include <cstdint>
#include <cstdio>

// ---------------------------------------------------------------- calling contexts

enum os_context {
    OS_CONTEXT_SYSTEM_INIT = 0, // start-up, before the scheduler runs
    OS_CONTEXT_LISR = 1,        // an interrupt service routine
    OS_CONTEXT_HISR = 2,        // a deferred interrupt routine
    OS_CONTEXT_THREAD = 3,
};
os_context OS_CURRENT_CONTEXT();

// Assert that the calling context may wait (only threads may), or may wake others (interrupt
// service routines may not). The assertion names the caller's place.
void os_check_may_wait(const char *file = __builtin_FILE(), int line = __builtin_LINE());
void os_check_may_wake(const char *file = __builtin_FILE(), int line = __builtin_LINE());

// The calling thread's error word. It holds the unit's own numbers (runtime/threads/errors.h) and
// has nothing to do with the C library's errno.
int &os_error();

// ---------------------------------------------------------------- threads

inline constexpr std::size_t os_name_size = 32; // 31 characters and the end
inline constexpr std::uint32_t os_thread_magic = 0x16101953;

using os_thread_entry = void (*)(std::intptr_t argument_count, void *argument);

struct os_thread_record {
    kernel::thread *handle = nullptr;
    std::uint32_t magic = 0;
    os_thread_entry entry = nullptr;
    void *argument = nullptr;
    std::intptr_t argument_count = 0;
    kernel::semaphore deletion_ready{0}; // posted once the thread waits to be deleted or has ended
    std::FILE *stdin_stream = nullptr;
    std::FILE *stdout_stream = nullptr;
    std::FILE *stderr_stream = nullptr;
    char name[os_name_size] = {};
    kernel::semaphore suspended{0};
    void *script_context = nullptr; // the script interpreter's, while the thread runs one
    std::uint32_t access_flag = 0;  // nonzero: the file layer shows and opens protected entries
};

// 0, or -1. `stack` only has to be given; Linux provides the memory. At start-up and in threads.
int OS_THREAD_CREATE(os_thread_record *record, const char *name, os_thread_entry entry,
                     std::intptr_t argument_count, void *argument, void *stack,
                     std::size_t stack_size, int priority);

struct os_task;
using os_task_entry = void (*)(std::intptr_t number, void *argument);

// Null when the task can't be had. Entry, number and argument are the task's own business.
// `reclaimed` is called by the servant once nothing of the task is left.
os_task *create_task(const char *name, os_task_entry entry, std::intptr_t number, void *argument,
                     std::size_t stack_size, int priority, void (*reclaimed)() = nullptr);

// The task's thread record, valid while the task runs.
os_thread_record *task_thread(os_task *task);

// Null in interrupt routines and for threads that this module didn't make.
os_thread_record *OS_THREAD_CURRENT_POINTER();

// "None" without a record.
const char *os_thread_current_name();

// The calling thread begins other work, under another name: streams, rights and error word are as a
// new thread has them.
void os_thread_begin_anew(const char *name);

// The calling thread's streams. Output routines that serve whoever called print to these.
std::FILE *OS_THREAD_STDIN_GET();
std::FILE *OS_THREAD_STDOUT_GET();
std::FILE *OS_THREAD_STDERR_GET();
int OS_THREAD_STDIN_SET(std::FILE *stream);
int OS_THREAD_STDOUT_SET(std::FILE *stream);

// How the first thread's default streams are opened; set once by the file layer. Until then new
// threads use the process's own.
void os_set_stream_opener(std::FILE *(*open)(const char *path, const char *mode));

// Waits until somebody resumes the caller; a resume that came first counts.
void OS_THREAD_SUSPEND(os_thread_record *self);
void os_thread_resume(os_thread_record *record);

// The old priority. A new one of 0 or less only reads.
int OS_THREAD_CHANGE_PRIORITY(os_thread_record *record, int priority);
// Sets it whatever it is.
int os_thread_force_priority(os_thread_record *record, int priority);

int OS_THREAD_YIELD();

// ---------------------------------------------------------------- the end of a thread

[[noreturn]] void OS_THREAD_CLEANEXIT(std::intptr_t value);

// The caller is done and waits until another thread deletes it.
void OS_THREAD_AWAIT_DELETION();

// Waits until the thread is ready for it or has ended, and reclaims it: its record may go
// afterwards, also after os_thread_delete. Once for each thread.
void OS_THREAD_DELETE_WAIT(os_thread_record *record);

// Asks the thread to leave at its next wait, and doesn't wait for that. 0 or -1.
int os_thread_delete(os_thread_record *record);

// One line a thread, in "\r\n".
void os_thread_list_print(std::FILE *stream);

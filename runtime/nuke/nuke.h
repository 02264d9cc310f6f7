// The task, queue, semaphore and event-group calls that older services are written against, over
// the OS layer's objects. BASIC still calls the reports at the end. New code takes
// runtime/threads, runtime/sync and runtime/pipes.
//
// `suspend`: NU_NO_SUSPEND tries once, NU_SUSPEND waits for ever, anything else waits that many
// ticks. 0 is success; what can fail says how in nu_status.
#pragma once

#include "runtime/pipes/pipes.h"
#include "runtime/sync/sync.h"
#include "runtime/threads/threads.h"

#include <cstddef>
#include <cstdint>
#include <cstdio>

enum nu_status : int {
    NU_SUCCESS = 0,
    NU_FAILED = -1,
    NU_SET_EVENTS_FAILED = -8,
    NU_INVALID_MAILBOX = -10,
    NU_INVALID_OPERATION = -13,
    NU_INVALID_SEMAPHORE = -21,
    NU_MAILBOX_RECEIVE_FAILED = -29,
    NU_MAILBOX_SEND_FAILED = -30,
    NU_NO_MEMORY = -32,
    NU_TIMEOUT = -50,
    NU_UNAVAILABLE = -51,
};

inline constexpr std::int64_t NU_NO_SUSPEND = 0;
inline constexpr std::int64_t NU_SUSPEND = -1;

// ---------------------------------------------------------------- tasks

int NU_Create_Task(os_thread_record *task, const char *name, os_thread_entry entry,
                   std::intptr_t argument_count, void *argument, void *stack,
                   std::size_t stack_size, int priority);
// The task leaves at its next wait; OS_THREAD_DELETE_WAIT returns once it has.
int NU_Delete_Task(os_thread_record *task);
os_thread_record *NU_Current_Task();
void NU_Relinquish();
void NU_Sleep(std::int64_t ticks);
int nuke_ticks_per_second();
int nuke_ms_per_tick();

// The old priority; a new one of 0 only reads.
std::uint8_t NU_Change_Priority(os_thread_record *task, int priority);

enum nu_preemption : int { NU_NO_PREEMPT = 8, NU_PREEMPT = 10 };
// While it's off the caller is the most urgent task and keeps out every other that switches it off
// or locks the scheduler, except during waits. The caller's previous option; 255 for a bad one.
int NU_Change_Preemption(int option);

// ---------------------------------------------------------------- queues
//
// Sizes count words of 32 bits.

enum nu_message_type : int { NU_FIXED_SIZE, NU_VARIABLE_SIZE };
enum nu_suspend_type : int { NU_FIFO, NU_PRIORITY };

int NU_Create_Queue(os_queue *queue, const char *name, void *buffer, std::size_t size,
                    int message_type, std::size_t message_size, int suspend_type);
int NU_Send_To_Queue(os_queue *queue, const void *message, std::size_t size, std::int64_t suspend);
int NU_Receive_From_Queue(os_queue *queue, void *message, std::size_t size,
                          std::size_t *actual_size, std::int64_t suspend);

// ---------------------------------------------------------------- semaphores and mutexes

int NU_Create_Semaphore(os_sem *sem, const char *name, unsigned initial_count);
int NU_Delete_Semaphore(os_sem *sem);
int NU_Release_Semaphore(os_sem *sem);
int NU_Obtain_Semaphore(os_sem *sem, std::int64_t suspend);

int nuke_mutex_obtain(os_mutex *mutex, bool wait);
int nuke_mutex_release(os_mutex *mutex);

// ---------------------------------------------------------------- event groups

enum nu_event_operation : int {
    NU_OR = 0, // for setting: adds the bits
    NU_OR_CONSUME = 1,
    NU_AND = 2, // for setting: clears all others
    NU_AND_CONSUME = 3,
};

int NU_Create_Event_Group(os_event_flags *group, const char *name);
int NU_Delete_Event_Group(os_event_flags *group);
int NU_Set_Events(os_event_flags *group, std::uint32_t bits, int operation);
int NU_Retrieve_Events(os_event_flags *group, std::uint32_t bits, int operation,
                       std::uint32_t *retrieved, std::int64_t suspend);

// ---------------------------------------------------------------- mailboxes

int NU_Create_Mailbox(os_mailbox *mailbox, const char *name);
int NU_Delete_Mailbox(os_mailbox *mailbox);
int NU_Send_To_Mailbox(os_mailbox *mailbox, const os_message &message, std::int64_t suspend);
int NU_Receive_From_Mailbox(os_mailbox *mailbox, os_message *message, std::int64_t suspend);

// ---------------------------------------------------------------- memory and old reports

// Threads only. There is one pool, so `pool` may be null.
int NU_Allocate_Memory(void *pool, void **block, std::size_t size);
int NU_Deallocate_Memory(void *block);

// These only leave a line in the log.
int report_heap();
int list_dir(const char *path, std::FILE *stream);

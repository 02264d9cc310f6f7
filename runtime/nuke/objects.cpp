#include "runtime/assertions/assertions.h"
#include "runtime/nuke/nuke.h"
#include "runtime/threads/errors.h"

namespace {

constexpr std::size_t word = sizeof(std::uint32_t);

// The status of a pipe's call that didn't succeed.
int queue_failure(std::int64_t suspend) {
    return suspend > 0 && os_error() == OS_ETIMEDOUT ? NU_TIMEOUT : NU_FAILED;
}

// The status of a mailbox's call.
int mailbox_status(int result, int failure) {
    if (result == 0) return NU_SUCCESS;
    return result == -2 ? NU_TIMEOUT : failure;
}

} // namespace

// ---------------------------------------------------------------- queues

int NU_Create_Queue(os_queue *queue, const char *name, void *buffer, std::size_t size,
                    int message_type, std::size_t message_size, int suspend_type) {
    OS_ASSERT(message_type == NU_FIXED_SIZE, message_type);
    OS_ASSERT(suspend_type == NU_FIFO, suspend_type);
    return OS_QUEUE_CREATE(queue, name, buffer, size / message_size, message_size * word);
}

int NU_Send_To_Queue(os_queue *queue, const void *message, std::size_t size, std::int64_t suspend) {
    const int status = suspend == NU_NO_SUSPEND
                           ? OS_QUEUE_SEND_TRYWAIT(queue, message, size * word)
                           : os_queue_send_timedwait(queue, message, size * word, suspend);
    return status == 0 ? NU_SUCCESS : queue_failure(suspend);
}

int NU_Receive_From_Queue(os_queue *queue, void *message, std::size_t size,
                          std::size_t *actual_size, std::int64_t suspend) {
    const int received = suspend == NU_NO_SUSPEND
                             ? os_queue_recv_trywait(queue, message, size * word)
                             : os_queue_recv_timedwait(queue, message, size * word, suspend);
    if (received < 0) return queue_failure(suspend);
    if (actual_size != nullptr) *actual_size = static_cast<std::size_t>(received) / word;
    return NU_SUCCESS;
}

// ---------------------------------------------------------------- semaphores and mutexes

int NU_Create_Semaphore(os_sem *sem, const char *name, unsigned initial_count) {
    return OS_SEM_CREATE(sem, name, initial_count);
}

int NU_Delete_Semaphore(os_sem *sem) {
    return os_sem_delete(sem);
}

int NU_Release_Semaphore(os_sem *sem) {
    return os_sem_post(sem) == 0 ? NU_SUCCESS : NU_INVALID_SEMAPHORE;
}

int NU_Obtain_Semaphore(os_sem *sem, std::int64_t suspend) {
    if (suspend == NU_SUSPEND) return OS_SEM_WAIT(sem);
    return os_sem_timedwait(sem, suspend) == 0 ? NU_SUCCESS : NU_UNAVAILABLE;
}

int nuke_mutex_obtain(os_mutex *mutex, bool wait) {
    return wait ? os_mutex_lock(mutex) : os_mutex_trylock(mutex);
}

int nuke_mutex_release(os_mutex *mutex) {
    return os_mutex_unlock(mutex);
}

// ---------------------------------------------------------------- event groups

int NU_Create_Event_Group(os_event_flags *group, const char *name) {
    return OS_EVENT_FLAG_CREATE(group, name);
}

int NU_Delete_Event_Group(os_event_flags *group) {
    return os_event_flag_delete(group);
}

int NU_Set_Events(os_event_flags *group, std::uint32_t bits, int operation) {
    if (operation != NU_OR && operation != NU_AND) return NU_INVALID_OPERATION;
    const int status =
        os_event_flag_set(group, bits, operation == NU_OR ? OS_EVENT_OR : OS_EVENT_AND);
    return status == 0 ? NU_SUCCESS : NU_SET_EVENTS_FAILED;
}

int NU_Retrieve_Events(os_event_flags *group, std::uint32_t bits, int operation,
                       std::uint32_t *retrieved, std::int64_t suspend) {
    if (operation < NU_OR || operation > NU_AND_CONSUME) return NU_INVALID_OPERATION;
    const bool any = operation == NU_OR || operation == NU_OR_CONSUME;
    const bool consumes = operation == NU_OR_CONSUME || operation == NU_AND_CONSUME;
    const int options = (any ? OS_EVENT_ANY : OS_EVENT_ALL) | (consumes ? OS_EVENT_CONSUME : 0);
    const int status = OS_EVENT_FLAG_TIMEDWAIT(group, bits, options, retrieved, suspend);
    return status == 0 ? NU_SUCCESS : NU_TIMEOUT;
}

// ---------------------------------------------------------------- mailboxes

int NU_Create_Mailbox(os_mailbox *mailbox, const char *name) {
    return os_mailbox_create(mailbox, name) == 0 ? NU_SUCCESS : NU_INVALID_MAILBOX;
}

int NU_Delete_Mailbox(os_mailbox *mailbox) {
    return os_mailbox_delete(mailbox) == 0 ? NU_SUCCESS : NU_INVALID_MAILBOX;
}

int NU_Send_To_Mailbox(os_mailbox *mailbox, const os_message &message, std::int64_t suspend) {
    const int result = suspend == NU_NO_SUSPEND ? os_mailbox_send_try(mailbox, message)
                                                : os_mailbox_send_timed(mailbox, message, suspend);
    return mailbox_status(result, NU_MAILBOX_SEND_FAILED);
}

int NU_Receive_From_Mailbox(os_mailbox *mailbox, os_message *message, std::int64_t suspend) {
    const int result = suspend == NU_NO_SUSPEND
                           ? os_mailbox_receive_try(mailbox, message)
                           : os_mailbox_receive_timed(mailbox, message, suspend);
    return mailbox_status(result, NU_MAILBOX_RECEIVE_FAILED);
}

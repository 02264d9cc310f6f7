// Semaphores, recursive mutexes, event flags and one-message mailboxes.
//
// The caller owns each object's memory and creates it in place. Time-outs are OS ticks of 10 ms
// from the call. Waiting is for threads only; posting and setting also work from deferred
// routines. Results: 0 done, -1 not done, -2 the time ran out.
#pragma once

#include "runtime/threads/threads.h"

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

// The kernel's time-out for one in OS ticks; below 0 is for ever in both.
constexpr std::int64_t os_ticks_to_ms(std::int64_t ticks) {
    return ticks < 0 ? kernel::forever : ticks * kernel::ms_per_tick;
}

// ---------------------------------------------------------------- semaphores

struct os_sem {
    kernel::semaphore kernel_object{0};
    char name[os_name_size] = {};
};

int OS_SEM_CREATE(os_sem *sem, const char *name, unsigned initial_count);
int OS_SEM_WAIT(os_sem *sem);
int os_sem_timedwait(os_sem *sem, std::int64_t ticks);
int os_sem_trywait(os_sem *sem);
int os_sem_post(os_sem *sem);
int os_sem_count(os_sem *sem, int *count);
int os_sem_delete(os_sem *sem);

// Holds a semaphore that is used as a lock. As with a mutex, a cancelled thread doesn't leave while
// it waits here, so that destructors may lock.
class os_sem_guard {
  public:
    explicit os_sem_guard(os_sem &sem) : sem_(sem) {
        const kernel::cancel_hold hold;
        OS_SEM_WAIT(&sem_);
    }
    ~os_sem_guard() { os_sem_post(&sem_); }
    os_sem_guard(const os_sem_guard &) = delete;
    os_sem_guard &operator=(const os_sem_guard &) = delete;

  private:
    os_sem &sem_;
};

// ---------------------------------------------------------------- mutexes

int os_mutex_create(struct os_mutex *mutex, const char *name);

struct os_mutex {
    os_mutex() = default; // to be created
    explicit os_mutex(const char *given) { os_mutex_create(this, given); }

    kernel::mutex kernel_object;
    std::atomic<kernel::thread *> owner{nullptr};
    int count = 0;
    char name[os_name_size] = {};
};

int os_mutex_lock(os_mutex *mutex);
int os_mutex_trylock(os_mutex *mutex);
int os_mutex_unlock(os_mutex *mutex);
int os_mutex_delete(os_mutex *mutex);
int OS_MUTEX_OWNER_NAME(os_mutex *mutex, char *buffer, std::size_t length);

class os_mutex_guard {
  public:
    explicit os_mutex_guard(os_mutex &mutex) : mutex_(mutex) { os_mutex_lock(&mutex_); }
    ~os_mutex_guard() { os_mutex_unlock(&mutex_); }
    os_mutex_guard(const os_mutex_guard &) = delete;
    os_mutex_guard &operator=(const os_mutex_guard &) = delete;

  private:
    os_mutex &mutex_;
};

// ---------------------------------------------------------------- event flags

struct os_event_flags {
    kernel::flag_word kernel_object;
    char name[os_name_size] = {};
};

enum os_event_options { OS_EVENT_ANY = 1, OS_EVENT_ALL = 2, OS_EVENT_CONSUME = 4 };
enum os_event_operation { OS_EVENT_OR = 1, OS_EVENT_AND = 2 };

int OS_EVENT_FLAG_CREATE(os_event_flags *flags, const char *name);
int os_event_flag_set(os_event_flags *flags, std::uint32_t bits, int operation);
int OS_EVENT_FLAG_WAIT(os_event_flags *flags, std::uint32_t bits, int options,
                       std::uint32_t *value);
int OS_EVENT_FLAG_TIMEDWAIT(os_event_flags *flags, std::uint32_t bits, int options,
                            std::uint32_t *value, std::int64_t ticks);
// The flag word when the condition holds, else 0.
std::uint32_t OS_EVENT_FLAG_TRYWAIT(os_event_flags *flags, std::uint32_t bits, int options,
                                    std::uint32_t *value);
int os_event_flag_delete(os_event_flags *flags);

// ---------------------------------------------------------------- mailboxes

// A word is as wide as a pointer, since most messages carry one.
using os_message = std::array<std::uintptr_t, 4>;

struct os_mailbox {
    kernel::semaphore full{0};
    kernel::semaphore empty{1};
    os_message message{};
    char name[os_name_size] = {};
};

int os_mailbox_create(os_mailbox *mailbox, const char *name);
int os_mailbox_send(os_mailbox *mailbox, const os_message &message);
int os_mailbox_send_timed(os_mailbox *mailbox, const os_message &message, std::int64_t ticks);
int os_mailbox_send_try(os_mailbox *mailbox, const os_message &message);
int os_mailbox_receive(os_mailbox *mailbox, os_message *message);
int os_mailbox_receive_timed(os_mailbox *mailbox, os_message *message, std::int64_t ticks);
int os_mailbox_receive_try(os_mailbox *mailbox, os_message *message);
int os_mailbox_delete(os_mailbox *mailbox);

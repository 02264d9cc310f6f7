// What the parts of the kernel layer share among themselves.
#pragma once

#include "platform/kernel/kernel.h"

#include <limits>

#include <pthread.h>

#include <atomic>

namespace kernel {

inline constexpr std::int64_t never = std::numeric_limits<std::int64_t>::max();

// Blocks are recycled and never freed, so that a late `unpark` of a thread that has just ended
// wakes somebody for nothing at worst.
struct thread {
    enum park_state : std::uint32_t { running, parked, notified };

    std::atomic<std::uint32_t> state{running};
    std::atomic<std::int64_t> deadline{never}; // while parked
    std::atomic<bool> cancelled{false};
    std::atomic<int> priority{0};
    bool deaf = false; // a cancel doesn't end its waits: it unwinds already, or holds back
    bool left_cancelled = false;
    semaphore ended{0};               // for whoever joins; Linux needn't be asked
    std::atomic<bool> counted{false}; // `settle` waits for this thread
    std::atomic<bool> outside{false}; // in a Linux call that may block

    // Guarded by the thread table's lock.
    bool live = false;
    bool detached = false;

    std::string name;
    unsigned id = 0;
    thread_entry entry = nullptr;
    void *argument = nullptr;
    pthread_t handle{};
    std::atomic<std::uintptr_t> stack_base{0};
    std::size_t stack_size = 0;
};

// Whether the caller was cancelled and has to unwind from its wait.
bool must_leave(const thread &self);

// Sleeps until somebody unparks the caller or the clock reaches `deadline`. May return early.
void park(thread &self, std::int64_t deadline);
void unpark(thread &target);

// How many of the kernel's threads run at this moment. Whoever finds them at rest sees what they
// did; among themselves the count orders nothing, or no race between two that wait now and then
// would show.
extern std::atomic<int> busy_threads;
inline void count_busy() {
    busy_threads.fetch_add(1, std::memory_order_relaxed);
}
inline void count_resting() {
    busy_threads.fetch_sub(1, std::memory_order_release);
}

// Wakes the threads whose time-out has come.
void wake_overdue(std::int64_t now);

// Runs `routine` on this thread as an interrupt would.
void run_in_context(context where, void (*routine)());

// Runs what was raised meanwhile, unless interrupts are masked or held back.
void deliver_interrupts();

// The caller lets go of the scheduler lock altogether: how often it had taken it.
unsigned scheduler_release();
void scheduler_regain(unsigned depth);

// The scheduler lock is let go around a wait.
class scheduler_pause {
  public:
    scheduler_pause() : depth_(scheduler_release()) {}
    ~scheduler_pause() { scheduler_regain(depth_); }
    scheduler_pause(const scheduler_pause &) = delete;
    scheduler_pause &operator=(const scheduler_pause &) = delete;

  private:
    unsigned depth_;
};

void start_deferred_thread();

// So that a thread that has used up its stack can still say so.
void provide_fault_stack();
// Returns when the unit can do without it.
void thread_is_missing(const char *name);

} // namespace kernel

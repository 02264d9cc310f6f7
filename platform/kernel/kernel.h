// The real-time kernel that the unit's OS layer stands on, played over Linux threads.
//
// Threads with priorities, counting semaphores, mutexes, flag words, interrupts with deferred
// routines, interrupt masking, the scheduler lock and one clock. Nothing else in the program
// knows Linux threads. Services use what stands on it: runtime/threads, sync,
// interrupts and timers.
//
// Every wait in this file is also the place where a cancelled thread leaves: it unwinds with
// `thread_cancelled`, so that its guards let go of what it holds. Don't catch (...) around a wait
// without throwing it on.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

namespace kernel {

// ---------------------------------------------------------------- where the caller runs

enum class context { startup = 0, interrupt = 1, deferred = 2, thread = 3 };

// Startup for a thread that this layer doesn't know, such as the process's first one.
context current_context();

// ---------------------------------------------------------------- the clock

inline constexpr int ms_per_tick = 10;
inline constexpr std::int64_t forever = -1;

// Milliseconds since the kernel started. All time-outs of this layer count them.
//
// What counts time wraps some day, and units run for years. With KARTO_UPTIME_MS in the environment
// the clock starts with as many milliseconds instead of 0, and KARTO_WALL_AHEAD_S puts the host's
// clock so many seconds ahead: a test or a scenario then passes such a day.
std::int64_t now_ms();
std::int64_t first_ms(); // what the clock started with

// The same clock in nanoseconds, for the chip's free-running counter.
std::int64_t now_ns();

// The host's wall clock: milliseconds since 1970, UTC. A manual clock drives it too.
std::int64_t wall_ms();

// Called in interrupt context once for every millisecond, none left out. One handler; the
// software timers own it.
void set_clock_interrupt(void (*handler)());

// The machine's side: for a device that has something to do every few milliseconds, but not exactly
// then. The clock's thread, which wakes up anyway, calls it once a tick (a manual clock every
// millisecond). One device.
void set_clock_device(void (*work)());

// Starts the clock and the thread that runs deferred routines. Once, before any other thread.
// With `manual` time stands still until `advance` moves it, and a test decides what time it is.
void start(bool manual_clock = false);
bool clock_is_manual();

// Manual clock only. Moves time on, a millisecond at a time; after each one it lets every thread
// that woke run until all wait again, so that what a test sees doesn't depend on the machine.
void advance(std::int64_t ms);

// Manual clock only. Lets every thread run until all wait; false when some still run after twenty
// seconds of real time. A thread inside `outside_kernel` counts as waiting.
bool settle();

// Around a Linux call that may block (a socket, a terminal): others needn't wait for this thread,
// and the scheduler lock is let go.
class outside_kernel {
  public:
    outside_kernel();
    ~outside_kernel();
    outside_kernel(const outside_kernel &) = delete;
    outside_kernel &operator=(const outside_kernel &) = delete;

  private:
    unsigned scheduler_depth_;
};

// ---------------------------------------------------------------- threads

struct thread_cancelled {};

// A thread's control block. It lives from `thread_create` until the thread has ended and was
// joined or detached.
struct thread;

using thread_entry = void (*)(void *argument);

// Priorities run from 0 (least urgent) to 31; those of runtime/threads, which all services know,
// run the other way round. Linux shares the processor as it sees fit; among threads that wait for
// the same object the more urgent one is served first. Null when Linux gives no thread.
// `stack_size` is raised to at least 256 KiB.
thread *thread_create(const char *name, thread_entry entry, void *argument, std::size_t stack_size,
                      int priority);

// The caller's own block; null outside the kernel's threads.
thread *thread_self();

// The same for any caller: a library's thread gets a block on the spot.
thread &thread_caller();

// Makes the calling Linux thread one of the kernel's, for the program's first thread and tests.
thread *thread_adopt(const char *name, int priority);

// Asks the thread to leave at its next wait. Returns at once.
void thread_cancel(thread *target);

// Leaves here when somebody cancelled the caller.
void thread_test_cancel();

// Waits until the thread has ended and frees its block. True when it left because it was
// cancelled.
bool thread_join(thread *target);

// Nobody will join the thread: its block goes when it ends.
void thread_detach(thread *target);

// While one exists its thread isn't cancelled: work that must not stop half-way, such as changing a
// drive's tables, goes on through its waits. The next wait after it is where the thread leaves.
class cancel_hold {
  public:
    cancel_hold();
    ~cancel_hold();
    cancel_hold(const cancel_hold &) = delete;
    cancel_hold &operator=(const cancel_hold &) = delete;

  private:
    bool before_;
};

// The caller was cancelled in a wait and stays until its next one.
void thread_leave_later();

// For waits in a callback of the C library, whose locks stay taken when an exception passes: what
// `wait` returns, or `cancelled` when the caller was cancelled and will leave at its next wait.
template <typename Wait, typename Result> Result leave_later(Wait &&wait, Result cancelled) {
    try {
        return wait();
    } catch (const thread_cancelled &) {
        thread_leave_later();
        return cancelled;
    }
}

[[noreturn]] void thread_exit();

void thread_yield();
void thread_sleep(std::int64_t ms);
// Lets work gather for a fraction of a millisecond, whatever drives the clock, so that whoever
// brings it needn't wake the caller for every piece. It counts as busy meanwhile.
void thread_linger();

int thread_priority(const thread *target);
void thread_set_priority(thread *target, int priority);
std::string thread_name(const thread *target);
void thread_rename(const char *name); // the caller

struct thread_info {
    unsigned id;
    std::string name;
    std::int64_t run_ms;
    int priority;
    bool waiting;
    bool timed; // waiting with a time-out
    std::uintptr_t stack_base;
    std::size_t stack_size;
};

// All live threads, oldest first.
std::vector<thread_info> thread_list();

// ---------------------------------------------------------------- objects to wait on
//
// `timeout_ms`: `forever`, or milliseconds from now; 0 tries once. Posting and setting are allowed
// in every context and never wait. The most urgent waiter is served first, equals in their order.

// One wait, on the waiting thread's stack. An object that needs to know what is waited for derives
// from it.
struct waiter {
    thread *owner = nullptr;
    int priority = 0;
    waiter *next = nullptr;
    std::atomic<bool> granted{false};
};

// Those who were served and still have to be woken. Declared before the guard of the object's lock,
// it wakes them once the lock is free. A waiter that was woken may be gone, and its object too.
class wake_list {
  public:
    wake_list() = default;
    ~wake_list();
    wake_list(const wake_list &) = delete;
    wake_list &operator=(const wake_list &) = delete;

  private:
    friend class wait_queue;
    waiter *first_ = nullptr;
    waiter **end_ = &first_;
};

// The waiters of one object, the most urgent first. That object's lock guards the queue, and
// whoever changes the object gives the waiters what they wait for.
class wait_queue {
  public:
    waiter *first() const { return first_; }
    std::size_t size() const;
    // Queues the caller, lets go of the lock and waits. True when it was served; `hold` stays free.
    bool wait(std::unique_lock<std::mutex> &hold, waiter &me, std::int64_t timeout_ms);
    void serve(waiter &served, wake_list &wake);
    void reset() { first_ = nullptr; }

  private:
    bool remove(const waiter &leaver);
    waiter *first_ = nullptr;
};

class semaphore {
  public:
    constexpr explicit semaphore(unsigned initial = 0) : count_(initial) {}
    // Starts afresh; nobody may be waiting.
    void reset(unsigned initial);
    bool wait(std::int64_t timeout_ms = forever);
    // The same for a caller that must not leave here when it was cancelled.
    bool wait_uncancelled(std::int64_t timeout_ms = forever);
    void post();
    unsigned count() const;

  private:
    mutable std::mutex lock_;
    std::atomic<unsigned> count_; // changed with the lock held
    wait_queue waiters_;
};

// A plain mutex for threads: not recursive. Whoever runs takes it while it is free; the most urgent
// waiter gets it for certain once he has waited for long. A cancelled thread doesn't leave here, so
// that destructors may lock.
class mutex {
  public:
    void lock();
    bool try_lock() { return !taken_.exchange(true, std::memory_order_acquire); }
    void unlock();
    void reset(); // nobody may be waiting

  private:
    std::atomic<bool> taken_{false};
    std::mutex lock_; // guards what follows
    wait_queue waiters_;
    bool somebody_comes_ = false; // was woken, and will try once more
};

// A word of 32 flags.
class flag_word {
  public:
    enum class mode { all, any };
    void reset();
    void set(std::uint32_t bits);
    // Clears every flag that isn't in `bits`.
    void keep(std::uint32_t bits);
    std::uint32_t value() const;
    // The word that satisfied the wait, before the waited bits were consumed; 0 on a time-out.
    std::uint32_t wait(std::uint32_t bits, mode how, bool consume,
                       std::int64_t timeout_ms = forever);

  private:
    mutable std::mutex lock_;
    std::uint32_t value_ = 0;
    wait_queue waiters_;
};

// ---------------------------------------------------------------- interrupts

// While one exists, no interrupt routine runs and no other thread holds one: the unit's way to
// guard a few words that interrupt routines share. Nestable. Held for a few instructions, never
// across a wait, a system call or the copy of a picture.
class interrupt_mask {
  public:
    interrupt_mask();
    ~interrupt_mask();
    interrupt_mask(const interrupt_mask &) = delete;
    interrupt_mask &operator=(const interrupt_mask &) = delete;
};

bool interrupts_masked();

// Runs one at a time with the others, in posting order, on a thread of their own and in deferred
// context. `count` tells how many posts this run answers. It must not wait.
struct deferred_routine {
    void (*run)(std::uint32_t count, void *argument) = nullptr;
    void *argument = nullptr;
    // Owned by the kernel.
    std::uint32_t posts = 0;
    deferred_routine *next = nullptr;
};

// From any context. Posts made before the routine runs coalesce into one run.
void deferred_post(deferred_routine &routine);

// Takes the routine off the queue and waits until it no longer runs, unless it calls this itself.
void deferred_forget(deferred_routine &routine);

// A service routine runs in interrupt context with interrupts masked.
using service_routine = void (*)(unsigned vector, void *argument);

inline constexpr unsigned vectors = 64;

// A vector has one service routine; a new vector starts masked.
void interrupt_attach(unsigned vector, service_routine service, void *argument);
void interrupt_detach(unsigned vector);
void vector_mask(unsigned vector);
void vector_unmask(unsigned vector);

// The hardware's side: asks for the vector's service routine. It runs at once on the caller's
// thread, or as soon as interrupts and the vector are unmasked; a vector raised twice before that
// is served once. Never waits.
void interrupt_raise(unsigned vector);

// The cause went away, for instance because somebody polled the device: nothing is left to serve.
void interrupt_withdraw(unsigned vector);

// Around a device model's work under its own lock: an interrupt that it raises waits until the
// model has let go, since the service routine reads the model's registers.
class interrupt_hold {
  public:
    interrupt_hold();
    ~interrupt_hold();
    interrupt_hold(const interrupt_hold &) = delete;
    interrupt_hold &operator=(const interrupt_hold &) = delete;
};

// ---------------------------------------------------------------- the scheduler lock

// Keeps out every other thread that takes it. Nestable, and let go while its holder waits for an
// object of this layer, as a kernel that switches threads would.
void scheduler_lock();
void scheduler_unlock();

} // namespace kernel

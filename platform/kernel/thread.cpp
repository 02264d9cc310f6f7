/*
 * Gives threads their life on top of Linux threads. A control block comes from a pool, is entered
 * in the table, is run by `thread_main` and returns to the pool after a join or detach. Linux
 * knows the created threads as detached; a joiner waits for the block's `ended` semaphore instead.
 * Cancelling sets a flag and wakes the target, which throws at its next wait and is caught in
 * `thread_main`. The table's lock guards the lists, the names and the decision who gives a block
 * back.
 */
#include "platform/kernel/internal.h"

#include <algorithm>
#include <exception>
#include <utility>

#include <sched.h>
#include <time.h>

namespace kernel {

std::atomic<int> busy_threads{0};

namespace {

constexpr std::size_t smallest_stack = 256 * 1024;
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr std::size_t stack_factor = 4; // instrumented frames are several times as large
#else
constexpr std::size_t stack_factor = 1;
#endif

// `live` grows at its end, which makes `thread_list` run from oldest to newest. Ids go on counting
// when a block is used again, so they tell its successive threads apart.
struct thread_table {
    std::mutex lock;
    std::vector<thread *> live;
    std::vector<thread *> unused;
    unsigned last_id = 0;
};

thread_table &table() {
    static thread_table *const the_table = new thread_table; // outlives every thread
    return *the_table;
}

// Set for guests too. The flag beside it separates them from the kernel's own threads, so
// `thread_self` is null for a guest that wasn't adopted.
thread_local thread *own_block = nullptr;
thread_local bool own_is_kernel_thread = false;

thread *take_block(const char *name, int priority) {
    std::lock_guard hold(table().lock);
    thread *block = nullptr;
    if (table().unused.empty()) {
        block = new thread;
    } else {
        block = table().unused.back();
        table().unused.pop_back();
    }
    block->name = name;
    block->id = ++table().last_id;
    block->priority = priority;
    block->deadline = never;
    block->cancelled = false;
    // A thread that ended before it was detached has posted this and nobody took the post. Left
    // there, it would let the next owner's joiner through at once.
    block->ended.reset(0);
    block->deaf = block->left_cancelled = block->detached = false;
    return block;
}

void enlist(thread *block) {
    std::lock_guard hold(table().lock);
    block->live = true;
    table().live.push_back(block);
}

// The table's lock is held.
void recycle(thread *block) {
    table().unused.push_back(block);
}

// Under one lock the block either goes to the pool or is announced to a joiner. The caller mustn't
// touch it afterwards, as it may already serve another thread.
void retire(thread *block) {
    std::lock_guard hold(table().lock);
    block->live = false;
    std::erase(table().live, block);
    if (block->detached)
        recycle(block);
    else
        block->ended.post();
}

// A Linux thread that only visits (a library's, a test's) gives its block back when it ends.
struct guest_block {
    thread *block = nullptr;
    ~guest_block() {
        if (block == nullptr) return;
        if (block->counted) {
            block->counted = false;
            count_resting();
        }
        // Nobody joins a guest, so `retire` has to take the pool's branch. A guest that was never
        // adopted isn't in `live`, and erasing it there does nothing.
        block->detached = true;
        retire(block);
        own_block = nullptr;
    }
};
thread_local guest_block guest;

// Carries `thread_exit` up to `thread_main`, so that destructors on the way run. A joiner then
// gets false, as after an ordinary return.
struct thread_finished {};

void tell_linux_the_name(const std::string &name) {
    // Linux takes 15 characters and the terminator and refuses longer names outright.
    // "MaintenanceWorker" becomes "MaintenanceWork".
    constexpr std::size_t longest = 15;
    pthread_setname_np(pthread_self(), name.substr(0, longest).c_str());
}

void *thread_main(void *argument) {
    auto *self = static_cast<thread *>(argument);
    own_block = self;
    own_is_kernel_thread = true;
    // To within a page, without asking Linux for it.
    self->stack_base =
        reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0)) - self->stack_size;
    provide_fault_stack();
    tell_linux_the_name(self->name);
    try {
        self->entry(self->argument);
    } catch (const thread_cancelled &) {
        self->left_cancelled = true;
    } catch (const thread_finished &) {
    }
    scheduler_release();
    own_block = nullptr;
    own_is_kernel_thread = false;
    // Cleared before `retire`, after which the block may be somebody else's. `count_resting` comes
    // last, so the thread counts as busy until it has left the table.
    self->counted = false;
    retire(self);
    count_resting();
    return nullptr;
}

// Processor time, not time since the start: 2 s and 345,678,901 ns give 2345. The handle is good
// because a thread leaves `live`, under the lock that `thread_list` holds, before it ends.
std::int64_t run_time_ms(const thread &block) {
    clockid_t clock{};
    timespec used{};
    if (pthread_getcpuclockid(block.handle, &clock) != 0 || clock_gettime(clock, &used) != 0)
        return 0;
    return std::int64_t{used.tv_sec} * 1000 + used.tv_nsec / 1'000'000;
}

} // namespace

thread &thread_caller() {
    if (own_block == nullptr) {
        own_block = guest.block = take_block("guest", 0);
        own_block->handle = pthread_self();
    }
    return *own_block;
}

thread *thread_create(const char *name, thread_entry entry, void *argument, std::size_t stack_size,
                      int priority) {
    thread *block = take_block(name, priority);
    block->entry = entry;
    block->argument = argument;
    // A request of 0 gives 262,144 bytes, or four times as many with a sanitizer.
    block->stack_size = std::max(stack_size, smallest_stack) * stack_factor;
    block->counted = true;
    block->state = thread::running;

    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, block->stack_size);
    pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
    // Counted before the thread exists. If it counted itself, a `settle` right after the creation
    // could find everybody waiting before the thread had begun. A failure takes the count back
    // below.
    count_busy();
    int status = 0;
    {
        // The new thread's first act may be to list all threads: its handle must stand by then.
        std::lock_guard hold(table().lock);
        status = pthread_create(&block->handle, &attributes, thread_main, block);
        if (status == 0) {
            // A thread that ends at once stops at this lock in `retire`, so it can't be erased
            // before it was entered.
            block->live = true;
            table().live.push_back(block);
        } else {
            recycle(block);
        }
    }
    pthread_attr_destroy(&attributes);
    if (status == 0) return block;
    count_resting();
    // Uses the caller's `name`, as the block is back in the pool and may have a new one. The lock
    // is free by now, since this call may restart the process.
    thread_is_missing(name);
    return nullptr;
}

thread *thread_self() {
    return own_is_kernel_thread ? own_block : nullptr;
}

// Turns the caller's guest block into a listed one. Once per thread: a second call would enter and
// count it twice.
thread *thread_adopt(const char *name, int priority) {
    thread &self = thread_caller();
    {
        std::lock_guard hold(table().lock);
        self.name = name;
    }
    self.priority = priority;
    self.counted = true;
    count_busy();
    own_is_kernel_thread = true;
    enlist(&self);
    return &self;
}

void thread_cancel(thread *target) {
    // The flag comes before the wake-up. The other way round, the target could wake, find nothing
    // and park again.
    target->cancelled = true;
    unpark(*target);
}

// A destructor that runs during another exception must not throw.
bool must_leave(const thread &self) {
    return self.cancelled && !self.deaf && std::uncaught_exceptions() == 0;
}

void thread_test_cancel() {
    if (own_block == nullptr || !must_leave(*own_block)) return;
    // Keeps later waits from throwing the same cancellation again. `thread_leave_later` clears it
    // for a caller that caught the exception and has to leave at its next wait.
    own_block->deaf = true;
    throw thread_cancelled{};
}

bool thread_join(thread *target) {
    // A cancelled joiner leaves here by exception, and the target can still be joined.
    target->ended.wait();
    const bool cancelled = target->left_cancelled;
    // `retire` posts `ended` with this lock held. Taking it makes sure that the ending thread is
    // done with the block before it is recycled.
    std::lock_guard hold(table().lock);
    recycle(target);
    return cancelled;
}

void thread_detach(thread *target) {
    std::lock_guard hold(table().lock);
    target->detached = true;
    // A live thread is left to `retire`, which will see the flag; one that has ended is recycled
    // here. The lock makes it exactly one of the two.
    if (!target->live) recycle(target);
}

// Keeps the earlier value so that holds nest: the inner one puts back true, and only the outermost
// makes the thread hear again.
cancel_hold::cancel_hold() : before_(std::exchange(thread_caller().deaf, true)) {}
cancel_hold::~cancel_hold() {
    thread_caller().deaf = before_;
}

void thread_leave_later() {
    thread_caller().deaf = false;
}

void thread_exit() {
    throw thread_finished{};
}

void thread_yield() {
    thread_test_cancel();
    sched_yield();
}

void thread_sleep(std::int64_t ms) {
    thread_test_cancel();
    thread &self = thread_caller();
    const std::int64_t end = now_ms() + ms;
    scheduler_pause let_others_run;
    // A wake-up can come early, for instance from a cancel that a `cancel_hold` keeps off, so the
    // time is checked again. From 500 with 20 ms the loop ends at 520; with 0 it is never entered.
    while (now_ms() < end) {
        park(self, end);
        thread_test_cancel();
    }
}

void thread_linger() {
    scheduler_pause let_others_run;
    constexpr timespec moment{0, 100'000};
    nanosleep(&moment, nullptr);
}

int thread_priority(const thread *target) {
    return target->priority;
}
void thread_set_priority(thread *target, int priority) {
    target->priority = priority;
}

std::string thread_name(const thread *target) {
    std::lock_guard hold(table().lock);
    return target->name;
}

void thread_rename(const char *name) {
    thread &self = thread_caller();
    {
        std::lock_guard hold(table().lock);
        self.name = name;
    }
    // Read without the lock: while a thread lives, only the thread itself changes its name.
    tell_linux_the_name(self.name);
}

std::vector<thread_info> thread_list() {
    std::lock_guard hold(table().lock);
    std::vector<thread_info> list;
    list.reserve(table().live.size());
    for (const thread *each : table().live) {
        const bool parked = each->state == thread::parked;
        list.push_back({each->id, each->name, run_time_ms(*each), each->priority,
                        parked || each->outside, parked && each->deadline != never,
                        each->stack_base, each->stack_size});
    }
    return list;
}

// A deadline of 520 is due when `now` is 520. The lock keeps the blocks from being recycled during
// the walk.
void wake_overdue(std::int64_t now) {
    std::lock_guard hold(table().lock);
    for (thread *each : table().live)
        if (each->deadline <= now) unpark(*each);
}

} // namespace kernel

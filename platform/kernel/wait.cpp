/*
 * Puts threads to sleep and wakes them over Linux futexes, and builds a semaphore, a mutex and a
 * flag word on that. A thread that can't go on queues a waiter from its own stack, releases the
 * object's lock and parks. Whoever serves it moves the waiter to a `wake_list` under that lock,
 * and the list's destructor grants and unparks. So a `wake_list` is declared before the lock
 * guard: it is then destroyed after it, and the woken thread doesn't run into a held lock.
 */
#include "platform/kernel/internal.h"

#include <chrono>

#include <linux/futex.h>
#include <sched.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

namespace kernel {

namespace {

// Looks again and again for a moment: a hand-over between two busy threads, even by way of the
// coprocessor, is over within it, and putting one to sleep would cost more. A longer wait sleeps.
// Who has looked in vain again and again waits for something slow, like a camera, and seldom looks.
template <typename Condition> bool comes_at_once(Condition &&condition) {
    constexpr std::int64_t moment_ns = 4'000;
    constexpr unsigned patience = 8;
    constexpr unsigned seldom = 16;
    // One count for each thread and each calling lambda, not for each object. The first 8 misses
    // look for the full moment, the 9th to 15th give up at once, the 16th looks again, then the
    // 32nd.
    static thread_local unsigned in_vain = 0;
    if (condition()) return true;
    if (++in_vain > patience && in_vain % seldom != 0) return false;
    const auto real_ns = [] { return std::chrono::steady_clock::now().time_since_epoch().count(); };
    const std::int64_t end = real_ns() + moment_ns;
    do {
        if (condition()) {
            in_vain = 0;
            return true;
        }
#if defined(__x86_64__) || defined(__i386__)
        __builtin_ia32_pause();
#elif defined(__aarch64__)
        asm volatile("yield");
#endif
    } while (real_ns() < end);
    return condition();
}

// Returns false when the time ran out.
bool sleep_on(std::atomic<std::uint32_t> &word, std::uint32_t expected, std::int64_t deadline) {
    timespec left{};
    const timespec *limit = nullptr;
    if (deadline != never && !clock_is_manual()) {
        // The futex wants the time that is left, not its end: a deadline of 5000 ms with the clock
        // at 2'500'000'000 ns leaves 2 s and 500'000'000 ns.
        const std::int64_t ns = deadline * 1'000'000 - now_ns();
        if (ns <= 0) return false;
        left.tv_sec = ns / 1'000'000'000;
        left.tv_nsec = ns % 1'000'000'000;
        limit = &left;
    }
    // Only a timeout gives false. After an interrupted sleep, or when the word no longer holds
    // `expected`, the caller looks at the word again.
    return syscall(SYS_futex, &word, FUTEX_WAIT_PRIVATE, expected, limit, nullptr, 0) == 0 ||
           errno != ETIMEDOUT;
}

bool is_granted(const waiter &me) {
    return me.granted.load(std::memory_order_acquire);
}

} // namespace

// A notification that came before the call isn't lost: the exchange from running to parked then
// fails, and nothing sleeps. As it may return early, the caller has to test its own condition
// again.
void park(thread &self, std::int64_t deadline) {
    self.deadline = deadline;
    std::uint32_t expected = thread::running;
    if (self.state.compare_exchange_strong(expected, thread::parked)) {
        if (self.counted) count_resting();
        while (self.state == thread::parked) {
            if (sleep_on(self.state, thread::parked, deadline)) continue;
            expected = thread::parked;
            // If this fails, a waker has already stored `notified` and counted this thread as
            // busy; counting here too would count it twice.
            if (self.state.compare_exchange_strong(expected, thread::running)) {
                if (self.counted) count_busy();
                break;
            }
        }
    }
    // A read-modify-write: what the waker did before its `notified` is seen from here on.
    self.state.exchange(thread::running);
    self.deadline = never;
}

void unpark(thread &target) {
    if (target.state.exchange(thread::notified) != thread::parked) return;
    // Counted by the waker: `settle` must not find everybody asleep in between.
    if (target.counted) count_busy();
    syscall(SYS_futex, &target.state, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
}

wake_list::~wake_list() {
    while (first_ != nullptr) {
        waiter *served = first_;
        // Link and owner are read before the grant: once `granted` is set, the waiting thread may
        // return, and the waiter on its stack is gone.
        first_ = served->next;
        thread *owner = served->owner;
        served->granted.store(true, std::memory_order_release); // the last touch
        unpark(*owner);
    }
}

std::size_t wait_queue::size() const {
    std::size_t count = 0;
    for (const waiter *each = first_; each != nullptr; each = each->next) ++count;
    return count;
}

bool wait_queue::remove(const waiter &leaver) {
    for (waiter **place = &first_; *place != nullptr; place = &(*place)->next) {
        if (*place != &leaver) continue;
        *place = leaver.next;
        return true;
    }
    return false;
}

void wait_queue::serve(waiter &served, wake_list &wake) {
    remove(served);
    served.next = nullptr;
    *wake.end_ = &served;
    wake.end_ = &served.next;
}

// Called with `hold` locked, returns with it unlocked on every path. A timeout of 0 doesn't queue,
// a negative one has no end. True means that `me` was granted, even if the time ran out meanwhile.
bool wait_queue::wait(std::unique_lock<std::mutex> &hold, waiter &me, std::int64_t timeout_ms) {
    if (timeout_ms == 0) {
        hold.unlock();
        return false;
    }
    thread &self = thread_caller();
    me.owner = &self;
    me.priority = self.priority;
    // Higher priorities stand in front, equals in order of arrival: a 5 that joins 7, 5, 3 goes
    // between the 5 and the 3.
    waiter **place = &first_;
    while (*place != nullptr && (*place)->priority >= me.priority) place = &(*place)->next;
    me.next = *place;
    *place = &me;
    hold.unlock();

    const std::int64_t deadline = timeout_ms < 0 ? never : now_ms() + timeout_ms;
    scheduler_pause let_others_run;
    if (comes_at_once([&] { return is_granted(me); })) return true;
    while (!is_granted(me)) {
        const bool leave = must_leave(self);
        if (!leave && (deadline == never || now_ms() < deadline)) {
            park(self, deadline);
            continue;
        }
        hold.lock();
        // The lock decides between giving up and being served. If `me` is no longer queued, a
        // server holds a pointer to it and is about to set `granted`, so this frame must stay
        // until then.
        const bool still_queued = remove(me);
        hold.unlock();
        if (still_queued) {
            if (leave) thread_test_cancel();
            return false;
        }
        while (!is_granted(me)) sched_yield(); // somebody serves us at this moment
    }
    return true;
}

void semaphore::reset(unsigned initial) {
    std::lock_guard hold(lock_);
    count_ = initial;
    waiters_.reset();
}

bool semaphore::wait(std::int64_t timeout_ms) {
    thread_test_cancel();
    // Most hand-overs are over before it would pay to queue.
    if (timeout_ms != 0) comes_at_once([&] { return count_ > 0; });
    std::unique_lock hold(lock_);
    if (count_ > 0) {
        --count_;
        return true;
    }
    waiter me;
    return waiters_.wait(hold, me, timeout_ms);
}

bool semaphore::wait_uncancelled(std::int64_t timeout_ms) {
    const cancel_hold hold;
    return wait(timeout_ms);
}

void semaphore::post() {
    wake_list wake;
    std::lock_guard hold(lock_);
    // A unit goes straight to the first waiter without passing through `count_`, so that no
    // newcomer can take it before the waiter runs.
    if (waiters_.first() != nullptr)
        waiters_.serve(*waiters_.first(), wake);
    else
        ++count_;
}

unsigned semaphore::count() const {
    std::lock_guard hold(lock_);
    return count_;
}

// ---------------------------------------------------------------- mutex

namespace {

struct mutex_waiter : waiter {
    bool owns = false; // the mutex was handed over
    const std::chrono::steady_clock::time_point since = std::chrono::steady_clock::now();

    // To hand a mutex over means that it rests until the new owner runs. On a busy machine that
    // takes long, and a queue that forms once never gets shorter. So it is done for those only who
    // would otherwise come off badly.
    bool has_waited_long() const {
        constexpr std::chrono::milliseconds long_wait(5);
        return std::chrono::steady_clock::now() - since > long_wait;
    }
};

} // namespace

void mutex::lock() {
    if (try_lock() || comes_at_once([this] { return !taken_.load() && try_lock(); })) return;
    const cancel_hold to_the_end;
    // Lives through all rounds, so `since` keeps the time of the first one, and lost races add up
    // towards a hand-over.
    mutex_waiter me;
    for (bool was_woken = false;; was_woken = true) {
        std::unique_lock hold(lock_);
        if (was_woken) somebody_comes_ = false;
        if (try_lock()) return;
        // Still set from the last round; without clearing it the next wait would return at once.
        me.granted = false;
        waiters_.wait(hold, me, forever);
        if (me.owns) return;
    }
}

void mutex::unlock() {
    wake_list wake;
    const std::lock_guard hold(lock_);
    auto *const next = static_cast<mutex_waiter *>(waiters_.first());
    if (next != nullptr && next->has_waited_long()) {
        // `taken_` stays true, so nobody can take the mutex before the new owner returns from its
        // wait.
        next->owns = true;
        return waiters_.serve(*next, wake);
    }
    taken_.store(false, std::memory_order_release);
    // While a woken thread is still on its way, no second one is sent to compete with it.
    if (next == nullptr || somebody_comes_) return;
    somebody_comes_ = true;
    waiters_.serve(*next, wake);
}

void mutex::reset() {
    const std::lock_guard hold(lock_);
    taken_ = false;
    somebody_comes_ = false;
    waiters_.reset();
}

// ---------------------------------------------------------------- flags

namespace {

struct flag_waiter : waiter {
    std::uint32_t bits;
    flag_word::mode how;
    bool consume;
    std::uint32_t result = 0;
    flag_waiter(std::uint32_t wanted, flag_word::mode all_or_any, bool clears)
        : bits(wanted), how(all_or_any), consume(clears) {}
};

// With value 0101 and bits 0110 `any` holds, since 0100 is shared, and `all` doesn't. Without bits
// `any` never holds and `all` always does.
bool satisfies(std::uint32_t value, std::uint32_t bits, flag_word::mode how) {
    return how == flag_word::mode::any ? (value & bits) != 0 : (value & bits) == bits;
}

} // namespace

void flag_word::reset() {
    std::lock_guard hold(lock_);
    value_ = 0;
    waiters_.reset();
}

void flag_word::set(std::uint32_t bits) {
    wake_list wake;
    std::lock_guard hold(lock_);
    value_ |= bits;
    for (waiter *next = waiters_.first(); next != nullptr;) {
        auto *each = static_cast<flag_waiter *>(next);
        // Read before `serve`, which sets the waiter's `next` to null.
        next = each->next;
        if (!satisfies(value_, each->bits, each->how)) continue;
        each->result = value_;
        // Those further back see what is left: with value 11 a first waiter that consumes 01 gets
        // 11 as its result, and a second that wants 01 stays queued.
        if (each->consume) value_ &= ~each->bits;
        waiters_.serve(*each, wake);
    }
}

// `bits` are those that stay. Clearing the others can't satisfy a waiter, so nobody is woken.
void flag_word::keep(std::uint32_t bits) {
    std::lock_guard hold(lock_);
    value_ &= bits;
}

std::uint32_t flag_word::value() const {
    std::lock_guard hold(lock_);
    return value_;
}

std::uint32_t flag_word::wait(std::uint32_t bits, mode how, bool consume, std::int64_t timeout_ms) {
    thread_test_cancel();
    std::unique_lock hold(lock_);
    if (satisfies(value_, bits, how)) {
        const std::uint32_t found = value_;
        if (consume) value_ &= ~bits;
        return found;
    }
    flag_waiter me(bits, how, consume);
    return waiters_.wait(hold, me, timeout_ms) ? me.result : 0;
}

} // namespace kernel

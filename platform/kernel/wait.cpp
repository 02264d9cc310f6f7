#include "platform/kernel/internal.h"

#include <linux/futex.h>
#include <sched.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

namespace kernel {

// One wait, on the waiting thread's stack. Whoever takes it out of the queue sets `granted` as the
// very last touch: from then on the waiter may return and its object may be gone.
struct waiter {
    thread *owner;
    int priority;
    waiter *next = nullptr;
    std::atomic<bool> granted{false};
    // For flag words.
    std::uint32_t bits = 0;
    flag_word::mode how = flag_word::mode::all;
    bool consume = false;
    std::uint32_t result = 0;
};

namespace {

// A hand-over between two busy threads is over within this many looks; a longer wait sleeps.
constexpr int looks_before_yielding = 200;
constexpr int looks_before_sleeping = looks_before_yielding + 8;

void rest(int look) {
    if (look < looks_before_yielding) {
#if defined(__x86_64__) || defined(__i386__)
        __builtin_ia32_pause();
#elif defined(__aarch64__)
        asm volatile("yield");
#endif
    } else {
        sched_yield();
    }
}

// Returns false when the time ran out.
bool sleep_on(std::atomic<std::uint32_t> &word, std::uint32_t expected, std::int64_t deadline) {
    timespec left{};
    const timespec *limit = nullptr;
    if (deadline != never && !clock_is_manual()) {
        const std::int64_t ns = deadline * 1'000'000 - now_ns();
        if (ns <= 0) return false;
        left.tv_sec = ns / 1'000'000'000;
        left.tv_nsec = ns % 1'000'000'000;
        limit = &left;
    }
    return syscall(SYS_futex, &word, FUTEX_WAIT_PRIVATE, expected, limit, nullptr, 0) == 0 ||
           errno != ETIMEDOUT;
}

void enqueue(wait_queue &queue, waiter &newcomer) {
    waiter **place = &queue.first;
    while (*place != nullptr && (*place)->priority >= newcomer.priority) place = &(*place)->next;
    newcomer.next = *place;
    *place = &newcomer;
}

bool withdraw(wait_queue &queue, waiter &leaver) {
    for (waiter **place = &queue.first; *place != nullptr; place = &(*place)->next) {
        if (*place != &leaver) continue;
        *place = leaver.next;
        return true;
    }
    return false;
}

void grant(waiter &served) {
    thread *owner = served.owner;
    served.granted.store(true, std::memory_order_release);
    unpark(*owner);
}

bool is_granted(const waiter &me) { return me.granted.load(std::memory_order_acquire); }

// `me` is in the queue. True when it was served, false when its time ran out first.
bool await_grant(std::mutex &lock, wait_queue &queue, waiter &me, std::int64_t timeout_ms) {
    const std::int64_t deadline = timeout_ms < 0 ? never : now_ms() + timeout_ms;
    scheduler_pause let_others_run;
    for (int look = 0; look < looks_before_sleeping; ++look) {
        if (is_granted(me)) return true;
        rest(look);
    }
    while (!is_granted(me)) {
        const bool leave = me.owner->cancelled && !me.owner->leaving;
        if (leave || (deadline != never && now_ms() >= deadline)) {
            bool still_queued = false;
            {
                std::lock_guard hold(lock);
                still_queued = withdraw(queue, me);
            }
            if (still_queued) {
                if (leave) thread_test_cancel();
                return false;
            }
            while (!is_granted(me)) sched_yield(); // somebody serves us at this moment
            return true;
        }
        park(*me.owner, deadline);
    }
    return true;
}

} // namespace

void park(thread &self, std::int64_t deadline) {
    self.deadline = deadline;
    std::uint32_t expected = thread::running;
    if (self.state.compare_exchange_strong(expected, thread::parked)) {
        if (self.counted) --busy_threads;
        while (self.state == thread::parked) {
            if (sleep_on(self.state, thread::parked, deadline)) continue;
            expected = thread::parked;
            if (self.state.compare_exchange_strong(expected, thread::running)) {
                if (self.counted) ++busy_threads;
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
    if (target.counted) ++busy_threads;
    syscall(SYS_futex, &target.state, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
}

void semaphore::reset(unsigned initial) {
    std::lock_guard hold(lock_);
    count_ = initial;
    waiters_.first = nullptr;
}

bool semaphore::wait(std::int64_t timeout_ms) {
    thread_test_cancel();
    std::unique_lock hold(lock_);
    if (count_ > 0) {
        --count_;
        return true;
    }
    if (timeout_ms == 0) return false;
    thread &self = current_block();
    waiter me{&self, self.priority};
    enqueue(waiters_, me);
    hold.unlock();
    return await_grant(lock_, waiters_, me, timeout_ms);
}

void semaphore::post() {
    std::unique_lock hold(lock_);
    waiter *served = waiters_.first;
    if (served == nullptr) {
        ++count_;
        return;
    }
    waiters_.first = served->next;
    hold.unlock();
    grant(*served);
}

unsigned semaphore::count() const {
    std::lock_guard hold(lock_);
    return count_;
}

namespace {

bool satisfies(std::uint32_t value, std::uint32_t bits, flag_word::mode how) {
    return how == flag_word::mode::any ? (value & bits) != 0 : (value & bits) == bits;
}

} // namespace

void flag_word::reset() {
    std::lock_guard hold(lock_);
    value_ = 0;
    waiters_.first = nullptr;
}

void flag_word::set(std::uint32_t bits) {
    waiter *served = nullptr;
    waiter **last_served = &served;
    {
        std::lock_guard hold(lock_);
        value_ |= bits;
        for (waiter **place = &waiters_.first; *place != nullptr;) {
            waiter *each = *place;
            if (!satisfies(value_, each->bits, each->how)) {
                place = &each->next;
                continue;
            }
            each->result = value_;
            if (each->consume) value_ &= ~each->bits;
            *place = each->next;
            each->next = nullptr;
            *last_served = each;
            last_served = &each->next;
        }
    }
    while (served != nullptr) {
        waiter *each = served;
        served = each->next;
        grant(*each);
    }
}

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
    if (timeout_ms == 0) return 0;
    thread &self = current_block();
    waiter me{&self, self.priority, nullptr, false, bits, how, consume, 0};
    enqueue(waiters_, me);
    hold.unlock();
    return await_grant(lock_, waiters_, me, timeout_ms) ? me.result : 0;
}

} // namespace kernel

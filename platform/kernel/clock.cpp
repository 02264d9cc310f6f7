#include "platform/kernel/internal.h"

#include <chrono>
#include <cstdlib>

#include <sched.h>
#include <time.h>

namespace kernel {

namespace {

constexpr std::int64_t ns_per_ms = 1'000'000;
// A busy machine may take its time; a thread that never waits must not stop a test for ever.
constexpr std::int64_t settle_limit_ms = 20'000;
constexpr int looks_before_napping = 50;

struct {
    bool started = false;
    bool manual = false;
    std::int64_t first_ms = 0;
    std::int64_t wall_ahead_ms = 0;
    std::int64_t base_ns = 0; // Linux's time when the clock would have stood at 0
    std::atomic<std::int64_t> manual_ms{0};
    std::atomic<void (*)()> handler{nullptr};
    std::atomic<void (*)()> device{nullptr};
} the_clock;

std::int64_t linux_ns() {
    timespec now{};
    clock_gettime(CLOCK_MONOTONIC, &now);
    return std::int64_t{now.tv_sec} * 1'000'000'000 + now.tv_nsec;
}

std::int64_t number_from_environment(const char *name) {
    const char *const text = std::getenv(name);
    return text != nullptr ? std::strtoll(text, nullptr, 10) : 0;
}

int nap() {
    const timespec while_others_work{0, 50'000};
    return nanosleep(&while_others_work, nullptr);
}

void clock_interrupt() {
    if (auto *handler = the_clock.handler.load()) run_in_context(context::interrupt, handler);
}

void serve_device() {
    if (auto *work = the_clock.device.load()) work();
}

// Waking up is what the clock costs, so it does that once a tick. The handler sees every
// millisecond all the same, as it does after a late wake-up.
void *clock_main(void *) {
    for (std::int64_t served = now_ms();;) {
        const std::int64_t due = the_clock.base_ns + (served + ms_per_tick) * ns_per_ms;
        const timespec until{due / 1'000'000'000, due % 1'000'000'000};
        clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &until, nullptr);
        for (const std::int64_t now = now_ms(); served < now; ++served) clock_interrupt();
        serve_device();
    }
    return nullptr;
}

} // namespace

bool clock_is_manual() {
    return the_clock.manual;
}

std::int64_t now_ns() {
    if (the_clock.manual) return the_clock.manual_ms * ns_per_ms;
    return linux_ns() - the_clock.base_ns;
}

std::int64_t now_ms() {
    return now_ns() / ns_per_ms;
}

std::int64_t first_ms() {
    return the_clock.first_ms;
}

std::int64_t wall_ms() {
    constexpr std::int64_t test_begin = 1'700'000'000'000;
    if (the_clock.manual)
        return test_begin + the_clock.wall_ahead_ms + now_ms() - the_clock.first_ms;
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::milliseconds>(now).count() +
           the_clock.wall_ahead_ms;
}

void set_clock_interrupt(void (*handler)()) {
    the_clock.handler = handler;
}

void set_clock_device(void (*work)()) {
    the_clock.device = work;
}

void start(bool manual_clock) {
    if (the_clock.started) return;
    the_clock.started = true;
    the_clock.manual = manual_clock;
    the_clock.first_ms = the_clock.manual_ms = number_from_environment("KARTO_UPTIME_MS");
    the_clock.wall_ahead_ms = number_from_environment("KARTO_WALL_AHEAD_S") * 1000;
    the_clock.base_ns = linux_ns() - the_clock.first_ms * ns_per_ms;
    start_deferred_thread();
    if (manual_clock) return;
    pthread_t clock_thread{};
    if (pthread_create(&clock_thread, nullptr, clock_main, nullptr) != 0)
        return thread_is_missing("clock");
    pthread_setname_np(clock_thread, "clock");
    pthread_detach(clock_thread);
}

bool settle() {
    const int own = thread_caller().counted ? 1 : 0;
    const std::int64_t limit = linux_ns() + settle_limit_ms * ns_per_ms;
    for (int calm = 0, looks = 0; calm < 2; ++looks) {
        calm = busy_threads.load(std::memory_order_acquire) <= own ? calm + 1 : 0;
        if (calm > 0) continue;
        if (linux_ns() > limit) return false;
        looks < looks_before_napping ? sched_yield() : nap();
    }
    return true;
}

void advance(std::int64_t ms) {
    settle();
    for (; ms > 0; --ms) {
        ++the_clock.manual_ms;
        clock_interrupt();
        serve_device();
        wake_overdue(the_clock.manual_ms);
        settle();
    }
}

outside_kernel::outside_kernel() : scheduler_depth_(scheduler_release()) {
    thread_caller().outside = true;
    if (thread_caller().counted) count_resting();
}

outside_kernel::~outside_kernel() {
    if (thread_caller().counted) count_busy();
    thread_caller().outside = false;
    scheduler_regain(scheduler_depth_);
}

} // namespace kernel

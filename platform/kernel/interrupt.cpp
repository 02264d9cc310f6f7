#include "platform/kernel/internal.h"

#include <array>
#include <bit>
#include <condition_variable>

namespace kernel {

namespace {

// Held while interrupts are masked, also by a running service routine.
std::mutex mask_lock;
thread_local unsigned mask_depth = 0;
thread_local unsigned hold_depth = 0;
thread_local context current = context::startup;
thread_local bool context_is_set = false;

std::atomic<std::uint64_t> raised{0};
std::atomic<std::uint64_t> unmasked{0};

struct vector_entry {
    service_routine service = nullptr;
    void *argument = nullptr;
};
std::array<vector_entry, vectors> vector_table; // under mask_lock

// A read-modify-write, so that of a raise and an unmask at the same moment the later one sees the
// other: the interrupt is delivered by one of the two.
std::uint64_t due_interrupts() {
    return raised.fetch_or(0) & unmasked.load();
}

struct context_change {
    context before = current;
    bool was_set = context_is_set;
    explicit context_change(context now) {
        current = now;
        context_is_set = true;
    }
    ~context_change() {
        current = before;
        context_is_set = was_set;
    }
    context_change(const context_change &) = delete;
    context_change &operator=(const context_change &) = delete;
};

void serve_due_vectors() {
    context_change as_interrupt(context::interrupt);
    while (const std::uint64_t due = due_interrupts()) {
        const auto vector = static_cast<unsigned>(std::countr_zero(due));
        raised.fetch_and(~(std::uint64_t{1} << vector));
        const vector_entry entry = vector_table[vector];
        if (entry.service != nullptr) entry.service(vector, entry.argument);
    }
}

} // namespace

context current_context() {
    if (context_is_set) return current;
    return thread_self() != nullptr ? context::thread : context::startup;
}

interrupt_mask::interrupt_mask() {
    if (mask_depth++ == 0) mask_lock.lock();
}

interrupt_mask::~interrupt_mask() {
    if (--mask_depth > 0) return;
    mask_lock.unlock();
    deliver_interrupts();
}

bool interrupts_masked() {
    return mask_depth > 0;
}

void deliver_interrupts() {
    while (mask_depth == 0 && hold_depth == 0 && due_interrupts() != 0) {
        // Whoever has the lock delivers when it lets go.
        if (!mask_lock.try_lock()) return;
        mask_depth = 1;
        serve_due_vectors();
        mask_depth = 0;
        mask_lock.unlock();
    }
}

void run_in_context(context where, void (*routine)()) {
    interrupt_mask masked;
    context_change as(where);
    routine();
}

void interrupt_attach(unsigned vector, service_routine service, void *argument) {
    interrupt_mask masked;
    vector_table.at(vector) = {service, argument};
}

void interrupt_detach(unsigned vector) {
    vector_mask(vector);
    interrupt_mask masked;
    vector_table.at(vector) = {};
    raised.fetch_and(~(std::uint64_t{1} << vector));
}

void vector_mask(unsigned vector) {
    unmasked.fetch_and(~(std::uint64_t{1} << vector));
}

void vector_unmask(unsigned vector) {
    unmasked.fetch_or(std::uint64_t{1} << vector);
    deliver_interrupts();
}

void interrupt_raise(unsigned vector) {
    raised.fetch_or(std::uint64_t{1} << vector);
    deliver_interrupts();
}

void interrupt_withdraw(unsigned vector) {
    raised.fetch_and(~(std::uint64_t{1} << vector));
}

interrupt_hold::interrupt_hold() {
    ++hold_depth;
}

interrupt_hold::~interrupt_hold() {
    if (--hold_depth == 0) deliver_interrupts();
}

// ---------------------------------------------------------------- deferred routines

namespace {

struct {
    std::mutex lock;
    std::condition_variable finished;
    deferred_routine *first = nullptr;
    deferred_routine *last = nullptr;
    deferred_routine *running = nullptr;
    semaphore work{0};
} deferred;

thread_local bool is_deferred_thread = false;

void run_first_deferred() {
    std::unique_lock hold(deferred.lock);
    deferred_routine *routine = deferred.first;
    if (routine == nullptr) return; // forgotten after its post
    deferred.first = routine->next;
    if (deferred.first == nullptr) deferred.last = nullptr;
    routine->next = nullptr;
    const std::uint32_t posts = routine->posts;
    routine->posts = 0;
    deferred.running = routine;
    auto *const run = routine->run;
    void *const argument = routine->argument;
    hold.unlock();
    run(posts, argument);
    hold.lock();
    deferred.running = nullptr;
    deferred.finished.notify_all();
}

void deferred_main(void *) {
    is_deferred_thread = true;
    for (;;) {
        deferred.work.wait();
        context_change as_deferred(context::deferred);
        run_first_deferred();
    }
}

} // namespace

void start_deferred_thread() {
    thread_create("deferred", deferred_main, nullptr, 0, 31);
}

void deferred_post(deferred_routine &routine) {
    {
        std::lock_guard hold(deferred.lock);
        if (routine.posts++ > 0) return;
        routine.next = nullptr;
        (deferred.last != nullptr ? deferred.last->next : deferred.first) = &routine;
        deferred.last = &routine;
    }
    deferred.work.post();
}

void deferred_forget(deferred_routine &routine) {
    std::unique_lock hold(deferred.lock);
    // First of all: as long as it runs, it may post itself again.
    if (!is_deferred_thread)
        deferred.finished.wait(hold, [&] { return deferred.running != &routine; });
    deferred_routine *before = nullptr;
    for (deferred_routine *each = deferred.first; each != nullptr; each = each->next) {
        if (each == &routine) {
            (before != nullptr ? before->next : deferred.first) = each->next;
            if (deferred.last == each) deferred.last = before;
            routine.posts = 0;
            break;
        }
        before = each;
    }
}

// ---------------------------------------------------------------- the scheduler lock

namespace {

std::mutex scheduler_mutex;
thread_local unsigned scheduler_depth = 0;

} // namespace

void scheduler_lock() {
    if (scheduler_depth++ == 0) scheduler_mutex.lock();
}

void scheduler_unlock() {
    if (scheduler_depth == 0) return;
    if (--scheduler_depth == 0) scheduler_mutex.unlock();
}

unsigned scheduler_release() {
    const unsigned depth = scheduler_depth;
    scheduler_depth = 0;
    if (depth > 0) scheduler_mutex.unlock();
    return depth;
}

void scheduler_regain(unsigned depth) {
    if (depth > 0) scheduler_mutex.lock();
    scheduler_depth = depth;
}

} // namespace kernel

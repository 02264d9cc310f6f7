/*
 * Gives each context a thread of its own and a queue of jobs for it. post() queues a job from the
 * caller's thread and signals the semaphore; run() does the jobs one by one and, between them,
 * rests the sessions that are due. As jobs and resting share that one thread, resting never cuts
 * into a job, and the lock is only for the queue.
 */
#include "platform/dsp/contexts.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <string>
#include <utility>

namespace dsp {

namespace {

std::array<std::atomic<context *>, 128> contexts;
std::atomic<std::uint32_t> count{0};

constexpr std::size_t stack_size = 1 << 20; // the libraries keep blocks of pixels there

} // namespace

std::uint32_t create_context() {
    // A number is spent even when no thread can be created; its place then stays null, and so does
    // what find_context() gives for it.
    const std::uint32_t number = ++count;
    if (number > contexts.size()) return 0;
    auto *const fresh = new context; // its thread runs until the process is gone
    const std::string name = "dsp context " + std::to_string(number);
    kernel::thread *const thread = kernel::thread_create(
        name.c_str(), [](void *self) { static_cast<context *>(self)->run(); }, fresh, stack_size,
        8);
    if (thread == nullptr) {
        delete fresh;
        return 0;
    }
    kernel::thread_detach(thread);
    contexts[number - 1] = fresh;
    return number;
}

context *find_context(std::uint32_t number) {
    return number == 0 || number > contexts.size() ? nullptr : contexts[number - 1].load();
}

void context::post(job work) {
    {
        std::lock_guard hold(lock_);
        jobs_.push_back(std::move(work));
    }
    // Comes after the push, so that a wait that succeeds finds a job: take() doesn't check for an
    // empty queue.
    posted_.post();
}

context::job context::take() {
    std::lock_guard hold(lock_);
    job next = std::move(jobs_.front());
    jobs_.pop_front();
    return next;
}

void context::run() {
    for (std::int64_t patience = kernel::forever;; patience = rest_idle_sessions())
        if (posted_.wait(patience)) take()();
}

// How long until the next one is due.
std::int64_t context::rest_idle_sessions() {
    const std::int64_t now = kernel::now_ms();
    std::int64_t first = 0;
    const auto look_at = [&](auto &sessions) {
        for (auto &[address, session] : sessions) {
            const std::int64_t due = session.rest_at();
            if (due == 0) continue;
            if (due <= now)
                session.rest();
            else
                first = first == 0 ? due : std::min(first, due);
        }
    };
    look_at(encoders);
    look_at(decoders);
    // At 60'000, with sessions due at 65'000 and 70'000, the wait is 5'000.
    return first == 0 ? kernel::forever : first - now;
}

} // namespace dsp

/*
 * Exercises the kernel through its public calls, with worker threads that run small lambdas of
 * each test. The tests stand on the manual clock: `advance` makes time-outs fall due, and `settle`
 * brings every worker to a wait, so that results can be read without real delays. The lambdas
 * capture the test's locals by reference, so a test joins its workers, or settles after detaching
 * them, before those locals go.
 */
#include "platform/kernel/kernel.h"

#include <atomic>
#include <vector>

#include <gtest/gtest.h>

namespace {

// The thread gets the address of `work`, not a copy, so the callable must outlive it; taking it by
// non-const reference keeps temporaries out. Stack size 0 gives the smallest stack.
template <typename Work> kernel::thread *spawn(Work &work, int priority = 20) {
    return kernel::thread_create(
        "worker", [](void *argument) { (*static_cast<Work *>(argument))(); }, &work, 0, priority);
}

TEST(Semaphore, TimesOutByTheClockAndServesTheUrgentFirst) {
    kernel::semaphore gate(0);
    std::mutex lock;
    std::vector<int> order;
    auto urgent = [&] {
        gate.wait();
        std::lock_guard hold(lock);
        order.push_back(1);
    };
    auto idle = [&] {
        gate.wait();
        std::lock_guard hold(lock);
        order.push_back(2);
    };
    bool served = true;
    auto timed = [&] { served = gate.wait(60'000); };
    kernel::thread *first = spawn(timed, 1);
    // `served` starts true and turns false only when the wait gives up. One millisecond short of
    // 60,000 it must still be untouched.
    kernel::advance(59'999);
    EXPECT_TRUE(served);
    kernel::advance(1);
    EXPECT_FALSE(served);
    kernel::thread_join(first);

    // The less urgent thread queues first, and the `settle` makes sure of that. If the first post
    // went by arrival instead of priority, the order would be 2, 1.
    kernel::thread *lazy = spawn(idle, 5);
    kernel::settle();
    kernel::thread *hasty = spawn(urgent, 25);
    kernel::settle();
    gate.post();
    // Lets the urgent thread write its number before the second post. Without it both could be
    // awake together, and Linux would decide who appends first.
    kernel::settle();
    gate.post();
    kernel::thread_join(lazy);
    kernel::thread_join(hasty);
    EXPECT_EQ(order, (std::vector{1, 2}));
}

TEST(FlagWord, ConsumesOnlyWhatWasWaitedFor) {
    kernel::flag_word flags;
    using mode = kernel::flag_word::mode;
    flags.set(0b111);
    // Of 0b1010 only bit 1 is set in 0b111, so `all` fails and consumes nothing. `any` then
    // succeeds, returns the whole word 0b111 and clears bit 1, which leaves 0b101.
    EXPECT_EQ(flags.wait(0b1010, mode::all, true, 0), 0U);
    EXPECT_EQ(flags.wait(0b1010, mode::any, true, 0), 0b111U);
    EXPECT_EQ(flags.value(), 0b101U);

    std::uint32_t seen = 0;
    auto waits = [&] { seen = flags.wait(0b1001, mode::all, true); };
    kernel::thread *waiter = spawn(waits);
    kernel::settle();
    EXPECT_EQ(seen, 0U);
    // The word was 0b101, so the waiter lacked bit 3 only. Setting it makes 0b1101, which the wait
    // returns; taking away 0b1001 leaves 0b100.
    flags.set(0b1000);
    kernel::thread_join(waiter);
    EXPECT_EQ(seen, 0b1101U);
    EXPECT_EQ(flags.value(), 0b100U);
}

TEST(Mutex, ManyShareItAndNobodyIsLeftOut) {
    kernel::mutex shared;
    int count = 0; // guarded by it
    constexpr int rounds = 2000, threads = 8;
    auto counts = [&] {
        for (int n = 0; n < rounds; ++n) {
            std::lock_guard hold(shared);
            ++count;
        }
    };
    std::vector<kernel::thread *> all;
    for (int n = 0; n < threads; ++n) all.push_back(spawn(counts));
    for (kernel::thread *each : all) kernel::thread_join(each);
    EXPECT_EQ(count, rounds * threads);

    std::atomic<bool> had_it{false};
    // The guard lives for one turn of the loop, so the mutex is freed and retaken at once, over
    // and over. The loop ends only after `modest` got its turn; a mutex that starved its waiter
    // would hang the test.
    auto greedy = [&] {
        while (!had_it) std::lock_guard hold(shared);
    };
    auto modest = [&] {
        std::lock_guard hold(shared);
        had_it = true;
    };
    kernel::thread *const one = spawn(greedy);
    kernel::thread_join(spawn(modest));
    kernel::thread_join(one);
}

TEST(Thread, CancelledWaiterUnwindsItsGuards) {
    kernel::semaphore never(0);
    kernel::mutex guarded;
    auto holds = [&] {
        std::lock_guard hold(guarded);
        never.wait();
    };
    kernel::thread *holder = spawn(holds);
    kernel::settle();
    EXPECT_FALSE(guarded.try_lock());
    kernel::thread_cancel(holder);
    EXPECT_TRUE(kernel::thread_join(holder));
    EXPECT_TRUE(guarded.try_lock());
    never.post();
    EXPECT_TRUE(never.wait(0)); // the cancelled waiter is no longer in the queue
}

TEST(Thread, FinishesHeldWorkBeforeItLeaves) {
    kernel::semaphore half_way(0);
    bool finished = false;
    bool went_on = false;
    auto works = [&] {
        {
            const kernel::cancel_hold hold;
            // The cancel arrives during this wait, which goes on because of the hold. A single
            // post is enough for the whole test: the second wait is outside the hold and throws
            // instead of waiting.
            half_way.wait();
            finished = true;
        }
        half_way.wait();
        went_on = true;
    };
    kernel::thread *worker = spawn(works);
    kernel::settle();
    kernel::thread_cancel(worker);
    kernel::settle();
    EXPECT_FALSE(finished);
    half_way.post();
    EXPECT_TRUE(kernel::thread_join(worker));
    EXPECT_TRUE(finished);
    EXPECT_FALSE(went_on);
}

TEST(Interrupts, WaitForTheMaskAndRunOneAtATime) {
    // Static, because the routines are plain function pointers and their lambdas can't capture
    // locals.
    static std::atomic<int> served{0};
    static std::atomic<int> posts_answered{0};
    static kernel::deferred_routine deferred{[](std::uint32_t count, void *) {
        EXPECT_EQ(kernel::current_context(), kernel::context::deferred);
        posts_answered += static_cast<int>(count);
    }};
    kernel::interrupt_attach(
        3,
        [](unsigned, void *) {
            EXPECT_EQ(kernel::current_context(), kernel::context::interrupt);
            ++served;
            kernel::deferred_post(deferred);
        },
        nullptr);
    kernel::interrupt_raise(3);
    EXPECT_EQ(served, 0); // a new vector is masked
    kernel::vector_unmask(3);
    EXPECT_EQ(served, 1);
    {
        kernel::interrupt_mask masked;
        kernel::interrupt_raise(3);
        EXPECT_EQ(served, 1);
    }
    EXPECT_EQ(served, 2);
    kernel::settle();
    // The two posts may be answered by one run or by two. Adding up `count` gives 2 either way,
    // where counting runs wouldn't.
    EXPECT_EQ(posts_answered, 2);

    // Raised from many threads while others mask: every raise after the last service is served.
    std::atomic<bool> stop{false};
    auto masks = [&] {
        while (!stop) kernel::interrupt_mask masked;
    };
    kernel::thread *masking = spawn(masks);
    for (int i = 0; i < 10'000; ++i) {
        // Read before the raise, since the routine may have run by the time `interrupt_raise`
        // returns. A lost interrupt would keep the inner loop turning for ever.
        const int before = served;
        kernel::interrupt_raise(3);
        while (served == before) kernel::thread_yield();
    }
    stop = true;
    kernel::thread_join(masking);
    kernel::interrupt_detach(3);
}

TEST(Scheduler, LockIsLetGoDuringAWait) {
    kernel::semaphore ready(0);
    auto partner = [&] {
        kernel::scheduler_lock();
        ready.post();
        kernel::scheduler_unlock();
    };
    kernel::scheduler_lock();
    // Taken twice so that the wait has to let go of both levels: with one still held, the partner
    // would stop in `scheduler_lock` and never post. The two unlocks afterwards show that the
    // depth came back.
    kernel::scheduler_lock();
    kernel::thread *other = spawn(partner);
    ready.wait();
    kernel::scheduler_unlock();
    kernel::scheduler_unlock();
    kernel::thread_join(other);
}

TEST(Threads, ThousandsComeAndGo) {
    const std::size_t before = kernel::thread_list().size();
    std::atomic<int> ran{0};
    auto work = [&] { ++ran; };
    for (int i = 0; i < 3000; ++i) {
        kernel::thread *each = spawn(work);
        ASSERT_NE(each, nullptr);
        // 300 threads are joined and 2,700 detached, so blocks go back by both ways. The detached
        // ones still use `ran` and `work` until the `settle` below.
        if (i % 10 == 0)
            kernel::thread_join(each);
        else
            kernel::thread_detach(each);
    }
    kernel::settle();
    EXPECT_EQ(ran, 3000);
    EXPECT_EQ(kernel::thread_list().size(), before);
}

} // namespace

#include "runtime/interrupts/interrupts.h"

#include <atomic>

#include <gtest/gtest.h>

namespace {

TEST(Interrupts, AServiceRoutineHandsItsWorkToTheDeferredOne) {
    static std::atomic<int> served{0};
    static std::atomic<int> posts{0};
    static os_interrupt interrupt;
    OS_INTERRUPT_CREATE(
        &interrupt, "test", 9, 0,
        [](os_interrupt *self) {
            EXPECT_EQ(OS_CURRENT_CONTEXT(), OS_CONTEXT_LISR);
            ++served;
            OS_INTERRUPT_POST_HISR(self);
        },
        [](os_interrupt *self, std::uint32_t count) {
            EXPECT_EQ(self->data, &posts);
            const std::int64_t before = os_current_time();
            OS_SLEEP(5); // refused here
            EXPECT_EQ(os_current_time(), before);
            posts += static_cast<int>(count);
        },
        &posts);
    os_interrupt_attach(&interrupt);
    kernel::interrupt_raise(9);
    EXPECT_EQ(served, 0);
    os_interrupt_unmask(9);
    kernel::interrupt_raise(9);
    kernel::settle();
    EXPECT_EQ(served, 2);
    EXPECT_EQ(posts, 2);
    os_interrupt_delete(&interrupt);

    os_interrupt plain;
    OS_INTERRUPT_CREATE(&plain, "plain", os_no_vector, 0, nullptr, nullptr, nullptr);
    EXPECT_EQ(OS_INTERRUPT_POST_HISR(&plain), -1);
}

TEST(OsTimers, RunOnceOrAgainAndAgainUntilStopped) {
    static std::atomic<int> fired{0};
    const auto count = [](void *) { ++fired; };
    os_timer timer;
    EXPECT_EQ(os_timer_start(&timer), -1); // never created

    OS_TIMER_CREATE(&timer, "once", count, nullptr, 10, 0, true, OS_TIMER_DEFERRED);
    EXPECT_EQ(os_timer_start(&timer), 0); // runs already
    kernel::advance(100);
    EXPECT_EQ(fired, 1);
    EXPECT_EQ(os_timer_stop(&timer), 0); // stopped by itself
    EXPECT_EQ(os_timer_start(&timer), 0);
    kernel::advance(100);
    EXPECT_EQ(fired, 2);

    os_timer_reset(&timer, count, nullptr, 9, 9, true, OS_TIMER_IN_INTERRUPT);
    kernel::advance(100);
    EXPECT_EQ(fired, 12);
    EXPECT_EQ(os_timer_delete(&timer), 0);
    kernel::advance(100);
    EXPECT_EQ(fired, 12);
}

TEST(OsTimers, OneStartedAnewWhileItsCallWaitsRunsOnce) {
    static kernel::semaphore go_on{0};
    static std::atomic<int> fired{0};
    os_timer timer;
    OS_TIMER_CREATE(
        &timer, "late", [](void *) { ++fired; }, nullptr, 10, 0, true, OS_TIMER_DEFERRED);
    timer_defer([](void *) { go_on.wait(); }, nullptr);
    kernel::advance(20);
    EXPECT_EQ(os_timer_start(&timer), 0);
    go_on.post();
    kernel::settle();
    EXPECT_EQ(fired, 1);
    EXPECT_EQ(os_timer_start(&timer), 0); // runs already
    kernel::advance(20);
    EXPECT_EQ(fired, 2);
}

} // namespace

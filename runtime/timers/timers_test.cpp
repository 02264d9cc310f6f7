/*
 * Tests the timers by moving the kernel's clock on by whole milliseconds and comparing when
 * callbacks ran. The fixture starts the module once, and after each test it takes and gives back
 * all 200 slots, so a test that leaves a timer active or suspended fails there. Callbacks have no
 * captures, so what they share with a test is static or comes through their argument. Hooks that a
 * test leaves registered go on being called in later ones.
 */
#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"

#include <atomic>
#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace {

// Milliseconds at which a timer fired, counted from the fixture's start.
struct firing {
    std::vector<std::uint32_t> at;
    std::uint32_t begin = timer_get_ticks();
    static void record(void *self) {
        auto *me = static_cast<firing *>(self);
        me->at.push_back(timer_get_ticks() - me->begin);
    }
};
using times = std::vector<std::uint32_t>;

class Timers : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        EXPECT_EQ(timer_add_tick_callback([] {}), 2);
        timer_init();
        EXPECT_EQ(timer_get_ticks64(), static_cast<std::uint64_t>(kernel::first_ms()) + 1);
    }
    void TearDown() override {
        std::vector<timer_record> all(200);
        for (auto &each : all) EXPECT_EQ(timer_start(&each), 0) << "a timer was lost";
        timer_record one_more;
        EXPECT_EQ(timer_start(&one_more), -1);
        for (auto &each : all) EXPECT_EQ(timer_cancel(&each), 0);
    }
};

TEST_F(Timers, FireOneTickAfterTheirTime) {
    firing next, later, periodic, deferred;
    const timer_record records[] = {
        {.ticks = 0, .callback = firing::record, .argument = &next, .in_interrupt = true},
        {.ticks = 4, .callback = firing::record, .argument = &later, .in_interrupt = true},
        {.ticks = 2,
         .callback = firing::record,
         .argument = &periodic,
         .in_interrupt = true,
         .reload = 3},
    };
    for (const auto &each : records) EXPECT_EQ(timer_start(&each), 0);
    EXPECT_EQ(timer_call_after(6, firing::record, &deferred), 0);
    kernel::advance(12);
    // A timer of n fires at n + 1: 0 gives 1 and 4 gives 5. The periodic one starts with 2 and
    // fires at 3, then with its reload of 3 every 4 ms, at 7 and 11.
    EXPECT_EQ(next.at, times{1});
    EXPECT_EQ(later.at, times{5});
    EXPECT_EQ(periodic.at, (times{3, 7, 11}));
    EXPECT_EQ(deferred.at, times{7});
    EXPECT_EQ(timer_cancel(&records[1]), -1);
    EXPECT_EQ(timer_cancel(&records[2]), 0);
    EXPECT_EQ(timer_cancel_callback(firing::record, &deferred), 1);
}

TEST_F(Timers, CallbackMayCancelAnyTimer) {
    static firing victim;
    static timer_record victims[2];
    for (auto &each : victims)
        each = {.ticks = 1, .callback = firing::record, .argument = &victim, .in_interrupt = true};
    static timer_record killer{.ticks = 1,
                               .callback =
                                   [](void *) {
                                       timer_cancel(&victims[0]);
                                       timer_cancel(&victims[1]);
                                       timer_cancel(&killer);
                                   },
                               .in_interrupt = true,
                               .reload = 5};
    timer_start(&victims[0]);
    timer_start(&victims[1]);
    // Started last, the killer is first on the active list, so in the second millisecond it runs
    // before both victims, which are due then too. The walk would visit victims[1] next, so
    // cancelling that one has to move the walk on as well.
    timer_start(&killer);
    kernel::advance(20);
    EXPECT_EQ(victim.at, times{});
}

TEST_F(Timers, SuspendedTimerKeepsItsRest) {
    firing fired;
    timer_record timer{.ticks = 5,
                       .callback = firing::record,
                       .argument = &fired,
                       .in_interrupt = true,
                       .reload = 100};
    timer_start(&timer);
    kernel::advance(3);
    EXPECT_EQ(timer_suspend(&timer), 0);
    EXPECT_EQ(timer_suspend(&timer), -1);
    kernel::advance(10);
    EXPECT_EQ(timer_resume(&timer), 0);
    kernel::advance(3);
    // Of the 5 ms 3 had passed, so 2 remained through the 10 of the suspension. After the resume
    // two milliseconds count them down and the third fires: 3 + 10 + 3 = 16.
    EXPECT_EQ(fired.at, times{16});
    timer.reload = 7;
    EXPECT_EQ(timer_update_reload(&timer), 0);
    kernel::advance(8);
    // The firing had loaded 100 ms; the new reload cuts this to 7, so the next comes 8 ms later,
    // at 24.
    EXPECT_EQ(fired.at, (times{16, 24}));
    timer_suspend(&timer);
    EXPECT_EQ(timer_cancel(&timer), 0);
    EXPECT_EQ(timer_resume(&timer), -1);
}

TEST_F(Timers, TimerStaysDueWhileDeferredCallsPileUp) {
    static kernel::semaphore go_on{0};
    static std::atomic<int> calls{0};
    const auto count = [](void *) { ++calls; };
    timer_defer([](void *) { go_on.wait(); }, nullptr);
    // Lets the routine take the blocking call off the ring, so that all 63 usable places are free
    // for what follows.
    kernel::settle();
    for (int i = 0; i < 63; ++i) EXPECT_EQ(timer_defer(count, nullptr), 0);
    EXPECT_EQ(timer_defer(count, nullptr), 1);
    firing fired;
    timer_call_after(0, firing::record, &fired);
    kernel::advance(9);
    go_on.post();
    kernel::settle();
    EXPECT_EQ(calls, 63);
    EXPECT_EQ(fired.at, times{});
    kernel::advance(1);
    // Nine attempts found the ring full and left no calls behind; the tenth has room again, so
    // there is one firing, not ten.
    EXPECT_EQ(fired.at, times{10});
}

TEST_F(Timers, TickHooksRunInOrderAndMayLeave) {
    static std::string order;
    static const auto first = [] { order += 'a'; };
    static void (*const leaves)() = [] {
        order += 'b';
        timer_remove_tick_callback(first);
    };
    static const auto last = [] { order += 'c'; };
    timer_add_tick_callback(first);
    timer_add_tick_callback(leaves);
    timer_add_tick_callback(last);
    kernel::advance(2);
    // In the first millisecond the second hook removes the first, and the third must not be
    // skipped for it; the second millisecond runs the remaining two.
    EXPECT_EQ(order, "abcbc");
    EXPECT_EQ(timer_remove_tick_callback(first), 1);
    // Two hooks are left, so 28 more fill the table of 30, and the next gets 1. The same function
    // may be in it several times.
    for (int i = 2; i < 30; ++i) EXPECT_EQ(timer_add_tick_callback([] {}), 0);
    EXPECT_EQ(timer_add_tick_callback([] {}), 1);
}

TEST_F(Timers, SecondsOfTheWallClock) {
    static std::vector<std::uint32_t> in_interrupt;
    static std::string in_thread;
    const timer_second_callback callback = [](std::uint32_t seconds, void *data) {
        std::uintptr_t word = 0;
        const char *name = nullptr;
        EXPECT_EQ(timer_second_callback_current(&word, &name), 0);
        EXPECT_EQ(kernel::current_context(), kernel::context::thread);
        in_thread += std::string(name) + std::to_string(word + seconds) + static_cast<char *>(data);
    };
    char data[] = ";";
    timer_add_second_isr_callback(
        [](std::uint32_t seconds, void *) { in_interrupt.push_back(seconds); }, nullptr);
    timer_add_second_callback(callback, data, 10, "test.c");
    kernel::advance(1500);
    EXPECT_TRUE(in_interrupt.empty());
    timer_set_wall_seconds(1000);
    kernel::advance(2500);
    EXPECT_EQ(in_interrupt, (times{1000, 1001, 1002}));
    // Each entry is the name, the word plus the second, and the data: 10 + 1000 gives 1010.
    EXPECT_EQ(in_thread, "test.c1010;test.c1011;test.c1012;");
    EXPECT_EQ(timer_second_callback_current(nullptr, nullptr), -1);
    EXPECT_EQ(timer_remove_second_callback(callback, nullptr), 1);
    EXPECT_EQ(timer_remove_second_callback(callback, data), 0);
    timer_set_wall_seconds(0);
}

TEST_F(Timers, AfterACancelNoCallbackRunsOrWill) {
    struct state {
        kernel::semaphore go_on{0};
        std::atomic<int> calls{0};
        std::atomic<bool> cancelled{false};
        const timer_record *next = nullptr; // which the callback starts
    };
    static state first;
    static state second;
    const timer_callback callback = [](void *argument) {
        auto *mine = static_cast<state *>(argument);
        ++mine->calls;
        mine->go_on.wait();
        if (mine->next != nullptr) timer_start(mine->next);
    };
    static timer_record runs{.ticks = 1, .callback = callback, .argument = &first, .reload = 1};
    first.next = &runs;
    const timer_record waits{.ticks = 2, .callback = callback, .argument = &second};
    timer_start(&runs);
    timer_start(&waits);
    // The first timer fires at 2, 4 and 6, the other at 3: the first call blocks in the routine,
    // and the rest queue behind it.
    kernel::advance(6);
    kernel::thread *const canceller = kernel::thread_create(
        "canceller",
        [](void *) {
            EXPECT_EQ(timer_cancel(&runs), 0);
            first.cancelled = true;
        },
        nullptr, 0, 20);
    // This timer has run out and has no slot any more; what the cancel finds is its queued call.
    // It needn't wait, since the running call belongs to the other timer.
    EXPECT_EQ(timer_cancel(&waits), 0);
    kernel::settle();
    EXPECT_FALSE(first.cancelled) << "its callback still runs";
    first.go_on.post();
    kernel::thread_join(canceller);
    kernel::advance(10);
    // On its way out the callback starts its timer anew, so the canceller, woken by its end, must
    // look again and take that off too.
    EXPECT_EQ(first.calls, 1);
    EXPECT_EQ(second.calls, 0);
}

TEST_F(Timers, ACallbackThatEndsItsTimerIsTheLast) {
    static std::atomic<int> calls{0};
    static const timer_record timer{.ticks = 1,
                                    .callback =
                                        [](void *) {
                                            ++calls;
                                            // The cancel runs in the deferred routine and returns
                                            // at once, as waiting for the running call would be
                                            // waiting for itself.
                                            EXPECT_EQ(timer_cancel(&timer), 0);
                                        },
                                    .reload = 1};
    timer_start(&timer);
    kernel::advance(10);
    EXPECT_EQ(calls, 1);
}

// Mostly for the thread sanitizer.
TEST_F(Timers, StartAndCancelFromEverywhere) {
    static std::atomic<int> fired{0};
    static std::atomic<int> wanted{0};
    const auto worker = [](void *) {
        kernel::outside_kernel the_clock_goes_on;
        for (int i = 0; i < 2000; ++i) {
            timer_record timer{
                .ticks = i % 3, .callback = [](void *) { ++fired; }, .in_interrupt = i % 2 == 0};
            if (timer_start(&timer) != 0) continue;
            if (i % 5 == 0) kernel::thread_yield();
            // A cancel that finds nothing means that the callback ran or is running, so each
            // failure must match one firing.
            if (timer_cancel(&timer) != 0) ++wanted;
        }
    };
    std::vector<kernel::thread *> threads;
    for (int i = 0; i < 4; ++i)
        threads.push_back(kernel::thread_create("worker", worker, nullptr, 0, 20));
    kernel::advance(200);
    for (kernel::thread *each : threads) kernel::thread_join(each);
    kernel::advance(1);
    EXPECT_EQ(fired, wanted);
}

} // namespace

/*
 * Tests how programs take turns on the processor, with tasks that report only through shared
 * atomics. A program_turn lasts as long as its object, turn_share offers the turn to others, and a
 * turn_pause gives it up for a block. Each test starts tasks, lets kernel::settle run them, then
 * reads the counters. Later tests set back the counters that earlier ones left changed.
 */
#include "runtime/turn/turn.h"

#include "runtime/threads/threads.h"

#include <array>
#include <atomic>
#include <thread>

#include <gtest/gtest.h>

namespace {

std::atomic<int> running{0}, most{0}, ended{0};
std::array<std::atomic<int>, 3> rounds;

void busy_program(std::intptr_t number, void *) {
    const program_turn turn;
    while (rounds[0] < 3 || rounds[1] < 3 || rounds[2] < 3) {
        // Counted only while the turn is held, and taken back before turn_share, so two programs
        // running at once would make this 2.
        most = std::max(most.load(), ++running);
        const program_turn inner; // a script that runs another one
        for (std::atomic<int> i = 0; i < 1'000'000; ++i) {
        }
        ++rounds[number];
        --running;
        turn_share();
    }
    ++ended;
}

TEST(Turn, EndlessProgramsShareOneProcessor) {
    for (int i = 0; i < 3; ++i)
        ASSERT_NE(create_task("busy", busy_program, i, nullptr, 16384, 10), nullptr);
    kernel::settle();
    EXPECT_EQ(ended, 3);
    EXPECT_EQ(most, 1);
}

std::atomic<bool> is_enough{false};
std::atomic<std::intptr_t> holder{0};
std::atomic<int> slices{0}, slices_before_mine{0};

void endless_program(std::intptr_t number, void *) {
    const program_turn turn;
    // A slice counts only when the holder changes, so a program that gets its own turn back adds
    // nothing.
    for (; !is_enough; turn_share())
        if (holder.exchange(number) != number) ++slices;
}

void program_that_waits(std::intptr_t, void *) {
    const program_turn turn;
    while (slices < 12) turn_share(); // all of them have come
    for (int i = 0; i < 5; ++i) {
        int before = 0;
        {
            const turn_pause pause;
            // Read while the turn is given up; the difference below is what others ran before this
            // program got it back.
            before = slices;
        }
        slices_before_mine += slices - before;
    }
    is_enough = true;
}

TEST(Turn, EndlessProgramsDontHoldUpOneThatWaits) {
    for (int i = 1; i <= 12; ++i) create_task("endless", endless_program, i, nullptr, 16384, 10);
    create_task("waits", program_that_waits, 0, nullptr, 16384, 10);
    kernel::settle();
    EXPECT_LE(slices_before_mine, 5 * 3); // not 5 * 12
}

std::atomic<int> looked{0};

void program_that_looks(std::intptr_t, void *) {
    const program_turn turn;
    for (int i = 0; i < 20; ++i) {
        { const turn_pause pause; }
        // With a single endless program the holder would never change, so this makes its next run
        // count as a new slice.
        holder = 0;
    }
    is_enough = ++looked == 20;
}

TEST(Turn, ManyThatNeedLittleDontWaitForASliceEach) {
    is_enough = false;
    slices = 0;
    holder = 0;
    create_task("endless", endless_program, 1, nullptr, 16384, 10);
    while (slices == 0) std::this_thread::yield(); // until it has its first one
    for (int i = 0; i < 20; ++i) create_task("looks", program_that_looks, 0, nullptr, 16384, 10);
    kernel::settle();
    EXPECT_LT(slices, 100); // not 20 * 20
}

kernel::semaphore gate{0};
std::atomic<bool> has_run{false};

void waiting_program(std::intptr_t, void *) {
    const program_turn turn;
    const turn_pause pause;
    gate.wait();
}

void other_program(std::intptr_t, void *) {
    const program_turn turn;
    has_run = true;
}

TEST(Turn, WhoWaitsKeepsNobodyFromRunning) {
    create_task("waits", waiting_program, 0, nullptr, 16384, 10);
    // Returns although the first task still stands at the gate.
    kernel::settle();
    create_task("other", other_program, 0, nullptr, 16384, 10);
    kernel::settle();
    EXPECT_TRUE(has_run);
    gate.post();
    kernel::settle();
}

} // namespace

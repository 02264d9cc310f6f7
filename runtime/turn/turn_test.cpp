#include "runtime/turn/turn.h"

#include "runtime/threads/threads.h"

#include <array>
#include <atomic>

#include <gtest/gtest.h>

namespace {

std::atomic<int> running{0}, most{0}, ended{0};
std::array<std::atomic<int>, 3> rounds;

void busy_program(std::intptr_t number, void *) {
    const program_turn turn;
    while (rounds[0] < 3 || rounds[1] < 3 || rounds[2] < 3) {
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
    kernel::settle();
    create_task("other", other_program, 0, nullptr, 16384, 10);
    kernel::settle();
    EXPECT_TRUE(has_run);
    gate.post();
    kernel::settle();
}

} // namespace

/*
 * Runs each crash in a child process and checks its exit status and what it wrote to standard
 * error. Status 1 comes from the end of `process_restart`, which has no arguments to start again
 * with.
 */
#include "platform/kernel/process.h"

#include "platform/kernel/kernel.h"

#include <csignal>

#include <gtest/gtest.h>

namespace {

// The volatile array makes every level touch about 4 KiB, and adding after the call keeps it from
// becoming a loop. A million levels go far beyond a 256 KiB stack.
int use_up_the_stack(int depth) {
    volatile char frame[4096];
    frame[0] = 1;
    return depth > 0 ? use_up_the_stack(depth - 1) + frame[0] : 0;
}

void crash_in_thread(kernel::thread_entry crash) {
    kernel::process_guard(nullptr);
    kernel::thread_join(kernel::thread_create("culprit", crash, nullptr, 0, 20));
}

// The process has no arguments to restart with here, so it ends.
TEST(Process, SaysWhereItCrashedAndRestarts) {
    // Starts the test program anew for the child instead of only forking, since a fork copies just
    // the calling thread.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto restarted = testing::ExitedWithCode(1);
    EXPECT_EXIT(crash_in_thread([](void *) { std::raise(SIGILL); }), restarted,
                "^Except: 1 pc=[0-9A-F]+,lr=.*,sp=.*,fp=.* except_addr=.* \\(culprit\\)\n$");
    EXPECT_EXIT(crash_in_thread([](void *) {
                    auto *volatile nowhere = reinterpret_cast<volatile int *>(0x1000);
                    *nowhere = 1;
                }),
                restarted, "^Except: 4\\(bad data addr\\) pc=.* except_addr=1000,.*culprit");
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
    EXPECT_EXIT(crash_in_thread([](void *) { use_up_the_stack(1'000'000); }), restarted,
                "^Except: 4\\(bad data addr\\) .*culprit");
#endif
}

TEST(Process, StartsAgainWhenAThreadIsMissingThatItNeeds) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    constexpr std::size_t more_than_there_is = std::size_t{1} << 46;
    const auto create = [] {
        return kernel::thread_create(
            "MainThread", [](void *) {}, nullptr, more_than_there_is, 10);
    };
    // Without the need for every thread, failure is only a null result. The flag is set in the
    // child alone, so later tests keep this behaviour.
    EXPECT_EQ(create(), nullptr);
    EXPECT_EXIT(
        {
            kernel::process_need_threads(true);
            create();
        },
        testing::ExitedWithCode(1), "no thread for MainThread, starting again");
}

} // namespace

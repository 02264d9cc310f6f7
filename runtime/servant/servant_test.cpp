#include "runtime/servant/servant.h"

#include <atomic>
#include <cstdlib>

#include <gtest/gtest.h>

namespace {

TEST(Servant, GoesOnAfterARequestThatNobodyKnows) {
    static std::atomic<int> calls{0};
    EXPECT_EQ(servant_request({.kind = static_cast<servant_kind>(6)}, true), 0);
    EXPECT_EQ(servant_request({.kind = servant_kind::call}, true), 0);
    EXPECT_EQ(servant_request({.kind = servant_kind::free_block, .block = std::malloc(9)}, true),
              0);
    EXPECT_EQ(servant_request({.kind = servant_kind::call, .function = [] { ++calls; }}, true), 0);
    kernel::settle();
    EXPECT_EQ(calls, 1);
}

TEST(Servant, RefusesWhatDoesNotFitWithoutWaiting) {
    static kernel::semaphore gate{0};
    const servant_message blocks{.kind = servant_kind::call, .function = [] { gate.wait(); }};
    const servant_message nothing{.kind = servant_kind::call};
    servant_request(blocks, true);
    kernel::settle();
    for (int i = 0; i < 32; ++i) EXPECT_EQ(servant_request(nothing, false), 0);
    EXPECT_EQ(servant_request(nothing, false), -1);
    gate.post();
    kernel::settle();
    EXPECT_EQ(servant_request(nothing, false), 0);
}

TEST(ShutdownHooks, RunInOrderEachWithTheResultBefore) {
    const shutdown_hook twice = [](std::intptr_t value) { return value * 2; };
    const shutdown_hook one_more = [](std::intptr_t value) { return value + 1; };
    EXPECT_EQ(shutdown_hook_add(twice), 0);
    for (int i = 1; i < 16; ++i) EXPECT_EQ(shutdown_hook_add(one_more), 0);
    EXPECT_EQ(shutdown_hook_add(one_more), -1);
    EXPECT_EQ(shutdown_hooks_run(10), 35);
}

} // namespace

#include "runtime/threads/threads.h"

#include "runtime/assertions/assertions.h"

#include <atomic>
#include <string>

#include <gtest/gtest.h>

namespace {

std::atomic<int> finished{0};

void finish(std::intptr_t, void *) { ++finished; }

TEST(Tasks, ThousandsOfThemLeaveNothingBehind) {
    ASSERT_NE(create_task("first", finish, 0, nullptr, 4096, 10), nullptr); // starts the servant
    kernel::settle();
    const std::size_t before = kernel::thread_list().size();
    finished = 0;
    for (int i = 0; i < 3000; ++i)
        ASSERT_NE(create_task("short", finish, i, nullptr, 4096, 10), nullptr);
    kernel::settle();
    EXPECT_EQ(finished, 3000);
    EXPECT_EQ(kernel::thread_list().size(), before);
}

} // namespace

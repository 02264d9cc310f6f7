/*
 * Drives system_monitor() by hand with small pools and searches the captured log text for the
 * memory warning. The order of the steps matters, since the monitor remembers between calls
 * whether memory was low.
 */
#include "board/monitor/monitor.h"

#include "runtime/logger/logger.h"
#include "runtime/pools/pools.h"

#include <string>

#include <gtest/gtest.h>

namespace {

std::string said;

int warnings_after_a_look() {
    said.clear();
    system_monitor(0, nullptr);
    return said.find("Free memory critically low") != said.npos ? 1 : 0;
}

TEST(SystemMonitor, WarnsOnceWhenThePoolsRunLow) {
    log_set_direct_output([](const char *text, std::size_t length) { said.append(text, length); });
    pool_set_sizes(16 << 20, 16 << 20);
    EXPECT_EQ(warnings_after_a_look(), 0);
    void *first = pool_malloc(15 << 20);
    void *second = pool_malloc(15 << 20);
    ASSERT_NE(second, nullptr);
    // The two blocks leave at most 2 MiB of the 32, below the default limit of 4 MiB.
    EXPECT_EQ(warnings_after_a_look(), 1);
    EXPECT_EQ(warnings_after_a_look(), 0);
    pool_free(first);
    EXPECT_EQ(warnings_after_a_look(), 0);
    first = pool_malloc(15 << 20);
    EXPECT_EQ(warnings_after_a_look(), 1);
    pool_free(first);
    pool_free(second);
}

} // namespace

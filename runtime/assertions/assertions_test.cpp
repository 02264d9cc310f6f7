/*
 * Puts counting hooks in place of the real ones, so that a restart returns and the test can look
 * at what was kept. One test fails an assertion in a task of its own, the other reports two
 * exceptions.
 */
#include "runtime/assertions/assertions.h"

#include "runtime/interrupts/interrupts.h"
#include "runtime/sync/sync.h"

#include <atomic>
#include <string>

#include <gtest/gtest.h>

namespace {

std::atomic<int> restarts{0};
std::string place;

void set_hooks() {
    restarts = 0;
    // Only whether the line is positive goes into the place, so the test doesn't depend on where
    // the assertion stands.
    set_exception_hooks(
        {.store_place = [](const char *file,
                           int line) { place = file + (":" + std::to_string(line > 0)); },
         .restart = [] { ++restarts; }});
}

TEST(Assertions, AFailedOneKeepsItsPlaceAndRestartsTheUnit) {
    set_hooks();
    // Static, because the task's function captures nothing.
    static bool went_on = false;
    create_task(
        "broken",
        [](std::intptr_t, void *) {
            OS_SEM_WAIT(nullptr);
            went_on = true;
        },
        0, nullptr, 4096, 10);
    kernel::settle();
    EXPECT_EQ(restarts, 1);
    EXPECT_FALSE(went_on);
    EXPECT_EQ(place, "semaphores.cpp:1");
    EXPECT_EQ(get_system_exception(), 256U);
}

TEST(Assertions, AnExceptionRestartsTheUnitAfterItsReport) {
    set_hooks();
    system_exception(0x40);
    system_exception(0x2000);
    kernel::settle();
    EXPECT_GE(restarts, 1);
    EXPECT_EQ(get_system_exception(), 0x2040U);
    EXPECT_EQ(get_system_exception(), 0U);
    // Masked, as these codes are never cleared and may still hold the 256 of the test above.
    EXPECT_EQ(first_system_exception() & 0x2040U, 0x2040U);
}

} // namespace

/*
 * Keeps a list of units with their tests, and runs them all on the AUTOTEST command. A test
 * reports failure through autotest_fail, which finds the running unit and test in two shared
 * pointers, so tests pass no handle along. Results are printed once all units have run.
 */
#include "cmd/autotest/autotest.h"

#include "runtime/commands/commands.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/threads/threads.h"

#include <atomic>
#include <list>
#include <string>

namespace {

struct test_function {
    std::string name;
    void (*run)();
    bool has_failed = false;
};

} // namespace

struct autotest_unit {
    std::string name;
    int (*set_up)();
    int (*tear_down)();
    std::list<test_function> tests; // they stay where they are
    int failures = 0;
};

namespace {

// Held while tests run; a test may register others.
os_mutex lock("autotest");
// A list, because the pointers given out by autotest_add_unit must stay good while more units are
// added.
std::list<autotest_unit> units;

// What runs now.
std::atomic<autotest_unit *> current_unit{nullptr};
// Set only while a test function runs, not during set_up or tear_down.
std::atomic<test_function *> current_test{nullptr};

// Copies at most 63 characters, so the caller's string needn't outlive the call.
std::string name_of(const char *name) {
    constexpr std::size_t longest = 63;
    return std::string(name).substr(0, longest);
}

void run_tests(autotest_unit &unit, std::FILE *output) {
    // A test that the running one adds to this unit goes to the end of the list and is still
    // reached by this loop.
    for (test_function &test : unit.tests) {
        std::fprintf(output, "AUTOTEST: Running test %s for unit %s\n", test.name.c_str(),
                     unit.name.c_str());
        // Cleared so that a failure from an earlier run doesn't stick to a test that passes now.
        test.has_failed = false;
        current_test = &test;
        test.run();
        current_test = nullptr;
    }
}

void run_unit(autotest_unit &unit, std::FILE *output) {
    const char *const name = unit.name.c_str();
    std::fprintf(output, "AUTOTEST: Running tests for unit %s\n", name);
    unit.failures = 0;
    current_unit = &unit;
    // After a failed set_up neither the tests nor tear_down run, and the unit counts one failure.
    if (unit.set_up() != 0) {
        std::fprintf(output, "AUTOTEST: Failed to set up unit test %s\n", name);
        ++unit.failures;
    } else {
        run_tests(unit, output);
        if (unit.tear_down() != 0) {
            std::fprintf(output, "AUTOTEST: Failed to tear down unit test %s\n", name);
            ++unit.failures;
        }
    }
    current_unit = nullptr;
}

void print_result(const autotest_unit &unit, std::FILE *output) {
    if (unit.failures == 0) {
        std::fprintf(output, "AUTOTEST: Unit %s all tests passed\n", unit.name.c_str());
        return;
    }
    std::fprintf(output, "AUTOTEST: Unit %s %d tests failed\n", unit.name.c_str(), unit.failures);
    for (const test_function &test : unit.tests)
        if (test.has_failed)
            std::fprintf(output, "AUTOTEST: Unit %s test %s failed\n", unit.name.c_str(),
                         test.name.c_str());
}

} // namespace

autotest_unit *autotest_add_unit(const char *name, int (*set_up)(), int (*tear_down)()) {
    if (name == nullptr || set_up == nullptr || tear_down == nullptr) {
        log_printf(LOG_DEBUG, "AUTOTEST: Error registering unit\n");
        return nullptr;
    }
    const os_mutex_guard hold(lock);
    return &units.emplace_back(name_of(name), set_up, tear_down);
}

int autotest_add_function(autotest_unit *unit, const char *name, void (*test)()) {
    if (unit == nullptr || name == nullptr || test == nullptr) {
        log_printf(LOG_DEBUG, "AUTOTEST: Error registering test function\n");
        return -1;
    }
    // Taken again when a running test registers another, on the thread that already holds it in
    // autotest_run_all; the mutex must allow that.
    const os_mutex_guard hold(lock);
    unit->tests.emplace_back(name_of(name), test);
    return 0;
}

void autotest_fail(const char *text, const char *file, int line) {
    log_printf(LOG_DEBUG, "AUTOTEST: Fail %s, %s/%d\n", text, file, line);
    // Read without the lock, which the run holds throughout.
    autotest_unit *const unit = current_unit;
    test_function *const test = current_test;
    // So a failure reported from set_up or tear_down is only logged; those count by their return
    // value.
    if (unit == nullptr || test == nullptr) {
        log_printf(LOG_DEBUG, "AUTOTEST: Error, current unit and function unknown\n");
        return;
    }
    // Counts reports: a test that fails twice adds 2 but is listed once. The test itself goes on
    // after this call.
    ++unit->failures;
    test->has_failed = true;
}

void autotest_run_all(std::FILE *output) {
    const os_mutex_guard hold(lock);
    if (units.empty()) {
        std::fprintf(output, "AUTOTEST: Module not initialised\n");
        return;
    }
    std::fprintf(output, "AUTOTEST: Running all registered tests\n");
    for (autotest_unit &each : units) run_unit(each, output);
    for (const autotest_unit &each : units) print_result(each, output);
}

void autotest_init() {
    // Prints to the standard output of the thread that runs the command; the session isn't used.
    const auto run = [](tn_session *) {
        autotest_run_all(OS_THREAD_STDOUT_GET());
        return 0;
    };
    tn_cmd_add("AUTOTEST", run, "Run autotests\r\n");
}

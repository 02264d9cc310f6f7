// What happens when the unit finds itself broken: an assertion logs where it was, keeps file and
// line in battery memory and raises a system exception, which restarts the unit.
//
// Only for bugs of this program; bad input is an error value.
#pragma once

#include <cstdint>

[[noreturn]] void os_assert_failed(const char *expression, long value, const char *file, int line);

// Checks `condition`; `value` is what the log shows beside its text.
#define OS_ASSERT(condition, value)                                                                \
    ((condition) ? void()                                                                          \
                 : os_assert_failed(#condition, static_cast<long>(value), __FILE__, __LINE__))

// Raises numbered system errors (102 no memory, 103 an object can't be created): logged, and the
// unit restarts.
void system_error(int number);

// Keeps the code and restarts the unit, soon after this call returned. Any context.
void system_exception(std::uint32_t code);
// The codes since the last call.
std::uint32_t get_system_exception();
// All codes since the start, whoever asked before.
std::uint32_t first_system_exception();

// What stores the place of the last assertion, and what restarts the unit, from any context; set by
// the board. A test's `restart` may return: then the thread that failed ends.
struct exception_hooks {
    void (*store_place)(const char *file, int line) = nullptr;
    void (*restart)() = nullptr;
};
void set_exception_hooks(const exception_hooks &hooks);

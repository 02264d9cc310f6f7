/*
 * Turns a failure into log lines and a restart of the unit. Exceptions and system errors post a
 * deferred routine and return to their caller, while a failed assertion stores its place, keeps
 * its code and restarts directly. The hooks and codes are atomics, as they are shared by whoever
 * reports and whoever asks.
 */
#include "runtime/assertions/assertions.h"

#include "platform/kernel/process.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"

#include <atomic>
#include <cstring>

namespace {

constexpr std::uint32_t assertion_exception = 256;

std::atomic<void (*)(const char *, int)> store_place{nullptr};
std::atomic<void (*)()> restart{kernel::process_restart};

// Both collect codes as bits; get_system_exception empties this one, while the other keeps its
// bits.
std::atomic<std::uint32_t> pending_codes{0};
std::atomic<std::uint32_t> first_codes{0};

void keep_code(std::uint32_t code) {
    first_codes |= code;
    pending_codes |= code;
}

// Whoever reports an exception may be in the middle of something: the restart comes after it.
kernel::deferred_routine exception_handler{[](std::uint32_t, void *) { restart.load()(); }};

const char *file_name(const char *path) {
    const char *slash = std::strrchr(path, '/');
    return slash != nullptr ? slash + 1 : path;
}

} // namespace

// Without a `store_place` no place is kept, but a missing `restart` falls back to the real one, so
// there is something to call at any time.
void set_exception_hooks(const exception_hooks &hooks) {
    store_place = hooks.store_place;
    restart = hooks.restart != nullptr ? hooks.restart : kernel::process_restart;
}

void system_exception(std::uint32_t code) {
    log_printf(LOG_ERROR, "NUKESTUBS: system_exception(%ld)\n", static_cast<long>(code));
    // Kept before the routine is posted, so the code is there when the restart runs. Codes add up:
    // 0x40 and 0x2000 give 0x2040.
    keep_code(code);
    kernel::deferred_post(exception_handler);
}

std::uint32_t get_system_exception() {
    // Reading and clearing are one step; a code raised in between would otherwise be lost.
    return pending_codes.exchange(0);
}

std::uint32_t first_system_exception() {
    return first_codes;
}

void system_error(int number) {
    log_printf(LOG_ERROR, "SYSTEM: system error %d\n", number);
    kernel::deferred_post(exception_handler);
}

void os_assert_failed(const char *expression, long value, const char *path, int line) {
    const char *file = file_name(path);
    log_direct("NUKESTUBS: assert fail, file = %s line = %d\n", file, line);
    log_printf(LOG_ERROR, "User assertion failed: \"%s\" (%d), at %s:%d\n", expression,
               static_cast<int>(value), file, line);
    if (const os_thread_record *self = OS_THREAD_CURRENT_POINTER())
        log_printf(LOG_ERROR, "Thread: %s\n", self->name);
    // Loaded once, so that the pointer checked is the pointer called.
    if (auto *store = store_place.load(); store != nullptr) {
        log_printf(LOG_ERROR, "NUKESTUBS: assert fail, log file = %s & line = %d to RTC memory\n",
                   file, line);
        store(file, line);
    }
    log_printf(LOG_ERROR, "NUKESTUBS: assert fail, log system exception\n");
    keep_code(assertion_exception);
    // At once and from here: nothing may be done with what the broken code holds.
    restart.load()();
    // The function is declared as never returning, so the thread has to end here.
    kernel::thread_exit(); // a test's restart returns
}

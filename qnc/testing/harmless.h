// For fuzz targets: runs a program that came from anywhere. Loops without end are no fault: they
// end as when somebody stops their thread.
#pragma once

#include "platform/kernel/kernel.h"
#include "qnc/run/builtins.h"
#include "qnc/run/run.h"
#include "runtime/logger/logger.h"

#include <chrono>
#include <thread>

inline void stop_now_and_then(kernel::thread *target) {
    std::thread([target] {
        for (;;) {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            kernel::thread_cancel(target);
        }
    }).detach();
}

inline void begin_fuzzing() {
    static const bool begun = [] {
        kernel::start();
        stop_now_and_then(kernel::thread_adopt("fuzz", 21));
        log_set_direct_output([](const char *, std::size_t) {});
        return true;
    }();
    static_cast<void>(begun);
}

// None of its functions reaches the rest of the unit.
inline bool is_harmless(const qnc_program &program) {
    for (std::uint32_t i = 1; i <= program.names.size(); ++i) {
        const qnc_builtin *const used = qnc_builtin_find(program.names.name(i));
        if (used == nullptr) continue;
        const int number = used->number;
        const bool is_own = number == 7 || number == 8 || number == 10 || number == 11;
        const bool is_text = number >= 85 && number <= 109;
        const bool is_memory_or_number = number >= 130 && number <= 135;
        if (!is_own && !is_text && !is_memory_or_number) return false;
    }
    return true;
}

inline void run_if_harmless(const qnc_program &program) {
    if (!is_harmless(program)) return;
    try {
        qnc_execute(program, {"a"});
    } catch (const kernel::thread_cancelled &) {
        kernel::thread_leave_later(); // so that the next one can be stopped, too
    }
}

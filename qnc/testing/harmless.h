// For fuzz targets: runs a program that came from anywhere, unless it could go on for ever or reach
// the rest of the unit.
#pragma once

#include "platform/kernel/kernel.h"
#include "qnc/run/builtins.h"
#include "qnc/run/run.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <string_view>

inline void begin_fuzzing() {
    static const bool begun = [] {
        kernel::start();
        kernel::thread_adopt("fuzz", 21);
        log_set_direct_output([](const char *, std::size_t) {});
        return true;
    }();
    static_cast<void>(begun);
}

inline bool is_harmless(const qnc_program &program) {
    // Any byte that looks like one counts, also within a number.
    constexpr std::string_view repeating = "wWfG"; // "while", "do", "for", "goto"
    const auto repeats = [=](std::uint8_t each) {
        return repeating.find(static_cast<char>(each)) != std::string_view::npos;
    };
    if (std::ranges::any_of(program.code, repeats)) return false;
    for (std::uint32_t i = 1; i <= program.names.size(); ++i)
        if (qnc_builtin_find(program.names.name(i)) != nullptr) return false;
    return std::ranges::count(program.code, '(') < 12; // calls that call others twice
}

inline void run_if_harmless(const qnc_program &program) {
    if (is_harmless(program)) qnc_execute(program, {"a"});
}

// Runs scripts: links the token code, then executes "main". A script may be wrong, loop or ask for
// all memory: it gets its error, and nobody else notices.
//
// Threads only. The script runs in the caller's thread, with the thread's standard streams, and
// shares one processor with all other programs (runtime/turn).
#pragma once

#include "qnc/errors/errors.h"
#include "qnc/program/program.h"

#include <optional>
#include <string>
#include <vector>

struct qnc_outcome {
    int result = 0;                 // of "main" or "exit"
    std::optional<qnc_fault> fault; // what ended it, not reported yet
};

// `arguments` are those of "main". `has_stopped` is asked again and again; yes ends the script with
// QNC_INTERRUPTED.
qnc_outcome qnc_execute(const qnc_program &program, const std::vector<std::string> &arguments,
                        bool (*has_stopped)() = nullptr);

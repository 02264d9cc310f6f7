// For tests: runs a script and shows what became of it.
#pragma once

#include "qnc/run/run.h"
#include "qnc/source/source.h"
#include "tests/support/in_task.h"
#include "tests/support/printed.h"

#include <string>
#include <vector>

// What the script prints. Behind it stands the result of "main" in brackets, unless it is 0, or the
// error and its line.
inline std::string shown(const std::string &text, const std::vector<std::string> &arguments = {}) {
    qnc_program program;
    qnc_outcome outcome;
    std::string all = printed([&](std::FILE *stream) {
        in_task([&] {
            OS_THREAD_STDOUT_SET(stream);
            try {
                qnc_scan_script(program, "test.c", text + "\n");
                outcome = qnc_execute(program, arguments);
            } catch (const qnc_fault &fault) {
                outcome.fault = fault;
            }
            OS_THREAD_STDOUT_SET(nullptr);
        });
    });
    if (outcome.fault)
        return all + "error " + std::to_string(outcome.fault->number) + " in " +
               std::to_string(outcome.fault->place.line);
    return outcome.result == 0 ? all : all + "[" + std::to_string(outcome.result) + "]";
}

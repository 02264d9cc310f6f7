// Whatever an installer writes, it runs or has its error.
#include "qnc/source/source.h"

#include "qnc/errors/errors.h"
#include "qnc/testing/harmless.h"

#include <cstdint>
#include <string>

// Scans the input as a script, with a line break added, and hands what passes to
// run_if_harmless(); a qnc_fault is a proper result, while other exceptions leave the function and
// count as a finding.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    begin_fuzzing();
    qnc_program program;
    try {
        qnc_scan_script(program, "fuzz.c",
                        std::string(reinterpret_cast<const char *>(data), size) + "\n");
    } catch (const qnc_fault &) {
        return 0;
    }
    run_if_harmless(program);
    return 0;
}

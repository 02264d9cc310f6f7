// How fast scripts run: a million rounds of a small loop, and as many calls.
#include "qnc/run/run.h"
#include "qnc/source/source.h"
#include "tests/support/bench.h"

#include "platform/kernel/kernel.h"

#include <cstdlib>

namespace {

// Scanning happens before the clock starts; making the machine and linking are measured with the
// run. A script that fails aborts the benchmark, or an early end would pass for speed.
double seconds_of(const char *text) {
    qnc_program program;
    qnc_scan_script(program, "bench.c", text);
    return bench::seconds([&] {
        if (qnc_execute(program, {}).fault) std::abort();
    });
}

} // namespace

int main() {
    kernel::start();
    kernel::thread_adopt("bench", 21);
    const double additions = seconds_of("int main(void) {\n"
                                        "int i, sum = 0;\n"
                                        "for (i = 0; i < 1000000; i++)\n"
                                        "sum = sum + i;\n"
                                        "return 0;\n"
                                        "}\n");
    // The same million rounds, but the counter goes through a function, so entering, passing an
    // argument and returning are what is added.
    const double calls = seconds_of("int next(int n) { return n + 1; }\n"
                                    "int main(void) {\n"
                                    "int i = 0;\n"
                                    "while (i < 1000000) {\n"
                                    "i = next(i);\n"
                                    "}\n"
                                    "return 0;\n"
                                    "}\n");
    bench::at_most("script_million_additions_s", additions, 0.5);
    bench::at_most("script_million_calls_s", calls, 0.7);
    // std::_Exit neither flushes streams nor runs destructors, so the output has to be flushed
    // first.
    std::fflush(stdout);
    std::_Exit(0);
}

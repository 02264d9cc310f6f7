// Benchmarks: measure, then report one line a figure, `bench NAME MEASURED REACH ok` or `short`.
#pragma once

#include <chrono>
#include <cstdio>

#include <sched.h>

namespace bench {

// For processor time: cores that wake each other add some, more on some machines than on others.
// Before any other thread begins.
inline void use_one_core() {
    cpu_set_t one;
    CPU_ZERO(&one);
    CPU_SET(static_cast<std::size_t>(sched_getcpu()), &one);
    sched_setaffinity(0, sizeof one, &one);
}

// Seconds that one call of `work` takes.
template <typename Work> double seconds(Work &&work) {
    const auto begin = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

// The best of several runs: the machine's other work only ever adds time.
template <typename Work> double best_seconds(int runs, Work &&work) {
    double best = seconds(work);
    while (--runs > 0) {
        const double next = seconds(work);
        if (next < best) best = next;
    }
    return best;
}

inline void at_most(const char *name, double measured, double reach) {
    std::printf("bench %s %.3g %.3g %s\n", name, measured, reach,
                measured <= reach ? "ok" : "short");
}

inline void at_least(const char *name, double measured, double reach) {
    std::printf("bench %s %.3g %.3g %s\n", name, measured, reach,
                measured >= reach ? "ok" : "short");
}

} // namespace bench

/*
 * Prints the threads that the kernel lists, a line for each, and then the sum of their run times.
 */
#include "runtime/threads/threads.h"

namespace {

const char *state_name(const kernel::thread_info &thread) {
    // `timed` counts only while the thread waits: a wait with a limit shows as CNTSLEEP, one
    // without as SLEEP.
    if (!thread.waiting) return "RUN";
    return thread.timed ? "CNTSLEEP" : "SLEEP";
}

void print_thread(std::FILE *stream, const kernel::thread_info &thread) {
    // Turns the kernel's scale back into the unit's: 21 there is shown as 10. Both priority fields
    // print this one number.
    const int priority = 31 - thread.priority;
    std::fprintf(stream, "<Thread: %s (%04x) / ",
                 thread.name.empty() ? "NoName" : thread.name.c_str(), thread.id);
    std::fprintf(stream, "ExecMS: %lu / ", static_cast<unsigned long>(thread.run_ms));
    std::fprintf(stream, "State: %s / ", state_name(thread));
    std::fprintf(stream, "Pri: %d / ", priority);
    std::fprintf(stream, "CurPri: %d / ", priority);
    std::fprintf(stream, "StackBase: %08lx / ", static_cast<unsigned long>(thread.stack_base));
    std::fprintf(stream, "StackSize: %d", static_cast<int>(thread.stack_size));
    std::fprintf(stream, ">\r\n");
}

} // namespace

void os_thread_list_print(std::FILE *stream) {
    std::int64_t total = 0;
    for (const kernel::thread_info &thread : kernel::thread_list()) {
        print_thread(stream, thread);
        total += thread.run_ms;
    }
    std::fprintf(stream, "Total Time (All threads) :%lu mS\n", static_cast<unsigned long>(total));
}

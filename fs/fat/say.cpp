/*
 * Formats messages into a given stream; a caller without a current OS thread gets null from
 * caller_output, which say_list turns into silence.
 */
#include "fs/fat/say.h"

#include "runtime/threads/threads.h"

namespace fat {

std::FILE *caller_output() {
    return OS_THREAD_CURRENT_POINTER() != nullptr ? OS_THREAD_STDOUT_GET() : nullptr;
}

void say_list(std::FILE *out, const char *format, std::va_list values) {
    if (out != nullptr) std::vfprintf(out, format, values);
}

void say(std::FILE *out, const char *format, ...) {
    std::va_list values;
    va_start(values, format);
    say_list(out, format, values);
    va_end(values);
}

} // namespace fat

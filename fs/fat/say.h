// Progress and findings for whoever asked for a mount, a format or a check.
#pragma once

#include <cstdarg>
#include <cstdio>

namespace fat {

// The calling thread's output; null for a thread that has none.
std::FILE *caller_output();

// Nothing happens without a stream.
void say(std::FILE *out, const char *format, ...) __attribute__((format(printf, 2, 3)));
void say_list(std::FILE *out, const char *format, std::va_list values);

} // namespace fat

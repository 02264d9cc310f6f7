#include "web/seclog/seclog.h"

#include "runtime/logger/logger.h"

#include <cstdarg>
#include <cstdio>

void sec_log_printf(const char *format, ...) {
    std::array<char, 128> text{};
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text.data(), text.size(), format, arguments);
    va_end(arguments);
    log_printf(LOG_DEBUG, "SECLOG: %s\r\n", text.data());
}

void sec_log_access(const std::array<std::uint8_t, 4> &peer, const char *attempt) {
    sec_log_printf("%s, Foreign IP %d.%d.%d.%d", attempt, peer[0], peer[1], peer[2], peer[3]);
}

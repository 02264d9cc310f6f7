#include "web/activity/activity.h"

#include "runtime/logger/logger.h"

#include <array>
#include <cstdarg>
#include <cstdio>

void user_log_printf(int, const char *user, const char *format, ...) {
    std::array<char, 192> text{};
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text.data(), text.size(), format, arguments);
    va_end(arguments);
    log_printf(LOG_USER, "USER_LOG: %s %s\n", *user != '\0' ? user : "-", text.data());
}

void useracc_log_login(const char *user, int socket, bool accepted) {
    user_log_printf(USER_LOG_TELNET, user, "%s login %s", socket < 0 ? "serial" : "telnet",
                    accepted ? "accepted" : "refused");
}

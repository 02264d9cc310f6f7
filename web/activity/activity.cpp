#include "web/activity/activity.h"

#include "runtime/logger/logger.h"
#include "sysvars/registry/sysvars.h"

#include <array>
#include <cstdarg>
#include <cstdio>

static sv_word is_enabled{1};

void user_log_printf(int, const char *user, const char *format, ...) {
    if (is_enabled == 0) return;
    std::array<char, 192> text{};
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text.data(), text.size(), format, arguments);
    va_end(arguments);
    log_printf(LOG_USER, "USER_LOG: %s %s\n", *user != '\0' ? user : "-", text.data());
}

void user_log_init() {
    static const sv_definition table[] = {
        {"user_logging_enable", SV_UNSIGNED, &is_enabled, 4, 1, nullptr,
         "1: keeps a log of what users do"},
    };
    sv_register(SV_SYSTEM, table);
    tn_set_activity_log(user_log_console);
}

void user_log_console(const tn_session &session, const std::string &text) {
    user_log_printf(USER_LOG_TELNET, session.user, "\"%s\" %s", session.peer, text.c_str());
}

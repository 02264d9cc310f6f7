// The user activity log: who did what at this unit. It goes to the logger's user level.
#pragma once

#include "runtime/commands/commands.h"

enum user_log_category : int {
    USER_LOG_WEB = 4,    // CGI functions
    USER_LOG_FORMS = 7,  // settings made in web pages
    USER_LOG_TELNET = 8, // telnet and the serial console
};

// An empty user is somebody who didn't have to log in. Never pass a secret.
void user_log_printf(int category, const char *user, const char *format, ...)
    __attribute__((format(printf, 3, 4)));

// Follows what is run on the consoles.
void user_log_init();
// Who did it from where, then `text`.
void user_log_console(const tn_session &session, const std::string &text);

// A login of a telnet or serial user (socket -1), accepted or not.
void useracc_log_login(const char *user, int socket, bool accepted);

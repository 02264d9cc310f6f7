// The user activity log: who did what at this unit, unless "user_logging_enable" is 0. It goes to
// the logger's user level.
#pragma once

#include "runtime/commands/commands.h"

enum user_log_category : int {
    USER_LOG_FTP = 3,    // files that came, went or changed
    USER_LOG_WEB = 4,    // CGI functions
    USER_LOG_FORMS = 7,  // settings made in web pages
    USER_LOG_TELNET = 8, // telnet and the serial console
};

// An empty user is somebody who didn't have to log in. Never pass a secret.
void user_log_printf(int category, const char *user, const char *format, ...)
    __attribute__((format(printf, 3, 4)));

// Registers the setting and follows what is run on the consoles.
void user_log_init();
// Who did it from where, then `text`.
void user_log_console(const tn_session &session, const std::string &text);

// A login of a telnet, FTP or serial user (socket -1), accepted or not. `identity` is what a guest
// of the FTP server gives as his password; null for everybody else, whose password is nobody's
// business.
void useracc_log_login(const char *user, const char *identity, int socket, bool accepted);
// What sends such lines to a syslog server, once that service is there.
void login_log_set_syslog(void (*send)(int priority, const char *text));

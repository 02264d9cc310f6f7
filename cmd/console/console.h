// A console session: greets, asks for a login where accounts exist, edits the typed line and runs
// it as a console command, a machine command (behind ESC or "$") or a file command.
//
// Runs on the connection's or the serial line's own thread, whose streams lead to the operator.
#pragma once

#include "net/telnet/telnet.h"
#include "runtime/commands/commands.h"

struct console_session : tn_session {
    enum class login : int { wants_name = 0, wants_password = 1, done = 2, done_quietly = 3 };

    login state = login::wants_name;
    telnet_state telnet;
    std::size_t length = 0; // of the line being typed
    int name_attempts = 0;
    int password_attempts = 0;
};

// Returns when the operator leaves, is gone, fails to log in, or types nothing for 15 minutes.
void process_telnet_requests(console_session &session);

void tn_cmd_welcome();

// Adds HELP and APP_LOAD to the commands.
void console_init();

#include "cmd/datacapture/handlers.h"

#include "cmd/services/services.h"
#include "net/telnet/telnet.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"

#include <fcntl.h>

void script_server(int socket, const daemon_entry &entry) {
    log_printf(LOG_DEBUG, "DAEMON: cscript_server script = %s\n", entry.cscript.c_str());
    if (!entry.blocking) fcntl(socket, F_SETFL, fcntl(socket, F_GETFL) | O_NONBLOCK);
    std::FILE *const input = OS_THREAD_STDIN_GET();
    std::FILE *const output = OS_THREAD_STDOUT_GET();
    if (t_server_open_streams(socket) != 0) return;
    if (cmd_calls.serve_by_script(socket, entry.cscript, entry.name) != 0)
        log_printf(LOG_ERROR, "DAEMON: Failed to run %s \r\n", entry.cscript.c_str());
    t_server_close_streams();
    OS_THREAD_STDIN_SET(input);
    OS_THREAD_STDOUT_SET(output);
}
